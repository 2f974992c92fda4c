"""Log files: on request, in snapshots, of the SYSTEM log, and those that the next start makes after a reset. Also other
tests of the log that need a node with special tags."""
import ctypes, glob, io, lzma, os, random, re, struct, subprocess, unittest, zipfile

from support.courier import LOCAL, Courier, Dialogue, unpack, words
from support.ids import *
from support.logs import NODE, kill, log, reset, start, write
from support.node import Application, errors, run_each, text, wait_for
from support.shell import ask
from support.snapshot import Collector, snapshot

SERVICE = LOCAL + AASYSLOG_CPID
RUNTIME_LOG = AASYSLOG_RUNTIME_LOG_REQ_MSG
SYSTEM_FEATURE = AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_REQ_MSG
FOLDER = f"{NODE}/rpram/aasyslog"
HISTORY = {"compression.enabled": 1, "runtimelogsize": 0x80000, "compression.chunksize": 8192}
SYSTEM = {"system.log.path": "/rom/slog", "system.log.size": 1000, "system.log.count": 3, "system.log.time.window": 1,
          "system.log.time.window.size": 1000}


def printing(*words):
    assert Application("printing", *map(str, words)).end()[1] == 0


def numbers(name, lines):
    return [int(n) for n in re.findall(f", {name} t0 n(\\d+)\r\n", lines)]


def members(archive):
    """Returns the archive's unpacked files: {name: text}."""
    with zipfile.ZipFile(io.BytesIO(archive) if isinstance(archive, bytes) else archive) as packed:
        return {name: (lzma.decompress if name.endswith(".xz") else bytes)(packed.read(name)).decode(errors="replace")
                for name in packed.namelist()}


def archives(folder=FOLDER):
    return sorted(os.path.basename(path) for path in glob.glob(f"{folder}/AaSysLog_*"))


def request(name, size=0, coverage=0, domain=0):
    return struct.pack("I240sII", size, name.encode(), coverage, domain)


def runtime_log(*arguments, **named):
    with Courier() as courier:
        return unpack(courier.ask(SERVICE, RUNTIME_LOG, request(*arguments, **named)))[0]


def plain_log(size=0):
    assert runtime_log("/ram/plain.log", size) == 0
    with open(f"{NODE}/ram/plain.log", newline="") as file:
        return file.read()


