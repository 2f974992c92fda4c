"""The memory adapter in a running application."""
import gzip, os, re, sys, unittest, zipfile

from support import node
from support.courier import LOCAL, Courier, unpack, words
from support.ids import *
from support.memprobe import BUILD, OWN_MALLOC, RAM, Probe
from support.node import PATIENCE, log, text, wait_for
from support.shell import ask
from support.snapshot import snapshot

VALIDATE, VALIDATE_PERIOD, VALIDATE_STEP = 0x1000E, 0x10022, 0x10054
QUARANTINE, PERMANENT, LEAST, MOST, BEFORE, AFTER, DEPTH = 0x10060, 0x10066, 0x10067, 0x10068, 0x1006B, 0x1006C, 0x1007F
DELAY, ENABLE = 0x10058, 0x10059
TAG = "qox.service.aamemadapter."
WRAPPED = ("env", f"LD_PRELOAD={BUILD}/apps/libAaMemOsWrapper.so")
with_wrapper = unittest.skipUnless(OWN_MALLOC, "the wrapper cannot stand in front of a sanitizer's malloc")


class Adapter(unittest.TestCase):
    def switch(self, probe, words, settings={}):
        for key, value in settings.items():
            probe("rad", key, value)
        probe.shell(f"mema -s {words}")
        self.assertTrue(wait_for(lambda: probe("tracing") == words.startswith("ON"), 20), words)

    def logged(self, pattern):
        found = wait_for(lambda: re.search(pattern, log()), 20)
        self.assertTrue(found, pattern)
        return found

    def write_after_free_and_double_free(self, probe, mode, allocate, release, overhead):
        def freed():
            probe(release, block := probe(allocate, 1234))
            return block

        self.switch(probe, f"ON {mode} quar 2", {LEAST: 1234, MOST: 1234, PERMANENT: 1, BEFORE: 16, AFTER: 32})
        damaged = freed()
        probe("poke", damaged + 5)
        freed()
        self.assertEqual(0, probe("damage"))
        waiting = freed()
        self.assertEqual(16 + overhead + 1234 + 32, probe("damage"))
        self.logged(rf"Quarantine violation! \(user block={damaged:X}, size=1234, freed by: EU={probe.pid:X} ")
        self.logged(r"freed by:\(pid:\d+\) #\d+ 0x\w+ .*from \S*memprobe\+0x")
        probe(release, waiting)
        self.logged(rf"Freeing of block under quarantine! \(user block={waiting:X}, ")
        probe("poke", damaged + 1233)
        dump = probe.shell("mema -d")
        self.assertEqual((1, 2), (dump.count("(in perm. quar.: CORRUPTED!)"), dump.count("(in quarantine)")))
        self.logged(rf"Permanent Quarantine violation! \(user block={damaged:X}, ")
        self.switch(probe, "OFF")
        self.assertEqual(0, probe.end())

    def test_damage_in_pooled_blocks(self):
        with Probe() as probe:
            self.write_after_free_and_double_free(probe, "aamem", "alloc", "unref", 40)

    @with_wrapper
    def test_damage_in_heap_blocks(self):
        with Probe(*WRAPPED) as probe:
            self.write_after_free_and_double_free(probe, "malloc", "malloc", "free", 0)

    def test_a_quarantine_that_comes_and_goes_while_tracing(self):
        with Probe() as probe:
            self.switch(probe, "ON", {LEAST: 1234, MOST: 1234})
            for length, is_kept in ((2, True), (0, False)):
                probe.shell(f"mema -s ON quar {length}")
                self.assertTrue(wait_for(lambda: (probe("unref", probe("alloc", 1234)),
                                                  "(in quarantine)" in probe.shell("mema -d"))[1] == is_kept, 20))
            self.assertEqual(0, probe.end())

    def test_validation_finds_a_write_past_the_end(self):
        with Probe() as probe:
            self.switch(probe, "ON", {VALIDATE_STEP: 0, VALIDATE_PERIOD: 1, VALIDATE: 1})
            block = probe("alloc", 4711)
            probe("keep", 12000, 10)
            probe("poke", block + 4711)
            self.assertNotEqual(0, probe.process.wait(30 * PATIENCE))
        self.logged("Block trace - Memory block seems to be invalid")
        self.logged(r"allocated by:\(pid:\d+\) #\d+ 0x\w+ .*from \S*memprobe\+0x")

    def test_dumps(self):
        with Probe() as probe:
            self.assertIn("No allocation traces available", probe.shell("mema -d"))
            with open(f"{RAM}/memdump_memprobe_{os.getpid()}.txt", "w"), open(f"{RAM}/memdump_killed_999999999.txt", "w"):
                pass
            self.assertEqual({}, snapshot("memdump_memprobe_*"))
            self.assertEqual([f"memdump_memprobe_{os.getpid()}.txt"], [n for n in os.listdir(RAM) if "memdump" in n])
            probe("tag", TAG + "heap.tracing.enable", 1)
            self.assertTrue(wait_for(lambda: probe("tracing"), 20))
            probe("alloc", 4711)
            probe("unref", probe("alloc", 4712))
            probe("keep", 12000, 4713)  # more than the trace pool holds
            probe.shell("mema -d -g /ram/d.gz")
            probe.shell("mema -d -z /ram/d.zip")
            with gzip.open(f"{RAM}/d.gz") as packed, zipfile.ZipFile(f"{RAM}/d.zip") as archive:
                dumps = [packed.read(), archive.read("mema_dump.txt"), *snapshot("memdump_memprobe_*").values()]
            self.assertEqual(3, len(dumps))
            for dump in map(bytes.decode, dumps):
                self.assertRegex(dump, r"Dynamic Libs:\n/.*/memprobe: [0-9A-F]+\n")
                self.assertEqual(["0", "1", "2"], re.findall(r"Dumping traced allocs of pool (\d)", dump))
                self.assertEqual(["4713"] * 12000 + ["4711"], re.findall(r", +(471\d), .*\[[0-9A-F]+\]<-", dump))
            self.assertIn("DUMP ERROR: could not open gzip file", probe.shell("mema -d 1 -g /nowhere/d.gz"))
            probe("tag", TAG + "heap.tracing.enable", 0)
            self.assertEqual(0, probe("tracing"))

    def test_pools_come_and_go(self):
        with Probe() as probe:
            self.switch(probe, "ON quar 100")
            for pool in (0x20000 + (i // 27 << 16) + i % 27 for i in range(60)):
                self.assertEqual(0, probe("attach", pool))
                probe("unref", probe("alloc", 50, pool))
                self.assertEqual(0, probe("detach", pool))
            probe("attach", 0x20000)
            probe("alloc", 51, 0x20000)
            self.assertIn("FOR 4 POOLS", probe.shell("mema -q"))
            probe("detach", 0x20000)
            self.logged("Number of traced allocations of pool 131072: 1")
            self.assertEqual({"1"}, set(re.findall(r"leaking memory - active allocs: (-?\d+)", log())))
            pools = probe.shell("mema -q")
            self.assertEqual(["0", "1", "2"], re.findall(r"Pool Id (\d+)", pools))
            self.assertNotIn("= -", pools)  # sizes above 2 GiB must not become negative

    def test_requests_and_the_observer(self):
        started = r"Controller started \(CPID: 0x(\w+); Master EE\)"
        controller = LOCAL + int(self.logged(started)[1], 16)
        with Courier() as courier, Probe() as probe:
            for id in (AAMEMADAPTER_DUMP_REQ_MSG, AAMEMADAPTER_QUERY_REQ_MSG, AACONFIG_RAD_CHANGE_NOTIF_MSG,
                       AAMEMADAPTER_HEAP_TRACE_DELAY_TMO_MSG):
                courier.send(controller, id, b"x")
            self.logged("No allocation traces available")
            answer = courier.ask(controller, AAMEMADAPTER_QUERY_REQ_MSG, words(0xFFFFFFFF), AAMEMADAPTER_QUERY_RESP_MSG)
            self.assertEqual((151, (0, 3), (0, 1, 2)), (len(answer), unpack(answer[:8]), unpack(answer[8:116])[::9]))
            self.assertEqual(words(2, 0) + bytes(35),
                             courier.ask(controller, AAMEMADAPTER_QUERY_REQ_MSG, words(5), AAMEMADAPTER_QUERY_RESP_MSG))
            probe("mmap", os.sysconf("SC_PHYS_PAGES") * os.sysconf("SC_PAGESIZE") // 20)
            for tag in ("limit.threshold", "limit.tmo", "stats.tmo"):
                probe("tag", f"{TAG}rtobs.{tag}", 1)
            self.logged(rf"Runtime pool statistics for EE 0x{probe.pid:X} \({probe.pid}\), Pool #0")
            self.logged(r"Pool 0 almost full \(size: \d+, usage: \d+, threshold: 1%\)")

    def test_the_start_up_delay(self):
        def set_delay(delay):
            self.assertTrue(wait_for(lambda: "succesfully" in ask(f"rad -mw {DELAY:#x} {delay:#x}"), 20))
            # A new process may read the file before it gets the value from the daemon.
            with open(f"{RAM}/../rom/swconfig.txt", "w") as file:
                file.write(f"{DELAY:#x}={delay:#x}\n{ENABLE:#x}=1\n")

        with Probe() as probe:
            self.assertTrue(wait_for(lambda: probe("tracing"), 20))
            self.logged(r"Enables event listener for heap traces \(after delay time\)")
        set_delay(1000)
        with Probe() as probe:
            self.logged("Starts heap traces delay timer with 1000 sec")
            self.assertEqual((0, 0, 1), (probe("tracing"), probe("now"), probe("tracing")))
            self.switch(probe, "OFF")
        set_delay(0xFFFFFFFF)
        with Probe() as probe:
            self.logged("Keeps event listener disabled")
            self.assertEqual(0, probe("tracing"))
            self.switch(probe, "ON")

    def test_commands(self):
        with Probe() as probe:
            for line, answer in [("mema -s", "status: OFF\r\nAlloc. Tracing mode:   aamem"),
                                 ("mema -s OFF", "Nothing done"), ("mema -s on", "only can be switched ON or OFF"),
                                 ("mema -s ON malloc", "mode 'malloc' for Alloc. Tracing is not allowed"),
                                 ("mema -s ON x", "unknown mode 'x'"), ("mema -s ON quar x", "invalid number"),
                                 ("mema -s ON quar -1", "invalid number"),
                                 ("mema -s ON x y", "USAGE"), ("mema -d x", "has to be a valid number"),
                                 ("mema -q 99", "doesn't exist"), ("mema -q 1", "Pool Status for Pool Id 1:"),
                                 ("mtrace -o /dev/null", ""), ("mtrace -m /ram/maps", ""),
                                 ("mtrace -s", "OFF\r\noutput file:   /dev/null\r\nmaps file:     /ram/maps"),
                                 ("mtrace -s ON", "LD_PRELOAD=libc_malloc_debug.so.0"), ("mtrace -s", "status: OFF"),
                                 ("mtrace -m /nowhere/maps", "could not open /nowhere/maps for writing!")]:
                self.assertIn(answer, probe.shell(line))
            self.assertIn("libQOX", text(f"{RAM}/maps"))

    @with_wrapper
    def test_the_c_librarys_own_tracing_under_load(self):
        with Probe("env", "LD_PRELOAD=libc_malloc_debug.so.0") as probe:
            probe("storm", 3)
            for name in ("a", "b"):
                probe.shell(f"mtrace -o {RAM}/{name}")
                for _ in range(10):
                    for status in ("ON", "OFF"):
                        probe.shell(f"mtrace -s {status}")
                        self.assertIn(f"status: {status}", probe.shell("mtrace -s"))
            probe("storm", 0)
            probe.shell("mtrace -s ON")
            kept, freed = probe("malloc", 4711), probe("malloc", 4712)
            probe("free", freed)
            probe.shell("mtrace -s OFF")
            probe("free", kept)
            self.assertEqual(0, probe.end())
        self.assertIn("+ (nil) ", text(f"{RAM}/b").splitlines()[-2])  # the last lines must not stay in a buffer
        self.assertEqual([f"+ {kept:#x} 0x1267", f"+ {freed:#x} 0x1268", f"- {freed:#x}"],
                         re.findall(rf"[+-] (?:{kept:#x}|{freed:#x})\b.*", text(f"{RAM}/b"))[-3:])

    @with_wrapper
    def test_the_heap_in_records_and_in_a_file(self):
        with Probe(*WRAPPED) as probe:
            self.switch(probe, "ON malloc")
            oldest = probe("malloc", 4710)
            probe("keep", 11000, 1)  # needs so many records that the oldest one is reused
            probe("malloc", 4711)
            probe.shell("mema -d -g /ram/d.gz")
            with gzip.open(f"{RAM}/d.gz", "rt") as file:
                self.assertEqual(["4711"], re.findall(r", +(471\d), ", file.read()))
            probe("free", oldest)
            self.switch(probe, "OFF")
            self.switch(probe, "ON mallocToFile /ram/m.log")
            probe("free", block := probe("malloc", 4711))
            self.switch(probe, "OFF")
        self.assertRegex(text(f"{RAM}/m.log"), rf"(?s)^Dynamic Libs:\n.*, M, +{block:#x}, +4711, .*, F, +{block:#x}, ")

    def test_switching_while_threads_allocate_fork_and_are_cancelled(self):
        with Probe(*WRAPPED * OWN_MALLOC) as probe:
            probe("storm", 3)
            for mode in ("aamem quar 50", "aamem quar 0", "malloc quar 50", "mallocToFile /ram/m.log")[:4 if OWN_MALLOC else 2]:
                self.switch(probe, f"ON {mode}", {DEPTH: 0xFFFFFFFF, VALIDATE_PERIOD: 1, VALIDATE: 1})
                self.assertEqual(0, probe("forks", 10 * OWN_MALLOC))
                for length in (100, 0, 50):
                    probe.shell(f"mema -s ON quar {length}")
                probe.shell("mema -d -g /ram/d.gz")
                self.switch(probe, "OFF")
            self.switch(probe, "ON aamem quar 50")
            self.assertEqual(0, probe("damage"))
            self.assertEqual(0, probe.end())


if __name__ == "__main__":
    if sys.argv[-1].endswith("start_up_delay"):
        os.environ["QOX_SETTINGS"] = f"{DELAY:#x}=1 {ENABLE:#x}=1"
    node.run_each()
