"""The allocation tracer in a running application."""
import glob, lzma, os, re, subprocess, unittest, zipfile

from support import node
from support.memprobe import BUILD, OWN_MALLOC, RAM, Probe
from support.node import log, wait_for
from support.snapshot import snapshot

ENABLE, STOP, DISABLE = 0, 1, 2
RAW, DECODED = 0, 1
TAG = "qox.service.aaallocationtrace."
NAME = "memory_allocation_trace_memprobe.zip"
ZIP = f"{RAM}/{NAME}"
LEAKS = "memory_allocation_trace_detectedLeaks_memprobe.log.xz"
with_heap = unittest.skipUnless(OWN_MALLOC, "the sanitizer's malloc stands in front of ours")


def take_report():
    with zipfile.ZipFile(ZIP) as archive:
        files = {name: archive.read(name) for name in archive.namelist()}
    os.unlink(ZIP)
    return {name: (lzma.decompress(data) if name.endswith(".xz") else data).decode() for name, data in files.items()}


def small_probe(*before):
    """Starts an application with few pools, because a report runs xz for each pool."""
    probe = Probe(*before)
    probe("tag", TAG + "pools.count", 1)
    return probe


class AllocationTrace(unittest.TestCase):
    @with_heap
    def test_a_leak_is_named_and_what_was_freed_is_not(self):
        others = [f"{RAM}/memory_allocation_trace_log_memprobe_2_1_2_3_4.log.xz", f"{RAM}/maps_memprobe2.xz"]
        for path in others:
            open(path, "w").close()
        with open(f"{RAM}/memory_allocation_trace_log_memprobe_2_1_2_999999999.log", "w") as left_by_a_killed_process:
            left_by_a_killed_process.write("0;0;0x10;99999;0x1\n")
        with Probe() as probe:
            for order in (("status", ENABLE), ("leak3",), ("churn", 100000)):
                self.assertEqual(0, probe(*order))
            probe("mmap", 123456)
            self.assertEqual(0, probe("report", DECODED))
        files = take_report()
        self.assertEqual({LEAKS, "memory_allocation_trace_summary_memprobe.log.xz", "maps_memprobe.xz"}, set(files))
        self.assertRegex(files[LEAKS], r"\n64 bytes in are possibly lost in 3 blocks\n(\tbt:.*\n)*\tbt:.* leak3\+")
        self.assertIn("\n123456 bytes in are possibly lost in 1 blocks\n", files[LEAKS])
        self.assertNotIn("\n99999 bytes", files[LEAKS])
        self.assertLess(int(re.search(r"leaked memory: \d+ bytes in (\d+) blocks", files[LEAKS])[1]), 100)
        self.assertTrue(all(map(os.path.exists, others)))

    def test_exports_and_states(self):
        names = subprocess.check_output(["nm", "-D", f"{BUILD}/libQOX.so"], text=True)
        for name in ("malloc", "calloc", "realloc", "free", "mmap", "mmap64", "munmap"):
            self.assertIn(f" T {name}\n", names)
        with small_probe() as probe:
            for order, result, state in [
                    (("report", RAW), 3, "not running."), (("status", ENABLE), 0, "running"),
                    (("status", ENABLE), 4, "running"), (("report", RAW), 0, "running"),
                    (("status", STOP), 0, "stopped."), (("report", DECODED), 7, "stopped."),
                    (("status", STOP), 3, "stopped."), (("status", ENABLE), 0, "running"),
                    (("status", 3), 1, "running"), (("status", DISABLE), 0, "not running."),
                    (("status", DISABLE), 3, "not running.")]:
                self.assertEqual(result, probe(*order), order)
                self.assertIn(f"Allocation tracing is {state}\r\n", probe.shell("atrace -c"))
            self.assertIn('failed with message: "EAaAllocationTraceRet_NotEnabled"', probe.shell("atrace -d"))
            probe("status", ENABLE)
            self.assertRegex(probe.shell("atrace -s"), f"AlreadyDumped\"\r\n.*/ram/{NAME} .* snapshot")

    def test_settings(self):
        with Probe() as probe:
            for tag, value, shown, result in [
                    ("pools.count", 4, "Pool count: 7", 0), ("pools.count", 0xFFFFFFFF, "Pool count: 4294967295", 5),
                    ("pools.count", 0, "Pool count: 31", 0), ("call.stack.depth", 101, "Callstack depth: 10", 0),
                    ("call.stack.depth", 0, "Callstack depth: 0", 0),
                    ("pool.memory.quota", 0xFFFFF, "Pool memory quota: 10485760", 0),
                    ("trace.mode", 0, "Trace mode: 0", 5)]:
                probe("tag", TAG + tag, value)
                self.assertIn(shown + "\r\n", probe.shell("atrace -c"))
                self.assertEqual(result, probe("status", ENABLE), shown)
                probe("status", DISABLE)

    @with_heap
    def test_a_heap_profile_outgrows_its_pools(self):
        with Probe() as probe:
            for tag, value in (("trace.mode", 2), ("pools.count", 1), ("pool.memory.quota", 0x100000)):
                probe("tag", TAG + tag, value)
            probe("status", ENABLE)
            early = probe("malloc", 77777)
            probe("churn", 5000)
            probe("free", early)  # the record of its allocation is already in a file
            self.assertEqual(0, probe("report", DECODED))
        files = take_report()
        history = files["memory_allocation_trace_allocationHistory_memprobe.log.xz"]
        self.assertIn("\n77777 bytes were allocated in 1 blocks and deallocated\n", history)
        self.assertIn("\n2000000 bytes were allocated in 5000 blocks and deallocated\n", history)
        self.assertNotIn("77777 bytes", files.get(LEAKS, ""))

    @with_heap
    def test_without_times_each_address_is_reported_only_once(self):
        with small_probe() as probe:
            probe("tag", TAG + "pool.memory.quota", 0x100000)
            probe("status", ENABLE)
            for _ in range(3):
                probe("swell", 8000)  # more than the pool holds, so that free() finds no record of some blocks
            self.assertEqual(0, probe("report", DECODED))
        self.assertLess(int(re.search(r"leaked memory: \d+ bytes in (\d+) blocks", take_report()[LEAKS])[1]), 8100)

    @with_heap
    def test_two_processes_of_a_program_have_separate_records(self):
        with small_probe() as one, small_probe() as other:
            for probe, size in ((one, 77777), (other, 66666)):
                probe("tag", TAG + "pool.memory.quota", 0x100000)
                self.assertEqual(0, probe("status", ENABLE))
                probe("malloc", size)
                probe("swell", 8000)  # moves the record into a file before the other application starts
            for probe, own, foreign in ((one, "77777 bytes", "66666 bytes"), (other, "66666 bytes", "77777 bytes")):
                self.assertEqual(0, probe("report", DECODED))
                leaks = take_report()[LEAKS]
                self.assertEqual((True, False), (own in leaks, foreign in leaks))

    @with_heap
    def test_no_xz_no_quota_and_no_room(self):
        with small_probe("env", "PATH=/nowhere") as probe:
            probe("status", ENABLE)
            probe("leak3")
            self.assertEqual(0, probe("report", DECODED))
            self.assertIn("leak3", take_report()[LEAKS])
            for tag, value in (("trace.mode", 2), ("pool.memory.quota", 0x100000), ("compressed.pools.memory.quota", 50000)):
                probe("tag", TAG + tag, value)
            probe("status", DISABLE)
            take_report()
            probe("status", ENABLE)
            probe("churn", 10000)
            plain = glob.glob(f"{RAM}/memory_allocation_trace_*.log")
            self.assertIn(sum(map(os.path.getsize, plain)), range(1, 1_000_000))
            probe("status", DISABLE)
            take_report()
        self.assertTrue(wait_for(lambda: "xz did not compress" in log()))
        with small_probe() as probe:
            probe("tag", TAG + "compressed.pools.memory.quota", 0)
            probe("status", ENABLE)
            probe("leak3")
            self.assertEqual(0, probe("report", DECODED))
            self.assertNotIn(LEAKS, take_report())
            self.assertTrue(wait_for(lambda: "Because of compressedPoolQuota limit" in log()))
            subprocess.run(["mount", "-t", "tmpfs", "-o", "size=4k", "full", RAM], check=True)
            with open(f"{RAM}/ballast", "wb") as file:
                file.write(bytes(4096))
            probe("leak3")
            self.assertEqual(1, probe("report", RAW))
            self.assertEqual(["ballast"], os.listdir(RAM))
            self.assertTrue(wait_for(lambda: "During tracing lost" in log()))
            subprocess.run(["umount", RAM], check=True)

    def test_a_snapshot_takes_the_report_along(self):
        with small_probe() as probe:
            for by_hand in (False, True):
                self.assertIn("Tracing enabled successfully.", probe.shell("atrace -m ON"))
                if by_hand:
                    self.assertIn("Tracing stopped successfully.", probe.shell("atrace -m STOP"))
                    self.assertIn("Dumping traces finished successfully.", probe.shell("atrace -d"))
                self.assertIn(b"maps_memprobe.xz", snapshot(NAME)[NAME])
                self.assertFalse(os.path.exists(ZIP))
                self.assertIn("is stopped.", probe.shell("atrace -c"))

    @with_heap
    def test_switching_while_threads_allocate_fork_and_are_cancelled(self):
        with Probe() as probe:
            for tag, value in (("trace.mode", 2), ("pools.count", 3), ("pool.memory.quota", 0x100000)):
                probe("tag", TAG + tag, value)
            probe("storm", 3)
            for _ in range(2):
                self.assertEqual(0, probe("status", ENABLE))
                self.assertEqual(0, probe("forks", 10))
                for _ in range(10):
                    self.assertEqual((0, 0), (probe("status", STOP), probe("status", ENABLE)))
                self.assertEqual(0, probe("status", DISABLE))
                os.unlink(ZIP)
            probe("status", ENABLE)
            self.assertEqual(0, probe.end())


if __name__ == "__main__":
    node.run_each()