class RuntimeLog(unittest.TestCase):
    def test_forms_sizes_and_refusals(self):
        printing("many", "line", 1, 2000, 0)
        self.assertTrue(wait_for(lambda: "line t0 n2000" in log()))  # the log was output before, and is still in memory
        for name in "rt.log.xz", "one.zip":
            self.assertEqual(0, runtime_log(f"/ram/{name}"))
        self.assertEqual(0, runtime_log("/ram/all", coverage=1))
        for lines in (subprocess.check_output(["xzcat", f"{NODE}/ram/rt.log.xz"]).decode(), plain_log(),
                      members(f"{NODE}/ram/one.zip")["one.log"], members(f"{NODE}/ram/all.zip")["runtime_DEFAULT.log.xz"]):
            self.assertEqual(list(range(1, 2001)), numbers("line", lines))
            self.assertNotIn("\0", lines)
        newest = plain_log(5000)
        self.assertTrue(5000 - 512 < len(newest) <= 5000 and re.match(r"\w\w node1-0-.*size = 5000", newest, re.S), newest)

        with Courier() as courier:
            for payload, status in ((request("")[:251], 2), (request("") + b"x", 2), (request("", domain=33), 2),
                                    (request("", domain=7), 2), (request("", coverage=2), 2), (request("/ram/no/log"), 1),
                                    (request("/rpram/aasyslog/runtime_DEFAULT.bin"), 2),
                                    (request("/rpram/./aasyslog//runtime_DEFAULT_CC.bin"), 2)):
                self.assertEqual(words(status), courier.ask(SERVICE, RUNTIME_LOG, payload))
            os.mkfifo(f"{NODE}/ram/slow")
            courier.send(SERVICE, RUNTIME_LOG, request("/ram/slow"))
            self.assertEqual(words(4), courier.ask(SERVICE, RUNTIME_LOG, request("")))
            self.assertIn("line t0 n2000", text(f"{NODE}/ram/slow"))
            self.assertIsNotNone(courier.receive(RUNTIME_LOG + 1))

    def test_history_reaches_back_and_has_neither_gap_nor_double(self):
        tags = {**HISTORY, "runtimelogsize": 0x60000}
        reset(tags)

        def rising(lines):
            found = [int(a) * 1000 + int(b) for a, b in re.findall(r", s(\d+) t0 n(\d+)\r\n", lines)]
            self.assertEqual(list(range(found[0], found[-1] + 1)) if found else [], found)
            return found

        # Dialogue() waits for a first line, which is here the answer.
        steady = Dialogue("printing", "send", str(AASYSLOG_CONTROLS_GET_REQ_MSG), "")
        for batch in range(12):  # each batch fits into the storage, however late the consumer reads
            print("many", f"s{batch}", 1, 1000, 100, sep="\t", file=steady.process.stdin, flush=True)
            rising(plain_log())
            self.assertTrue(wait_for(lambda: f"s{batch} t0 n1000" in log()))
        steady.end()
        before = rising(plain_log())
        reset(tags)
        for found in before, rising(members(f"{FOLDER}/AaSysLog_2.zip")["runtime_DEFAULT.log.xz"]):
            self.assertEqual(12000, found[-1])
            self.assertGreater(found[0], 1, "the oldest prints have to be overwritten")
            self.assertGreater(len(found), 0x40000 // 88, "the history has to reach further back than the storage")


class Snapshot(unittest.TestCase):
    def test_first_and_newest_prints(self):
        printing("print", 4, "the newest")
        for _ in range(2):
            files = snapshot("runtime.zip", "startup.zip")
            self.assertIn("the newest", members(files["runtime.zip"])["runtime_DEFAULT.log.xz"])
            self.assertIn("AaSysLogInitCe IN", members(files["startup.zip"])["startup_DEFAULT.log.xz"])
        self.assertEqual([], glob.glob(f"{NODE}/ram/*.zip"))
        printing("print", 2, "goes on")
        self.assertTrue(wait_for(lambda: "goes on" in log()))

    def test_a_startup_log_that_could_not_be_packed_comes_with_the_next(self):
        startup_logs = lambda: members(snapshot("startup.zip")["startup.zip"])
        os.mkdir(f"{NODE}/ram/startup_DEFAULT.log.xz")
        self.assertEqual({}, startup_logs())
        os.rmdir(f"{NODE}/ram/startup_DEFAULT.log.xz")
        self.assertIn("AaSysLogInitCe IN", startup_logs()["startup_DEFAULT.log.xz"])

    def test_prints_during_a_snapshot_go_to_a_domain_of_their_own(self):
        reset({"snapshot.collection.runtime.log.size": 0x100000, "snapshot.collection.startup.log.size": 0x100000,
               "buffersize": 0x2000000})
        steady = Application("printing", "many", "steady", "1", "1500", "1000")
        self.assertTrue(wait_for(lambda: "steady t0 n1" in log()))
        files = members(snapshot("runtime.zip")["runtime.zip"])
        self.assertEqual(0, runtime_log("/ram/again.log"))
        self.assertLessEqual({"runtime_SnapshotCollection.log.xz", "runtime_SnapshotCollectionEnd.log.xz"}, set(files))
        self.assertIn(1, numbers("steady", files["runtime_DEFAULT.log.xz"]))
        steady.end()
        self.assertTrue(wait_for(lambda: "steady t0 n1500" in log()))
        self.assertEqual(list(range(1, 1501)), sorted(map(int, re.findall(r"steady t0 n(\d+)", log()))))


def inode(path):
    try:
        return os.stat(path).st_ino
    except FileNotFoundError:
        return None


def decoder(commands):
    """Writes a decoder of runtime files, and returns the tag with its path. Its eighth argument is their folder."""
    path = f"{NODE}/decoder"
    write(path, f"#!/bin/sh\n{commands}\n".encode())
    os.chmod(path, 0o755)
    return {"decoder.path": path}


class Postmortem(unittest.TestCase):
    def test_last_words_survive_and_two_archives_are_kept(self):
        printing("many", "last", 1, 500, 0)
        reset()
        lines = subprocess.check_output(f"unzip -p {FOLDER}/AaSysLog_1.zip runtime_DEFAULT.log.xz | xz -d", shell=True)
        self.assertEqual(list(range(1, 501)), numbers("last", lines.decode()))
        start = log().split("Remaining pm steps: 0")[0].split("AaSysLogInitCe IN")[-1]
        self.assertEqual([], errors(start))
        reset()
        printing("print", 4, "third run")
        reset()
        self.assertEqual(["AaSysLog_2.zip", "AaSysLog_3.zip"], archives())
        files = snapshot("pm_*syslog*")
        self.assertEqual({"pm_1_syslog.zip", "pm_2_syslog.zip"}, set(files))
        self.assertIn("third run", members(files["pm_1_syslog.zip"])["runtime_DEFAULT.log.xz"])
        self.assertEqual("1.2\n", text(f"{FOLDER}/runtime_AaSysLog.ver"))

    def test_damaged_and_legacy_files(self):
        reset(HISTORY)
        printing("many", "last", 1, 4000, 300)

        def damage():
            dice = random.Random(1)
            for name in "runtime_DEFAULT.bin", "runtime_DEFAULT_CC.bin":
                with open(f"{FOLDER}/{name}", "rb") as file:
                    whole = file.read()
                for copy in range(20):
                    content = bytearray(whole[:dice.choice((len(whole), len(whole), 300, 20000))])
                    for _ in range(100):
                        content[dice.randrange(dice.choice((len(content),) * 50 + (240,)))] = dice.randrange(256)
                    write(f"{FOLDER}/{name.replace('DEFAULT', f'X{copy}')}", content)
            write(f"{FOLDER}/runtime_A.bin", b"another version" * 100)
            for name in "pm_2_syslog.zip", "pm_1_a.txt", "pm_1_b.txt", "pm_1.txt", "pm_2_aasyslogUnrecognized.zip":
                write(f"{FOLDER}/{name}", name.encode())

        reset({"postmortem.log.count": 5}, damage)
        self.assertEqual([f"AaSysLog_{n}.zip" for n in (1, 2, 3, 4)], archives())
        self.assertEqual("pm_2_syslog.zip", text(f"{FOLDER}/AaSysLog_2.zip"))
        self.assertEqual({"pm_1_a.txt", "pm_1_b.txt"}, set(members(f"{FOLDER}/AaSysLog_3.zip")))
        self.assertEqual([], glob.glob(f"{FOLDER}/pm_*"))
        texts = members(f"{FOLDER}/AaSysLog_4.zip")
        self.assertEqual(list(range(1, 4001)), numbers("last", texts["runtime_DEFAULT.log.xz"]))
        aside = members(snapshot("pm_1_aasyslogUnrecognized.zip")["pm_1_aasyslogUnrecognized.zip"])
        self.assertEqual("another version" * 100, aside["runtime_A.bin.xz"])
        for copy in range(20):
            self.assertNotEqual(f"runtime_X{copy}.log.xz" in texts, f"runtime_X{copy}.bin.xz" in aside)

    def test_what_is_no_file_is_replaced_by_the_log(self):
        def obstruct():
            for name in "runtime_DEFAULT.bin", "runtime_DEFAULT_CC.bin":
                os.unlink(f"{FOLDER}/{name}")
            write(f"{FOLDER}/runtime_DEFAULT.bin/inside", b"x")
            os.mkfifo(f"{FOLDER}/runtime_DEFAULT_CC.bin")

        reset(HISTORY)
        reset(HISTORY, obstruct)
        printing("print", 4, "still here")
        self.assertTrue(wait_for(lambda: "still here" in log()))
        self.assertIn("still here", plain_log())

    def test_files_of_an_earlier_version(self):
        def old_print(new):  # returns the older form, which has the same size
            return struct.pack("H", *struct.unpack_from("I", new, 36)) + new[2:36] + new[40:] + bytes(4)

        def age():
            with open(f"{FOLDER}/runtime_DEFAULT.bin", "rb") as file:
                content = bytearray(file.read())
            marker = content.index(words(0x01CB2AD0))  # before the ring
            at, history = marker + 84, []
            while size := struct.unpack_from("I", content, at + 8)[0]:
                content[at + 12:at + size - 4] = stored = old_print(content[at + 12:at + size - 4])
                if b", last t0" in stored:
                    frame = struct.pack(">H", len(stored))
                    history.append(frame + stored.replace(b", last", b", past") + frame)
                at += size
            write(f"{FOLDER}/runtime_DEFAULT.bin", content[:32] + words(0x0DDC0DE3, 40) + content[40:104] + content[marker:])
            chunk, rest, packed = b"".join(history[:30]), b"".join(history[30:]), ctypes.create_string_buffer(8192)
            size = ctypes.CDLL("liblz4.so.1").LZ4_compress_default(chunk, packed, len(chunk), 8192)
            write(f"{FOLDER}/runtime_DEFAULT_CC_7.lz4", words(6, 6, 4096, len(chunk), 8192, 0x01335368) + packed.raw[:size])
            write(f"{FOLDER}/runtime_DEFAULT_CB.bin", words(7, 6, 4096, len(rest), 8192, 0x01335368) + rest.ljust(4096))

        printing("many", "last", 1, 50, 0)
        reset({}, age)
        lines = members(f"{FOLDER}/AaSysLog_1.zip")["runtime_DEFAULT.log.xz"]
        self.assertEqual(2 * list(range(1, 51)), numbers("past", lines) + numbers("last", lines))
        self.assertRegex(lines, r"^\w\w node1-0-printin <0000-\d\d-\d\dT.*Z> \w+ ERR/EXTLOG/ClimateControl, past t0 n1\r\n")

    def test_last_words_survive_starts_that_end_early(self):
        system = f"{NODE}/rom/slog/sysRuntime"
        printing("many", "last", 1, 500, 0)
        kill()
        write(f"{system}/systemlog_1.log", b"alarm")
        endless = {**SYSTEM, **decoder("case $8 in */lastRun/) sleep 1000; esac; exit 1")}
        for _ in range(3):  # the node is killed while it packs the logs: its decoder never finishes the last run's
            before = inode(system)
            start(endless)
            self.assertTrue(wait_for(lambda: inode(system) not in (None, before)))
            kill()
            subprocess.run("rm -rf ram/*", cwd=NODE, shell=True, check=True)  # as a reset does
        start(SYSTEM)
        self.assertTrue(wait_for(archives))
        texts = members(f"{FOLDER}/{archives()[0]}")
        self.assertEqual(list(range(1, 501)), numbers("last", texts["earlier_runtime_DEFAULT.log.xz"]))
        self.assertEqual("alarm", texts["earlier_runtime_SYSTEM.log.xz"])
        self.assertIn("runtime_DEFAULT.log.xz", texts)

    def test_what_ended_ten_starts_is_packed_as_it_is(self):
        def wait():
            for name in "runtime_A.bin", "tries":
                write(f"{NODE}/rpram/syslog_temp/lastRun/{name}", bytes(10))

        reset({}, wait)
        self.assertEqual("\0" * 10, members(f"{FOLDER}/AaSysLog_1.zip")["earlier_runtime_A.bin.xz"])
        self.assertEqual([], glob.glob(f"{NODE}/rpram/syslog_temp"))

    def test_decoder_and_archives_on_rom(self):
        rom = f"{NODE}/rom/0x1011_aasyslog"
        tags = {"postmortem.log.path": "/rom/", "startuplogsize": 5000, "postmortem.log.count": 1}
        reset({**tags, **decoder('cd "$8" && rm runtime_*.bin && echo "$1 $2 $3 $4 $5 $6" >runtime_DEFAULT.log')})
        self.assertEqual("-m -d -l 50 -L 1048576\n", members(f"{rom}/AaSysLog_1.zip")["runtime_DEFAULT.log.xz"])
        self.assertTrue(wait_for(lambda: os.path.exists(f"{rom}/startup_DEFAULT.log.xz") and not glob.glob(f"{NODE}/ram/startup_*")))
        reset(tags)
        self.assertEqual(["AaSysLog_2.zip"], archives(rom))
        self.assertLessEqual({"runtime_DEFAULT.log.xz", "startup_DEFAULT.log.xz"}, set(members(f"{rom}/AaSysLog_2.zip")))

    def test_last_words_survive_a_volume_that_fills_up_and_a_decoder_that_is_killed_halfway(self):
        def small_volume():
            subprocess.run("cp -a rpram old && mount -t tmpfs -o size=20m small rpram && cp -a old/* rpram",
                           cwd=NODE, shell=True, check=True)

        printing("print", 4, "last words")
        for trouble, before in (("cat /dev/zero >../../ballast; exit 1", small_volume),
                                ("echo half >runtime_DEFAULT.log; kill -9 $$", lambda: os.unlink(f"{NODE}/rpram/ballast"))):
            reset(decoder(f'cd "$8" && {trouble}'), before)
        self.assertIn("last words", "".join(members(f"{FOLDER}/AaSysLog_1.zip").values()))

    def test_archive_that_finds_no_room_is_still_offered(self):
        os.mkdir(f"{NODE}/rom/full")
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=4k", "full", f"{NODE}/rom/full"], check=True)
        write(f"{NODE}/rom/full/ballast", bytes(4096))
        printing("print", 4, "last words")
        reset({"postmortem.log.path": "/rom/full"})
        self.assertEqual([], archives(f"{NODE}/rom/full/0x1011_aasyslog"))
        with zipfile.ZipFile(io.BytesIO(*snapshot("pm_*syslog*").values())) as aside:
            self.assertIn("last words", members(aside.read("AaSysLog_1.zip"))["runtime_DEFAULT.log.xz"])

    def test_last_words_survive_on_full_volumes(self):
        def leave_no_room_for_two_logs():  # a new volume each time: the killed node's log may keep its space for a moment
            subprocess.run("cp -aT rpram old && mount -t tmpfs -o size=9m tight rpram && cp -a old/* rpram",
                           cwd=NODE, shell=True, check=True)

        def nor_elsewhere():
            leave_no_room_for_two_logs()
            os.makedirs(f"{NODE}/ram/syslog_temp", exist_ok=True)
            subprocess.run(["mount", "-t", "tmpfs", "-o", "size=4k", "full", f"{NODE}/ram/syslog_temp"], check=True)

        for number, fill in enumerate((leave_no_room_for_two_logs, nor_elsewhere), 1):
            printing("print", 4, f"last words {number}")
            reset({}, fill)
            self.assertIn(f"last words {number}", members(f"{FOLDER}/AaSysLog_{number}.zip")["runtime_DEFAULT.log.xz"])

    def test_last_words_survive_where_no_folder_can_be_made(self):
        printing("print", 4, "last words")
        reset({}, lambda: subprocess.run(
            "cp -a rpram old && mount -t tmpfs full rpram && cp -a old/* rpram && "
            "mount -o remount,nr_inodes=$(($(df --output=iused rpram | tail -1))) rpram", cwd=NODE, shell=True, check=True))
        self.assertIn("last words", members(f"{NODE}/ram/pm_1_aasyslogUnrecognized.zip")["runtime_DEFAULT.bin.xz"])

    def test_last_words_survive_a_power_cut_on_a_tight_volume(self):
        printing("print", 4, "last words")
        kill()
        subprocess.run("cp -a rpram old && mount -t tmpfs -o size=10m tight rpram && cp -a old/* rpram",
                       cwd=NODE, shell=True, check=True)
        before = inode(f"{FOLDER}/runtime_DEFAULT.bin")
        start({})
        self.assertTrue(wait_for(lambda: inode(f"{FOLDER}/runtime_DEFAULT.bin") not in (None, before)))
        kill()
        subprocess.run("rm -rf ram/*", cwd=NODE, shell=True, check=True)
        start({})
        self.assertTrue(wait_for(archives))
        self.assertIn("last words", "".join("".join(members(f"{FOLDER}/{name}").values()) for name in archives()))

    def test_master_keeps_the_shutdown_logs_of_its_children(self):
        reset({"ubx.shutdown.log.path": "/rom/ubx", "masternode": 1})
        self.assertEqual({}, snapshot("ubx_*"))
        write(f"{NODE}/rom/ubx/1234_pm_syslog.zip", b"of a child")
        Collector().leave("ubx_shutdown_syslog.zip")
        self.assertEqual({"1234_pm_syslog.zip": "of a child"}, members(*snapshot("ubx_*").values()))
        self.assertEqual([], os.listdir(f"{NODE}/rom/ubx"))

    def test_child_sends_its_logs_to_its_parent(self):
        os.mkdir(f"{NODE}/rom/ubx")
        printing("print", 4, "last words")
        reset({"ubx.shutdown.log.path": "/rom/ubx"})  # node 0x1011 is its own parent
        self.assertTrue(wait_for(lambda: "stored on 0x1011" in log()), re.findall(".*(?:postmortemHandler|synched).*", log()))
        self.assertIn("last words", members(f"{NODE}/rom/ubx/1011_pm_syslog.zip")["runtime_DEFAULT.log.xz"])


class SystemLog(unittest.TestCase):
    def test_rotation_overload_features_and_the_next_start(self):
        reset(SYSTEM)
        folder = f"{NODE}/rom/slog/sysRuntime"
        with Courier() as courier:
            def register(feature, name):
                return unpack(courier.ask(SERVICE, SYSTEM_FEATURE, struct.pack("IIII240s", feature, 5000, 2, 1, name)))[0]

            def window(feature, *lines):
                for line in lines:
                    courier.send(SERVICE, AASYSLOG_SYSTEM_PRINT_IND_MSG, words(1, feature) + line.encode() + b"\0")
                courier.send(SERVICE, AASYSLOG_SYSTEM_TIME_WINDOW_TIMEOUT_IND_MSG, words(feature))
                courier.ask(SERVICE, AASYSLOG_CONTROLS_GET_REQ_MSG)

            window(0, "one".ljust(600) + "\n")
            self.assertEqual([0, 1, 2, 2], [register(7, b"log"), register(7, b"x"), register(8, b"log"), register(9, b"")])
            for name in "two", "three", "four", "five", "six":
                window(0, name.ljust(600) + "\n")
            window(7, "kept\n", "x" * 995, "short, but too late\n")
        self.assertEqual(["SystemMeta_1.id", "systemlog_1.log.xz", "systemlog_4.log.xz", "systemlog_5.log.xz",
                          "systemlog_6.log", "systemlog_log_1.log"], sorted(os.listdir(folder)))
        printing("system", 1, "alarm")
        self.assertTrue(wait_for(lambda: "SYSTEM_ERR/EXTLOG/ClimateControl, alarm" in text(f"{folder}/systemlog_6.log")))

        self.assertEqual(0, runtime_log("/ram/all.zip", coverage=1))
        reset(SYSTEM)
        for files in members(f"{NODE}/ram/all.zip"), members(f"{FOLDER}/AaSysLog_2.zip"):
            self.assertEqual(["one", "four", "five", "six", "00"], files["runtime_SYSTEM.log.xz"].split()[:5])
            self.assertRegex(files["runtime_SYSTEM_log.log.xz"], r"^kept\n<.*WRN/SYSTEM log was overloaded, discardedPrints=2\n$")
        self.assertEqual(["sysRuntime"], os.listdir(f"{NODE}/rom/slog"))

    def test_fallback_takes_the_other_sides_files(self):
        for name, content in (("rom/slog/sysRuntime/SystemMeta_3.id", "3"), ("rom/slog/systemlog_1.log", "ours"),
                              ("stb/slog/sysRuntime/SystemMeta_4.id", "4"), ("stb/slog/sysRuntime/systemlog_2.log", "2 "),
                              ("stb/slog/sysRuntime/systemlog_10.log", "10"), ("stb/slog/sysRuntime/systemlog_A_B_1.log", "ab")):
            write(f"{NODE}/{name}", content.encode())
        reset(SYSTEM)
        files = members(f"{FOLDER}/AaSysLog_1.zip")
        self.assertEqual(("2 10", "ab"), (files["runtime_SYSTEM.log.xz"], files["runtime_SYSTEM_A_B.log.xz"]))
        self.assertEqual("ours", text(f"{NODE}/rom/slog/sysPm1/systemlog_1.log"))
        self.assertEqual(4, len(os.listdir(f"{NODE}/stb/slog/sysRuntime")))


class Search(unittest.TestCase):
    def test_client_is_notified_of_its_text_once(self):
        def search(client, substring):
            return unpack(client.ask(SERVICE, AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG, substring + b"\0",
                                     answer=AASYSLOG_SUBSTRING_SEARCH_RESP_MSG))

        def end(client, id):
            return unpack(client.ask(SERVICE, AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG, words(id),
                                     answer=AASYSLOG_SUBSTRING_SEARCH_RESP_MSG))[0]

        with Courier() as client:
            self.assertEqual((4, 0), search(client, b"disk failed"))
        reset({"substring.search.enabled": 1})
        with Courier() as client, Courier() as other:
            self.assertEqual([(1, 0), (1, 0), (0, 1), (5, 0)],
                             [search(client, text) for text in (b"x" * 9, b"x" * 80, b"disk failed", b"something else")])
            client.send(SERVICE, AASYSLOG_PRINT_DUMP_IND_MSG,
                        b"01 n-0-x <2020-01-01T00:00:00.000000Z> 1 ERR/disk failed long ago\r\n\0")
            self.assertEqual((3, 1), (end(client, 2), end(other, 1)))
            self.assertIsNone(client.receive(AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG, 0))
            printing("print", 4, "the disk failed", "print", 4, "disk failed again")
            self.assertEqual(words(1), client.receive(AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG).payload)
            self.assertTrue(wait_for(lambda: "failed again" in log() and "user string=" in log()))
            self.assertEqual(0, end(client, 1))
            self.assertIsNone(client.receive(AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG, 0))
            self.assertEqual((0, 1), search(other, b"x" * 79))
            other.kill()
            self.assertEqual((0, 1), search(client, b"of a killed client"))


class Shell(unittest.TestCase):
    def test_commands(self):
        self.assertRegex(ask("syslog -cs"), r"(?s)  0 \| +DEFAULT \|  1048576b \|  6291456b .*- outputMode = 4\r\n.*  udpAddresV6 = ")
        for line, says, prints in (("-nwf 0x10000 a %s b", "", "WRN/QOX/AaSysCom, a %s b"),
                                   ("-nvf 0 c", "Invalid feature Id", "VIP/QOX/AaSysLog, c"),
                                   ("-nq d", "Invalid severity - using INF severity", "INF/QOX/AaSysLog, d"),
                                   ("-sex e", "Invalid feature option: -sex", "SYSTEM_ERR/QOX/AaSysLog, e"),
                                   ("-x", "Invalid number of parameters", None), ("-x y", "Invalid print type", None)):
            self.assertIn(says, ask(f"print {line}"))
            self.assertTrue(not prints or wait_for(lambda: prints + "\n" in log()), line)


run_each()
