"""Snapshots: the protocol of a process's server, the command "log", and the profiler's reports."""
import contextlib, glob, io, lzma, os, re, resource, signal, subprocess, tarfile, unittest, zipfile

from support.courier import Dialogue, dialogue, unpack, words
from support.ids import *
from support.node import PATIENCE, TOP, log, run, text, wait_for
from support.shell import PROMPT, Operator, ask, receive
from support.snapshot import ERROR, FROZEN, LIST, LISTED, NO_FILES, OFFERED, PREPARE, PREPARED, SELECT, STOP, \
    STORE, STORED, Collector, SnapshotCase, snapshot
from support.transfer import NODES, here, there

os.environ["QOX_SETTINGS"] = " ".join(f"qox.service.{setting}" for setting in (
    "aatrace.maxfilesize=1", "aaconfig.rad.master.change.log.size=4096", "aaconfig.rad.nondefault.log.size=4096"))


class Protocol(SnapshotCase):
    def test_registration(self):
        for name, priority, result in (("a", 0, 0), ("a", 1, 1), ("n" * 79, 2, 0), ("n" * 80, 0, 1), ('""', 0, 1), ("b", 3, 1)):
            self.assertEqual(result, self.do("register", name, priority), name)
        self.assertEqual([1, 0, 0, 1], [self.do(order, "a") for order in ("registered", "unregister", "registered", "unregister")])
        self.assertTrue(wait_for(lambda: f"| 0 |{'n' * 79}|" in ask(f"regfile@{self.application.greeting}")))

    def test_files_are_frozen_by_coverage_and_handed_over_one_by_one(self):
        self.offer("high")
        self.offer("normal", priority=1)
        self.assertEqual([0, 0, 0, 0, 1, 0, 1], [self.do(*order) for order in (
            ("oneshot", "low", 2), ("before", "x"), ("before", "y"), ("before", "z"), ("before", "x"), ("notbefore", "y"), ("notbefore", "y"))])
        self.connect()
        self.assertEqual((ERROR, 0), self.freeze(7))
        self.assertEqual(["before7:z", "before7:x"], self.calls())
        self.assertEqual([(FROZEN, 1), (ERROR, 0)], [self.freeze(0), self.freeze(2)])
        self.collector.send(self.server, STOP)
        self.assertEqual((FROZEN, 3), self.freeze(2))
        self.assertEqual([4, 0, 1], [self.do("unregister", "low"), self.do("flush"), self.do("registered", "low")])
        self.calls()
        self.assertEqual([(ERROR, 0, "", 0), (OFFERED, 0, "/ram/high", 4), (ERROR, 0, "", 0), (OFFERED, 0, "/ram/normal", 6),
                          (OFFERED, 1, "/ram/low", 3)], [self.store(first) for first in (0, 1, 1, 0, 0)])
        self.stop()
        self.assertEqual([f"{call}:{name}" for name in ("high", "normal", "low") for call in ("store", "delete")], self.calls())
        self.assertEqual([1, 0], [self.do("registered", name) for name in ("high", "low")])

    def test_a_transfer_belongs_to_its_collector_and_ends_with_it(self):
        self.offer("a", "b")
        self.connect()
        other, end = dialogue(self, Collector), words(0, 0)
        self.assertEqual([(FROZEN, 2), (OFFERED, 0, "/ram/a", 1)], [self.freeze(2), self.store(1)])
        self.assertEqual([(ERROR, 0), (ERROR, 1)], [unpack(other.ask(self.server, PREPARE, words(2))), unpack(other.ask(self.server, STORE, end, STORED)[:8])])
        other.send(self.server, STOP, end)  # ends only the refused attempt
        self.assertEqual((OFFERED, 1, "/ram/b", 1), self.store(0))
        other.send(self.server, STOP, end)  # without a refused attempt, it ends the current transfer
        self.assertEqual([(FROZEN, 2), ERROR], [unpack(other.ask(self.server, PREPARE, words(2))), self.store(0)[0]])
        self.collector.send(self.server, STOP, end)
        self.assertEqual(OFFERED, unpack(other.ask(self.server, STORE, words(1), STORED)[:4])[0])
        other.send(self.server, STOP, end)
        self.assertEqual((FROZEN, 2), self.freeze(2))
        self.collector.kill()
        self.assertEqual((FROZEN, 2), unpack(other.ask(self.server, PREPARE, words(2))))
        self.calls()
        other.kill()
        self.assertTrue(wait_for(lambda: "delete:b" in self.calls(), 10))

    def test_callbacks_that_fail(self):
        self.offer("prepare2")
        self.offer("store1", "good", priority=1)
        self.offer("prepare5", priority=2)
        self.connect()
        self.assertEqual([(NO_FILES, 0), (ERROR, 0)], [self.freeze(0), self.freeze(0)])
        self.stop()
        self.assertEqual((FROZEN, 2), self.freeze(1))
        self.assertEqual([(OFFERED, 1, "/ram/good", 4), (ERROR, 1, "", 0)], [self.store(1), self.store(0)])
        self.stop()
        self.assertEqual(["delete:good"], [call for call in self.calls() if "delete" in call])
        self.assertEqual([(ERROR, 0), 4], [self.freeze(2), self.do("unregister", "prepare5")])
        self.stop()
        self.assertEqual(0, self.do("unregister", "prepare5"))

    def test_callbacks_without_memory_cost_only_their_files(self):
        self.do("before", "before2big")
        self.addCleanup(self.do, "notbefore", "before2big")
        self.offer("preparebig", "storebig", "deletebig", "good")
        self.connect()
        self.assertEqual([(FROZEN, 3), (OFFERED, 0, "/ram/deletebig", 9), (OFFERED, 1, "/ram/good", 4)],
                         [self.freeze(2), self.store(1), self.store(0)])

    def test_selection_and_wrong_requests(self):
        names = [f"file{i}" for i in range(250)]
        self.offer(*names, priority=1)
        self.connect()
        collector, server = self.collector, self.server
        self.assertEqual((ERROR, 0), collector.select(server, ["file7"]))
        # Without memdump, which may be offered a moment later.
        self.assertEqual(names, [name for name in collector.names(server) if "memdump" not in name])
        self.assertEqual((1, 1, 0), unpack(collector.ask(server, LIST, words(2))[:12]))
        for id, payload, answer, status in ((SELECT, words(2, 0, 5000) + bytes(80), PREPARED, ERROR), (SELECT, words(2, 0, 2) + bytes(80), PREPARED, ERROR),
                                            (SELECT, words(2, 0, 1) + b"x" * 80, PREPARED, NO_FILES), (SELECT, b"", PREPARED, ERROR),
                                            (PREPARE, b"x", PREPARED, ERROR), (STORE, b"", STORED, ERROR), (LIST, b"", LISTED, 2)):
            self.assertEqual(status, unpack(collector.ask(server, id, payload, answer))[0], payload)
        collector.send(server, AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG)  # a server ends only if its own process asks for it
        self.assertEqual([(NO_FILES, 0), (FROZEN, 1), (FROZEN, 1)], [collector.select(server, ["file7"], coverage) for coverage in (0, 2, 2)])
        self.assertEqual({"file7": b"file7"}, collector.fetch(server))
        self.stop()
        self.assertEqual(1, self.calls().count("delete:file7"))

    def test_a_process_stops_in_the_middle_of_any_callback(self):
        stuck = []
        for order, name in (("before", "before2hang"), ("register", "preparehang"), ("register", "storehang"), ("register", "deletehang")):
            self.setUp()
            self.do(order, name, 0)
            self.offer("other")
            self.connect()
            for id, word in ((PREPARE, 2), (STORE, 1), (STOP, 0)):
                self.collector.send(self.server, id, words(word))
            self.assertTrue(wait_for(lambda: f"{name[:-4]}:{name}" in self.calls()))
            stuck.append(self.application)
        for application in stuck:
            application.process.terminate()
        self.assertEqual([0] * 4, [application.process.wait(10 * PATIENCE) for application in stuck])


class LogCommand(SnapshotCase):
    def test_what_another_collector_is_fetching_comes_when_it_has_finished(self):
        """The second time, it finishes just after the server has refused the command."""
        self.offer("late.txt")
        self.connect()
        servers, process = len(self.collector.servers()), int(self.application.greeting)
        for line, count, is_halted in ((b"prepare failed with status 3!", 1, False), (b"Request file preparation", servers, True)):
            self.assertEqual((FROZEN, 1), self.freeze(0))
            with Operator() as operator:
                if is_halted:
                    os.kill(process, signal.SIGSTOP)
                operator.connection.sendall(b"log -c minor -z /ram/late.zip\r\n")
                output = b""
                while output.count(line) < count:
                    output += operator.connection.recv(65536)
                self.collector.send(self.server, STOP)
                os.kill(process, signal.SIGCONT)
                receive(operator.connection, PROMPT)
            with zipfile.ZipFile(here("/ram/late.zip")) as archive:
                self.assertEqual(b"late.txt", archive.read("1011_late.txt"))

    def test_a_file_that_cannot_be_prepared_costs_no_long_wait(self):
        self.offer("prepare5")
        self.connect()
        self.assertEqual(1, ask("log -c minor").count("prepare failed with status 3!"))

    def test_a_server_that_is_announced_while_the_daemon_has_no_free_descriptor_stays_announced(self):
        self.connect()
        limit = lambda *new: resource.prlimit(int(os.environ["QOX_CE_PID"]), resource.RLIMIT_NOFILE, *new)
        before = limit()
        self.addCleanup(limit, before)
        limit((0, before[1]))
        self.stop()  # the server announces itself again
        self.connect()

    @unittest.skipIf("QOX_EMULATED" in os.environ, "the emulator sets no limits of memory")
    @unittest.skipIf("/libasan." in text(f"/proc/{os.environ.get('QOX_CE_PID')}/maps"), "AddressSanitizer needs the memory")
    def test_the_daemon_survives_a_snapshot_without_memory(self):
        daemon = int(os.environ["QOX_CE_PID"])
        memory = lambda *new: resource.prlimit(daemon, resource.RLIMIT_DATA, *new)
        usual = memory()
        self.addCleanup(memory, usual)
        subprocess.run(["printing", "system", "1", "line"], check=True)
        system_log = here("/rom/systemlog/sysRuntime/systemlog_1.log")
        self.assertTrue(wait_for(system_log.exists))
        with system_log.open("ab") as file:
            file.write(bytes(4 << 20))
        for spare in range(0, 8 << 20, 1 << 20):
            memory((int(text(f"/proc/{daemon}/statm").split()[5]) * resource.getpagesize() + spare, usual[1]))
            snapshot("runtime.zip")
        memory(usual)
        self.assertIn("runtime.zip", snapshot("runtime.zip"))

    def test_the_log_takes_prints_while_a_collector_fetches_other_files(self):
        self.connect()
        daemon = next(server for server in self.collector.servers() if "runtime.zip" in self.collector.names(server))
        self.assertEqual((FROZEN, 2), self.collector.select(daemon, ["runtime_cpidInfo.log.xz", "runtime.zip"]))
        self.collector.ask(daemon, STORE, words(1), STORED)
        self.do("print", "meanwhile", 1)
        self.assertTrue(wait_for(lambda: "meanwhile 0" in log()))

    def test_a_killed_process_is_not_announced_any_more(self):
        def announced():
            return set(re.findall(r"pub: customer=(\w+), msgId=0x0979", ask("mb -ll")))

        self.offer("a")
        self.connect()
        self.assertIn(f"{self.server:#010x}", announced())
        self.application.kill()
        self.assertTrue(wait_for(lambda: f"{self.server:#010x}" not in announced(), 20))

    def test_every_service_that_has_something_is_in_the_archive(self):
        dump = here("/ffs4/node_0x1011/app.core.xz")
        dump.parent.mkdir(exist_ok=True)
        dump.write_bytes(b"core")
        here("/ram/1011_dumps.tar").mkdir()  # the copy in /ram cannot be made
        self.addCleanup(here("/ram/1011_dumps.tar").rmdir)
        self.assertIn("these files stay there: 1011_dumps.tar", ask("log -c minor"))
        readable = self.enterContext(open(here("/ram/dumps.tar"), "x+"))  # another user could have made this file
        output = ask("log -c full -z /ram/own.zip")
        self.assertNotRegex(output, "(?i)error|fail")
        self.assertEqual("", readable.read())
        self.assertEqual(0o100660, here("/ram/own.zip").stat().st_mode)  # because it contains cores
        with zipfile.ZipFile(here("/ram/own.zip")) as archive:
            taken = {name.removeprefix("1011_") for name in archive.namelist()}
            with tarfile.open(fileobj=io.BytesIO(archive.read("1011_dumps.tar"))) as dumps:
                self.assertEqual([b"core"], [dumps.extractfile(each).read() for each in dumps if each.isfile()])
        offered = set(re.findall(r"^\| ?\d+ \|([^| ]+)", ask("regfile"), re.M))
        self.assertLessEqual({"runtime.zip", "trace_msg.bin", "AaConfigRadMasterHistory.log", "NonDefaultRadMasterParams.log"}, offered)
        # The files of services that this test does not use: time server, allocation tracking, upload, capture.
        unused = r"cpu_profiler_.*|ntp\.conf\.zip|memdump_.*|.*_upload\.zip|aapacketcapture\.zip"
        self.assertEqual([], [name for name in offered - taken if not re.fullmatch(unused, name)])
        self.assertFalse(dump.exists())

    def test_a_file_that_gets_into_no_archive_is_kept(self):
        self.do("oneshot", "once.txt", 0)
        self.connect()
        output = ask("log -c minor -z /nowhere/all.zip")
        self.assertIn("Error in opening zip /nowhere/all.zip file", output)
        self.assertRegex(output, "these files lie beside it:.* /ram/1011_once.txt")
        self.assertNotIn("Successfully", output)
        self.assertTrue(output.endswith("There is no archive '/nowhere/all.zip'!\r\n"))
        self.assertEqual("once.txt", here("/ram/1011_once.txt").read_text())
        for path in here("/ram").glob("1011_*"):
            path.unlink()

    def test_a_full_volume_costs_only_what_it_cannot_take(self):
        dump, small = here("/ffs4/node_0x1011/big.core.xz"), here("/ram/small")
        dump.parent.mkdir(exist_ok=True)
        dump.write_bytes(os.urandom(2 << 20))
        small.mkdir()
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=1m", "small", small], check=True)
        self.addCleanup(subprocess.run, ["umount", "-l", small], check=True)
        ask("log -c full -z /ram/small/all.zip")
        with zipfile.ZipFile(small / "all.zip") as archive:
            self.assertIsNone(archive.testzip())
            self.assertNotIn("1011_dumps.tar", archive.namelist())
            self.assertGreater(len(archive.namelist()), 5)
        copy = here("/ram/1011_dumps.tar")
        self.assertGreater(copy.stat().st_size, 2 << 20)
        copy.unlink()

    def test_crash_dumps_that_do_not_fit_together_come_one_after_the_other(self):
        ram, folder = here("/ram"), here("/ffs4/node_0x1011")
        folder.mkdir(exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=4m", "small", ram], check=True)
        self.addCleanup(subprocess.run, ["umount", "-l", ram], check=True)
        sizes = {f"{number:040}.core.xz": number for number in range(300)} | {"a.core.xz": 3 << 20, "b.core.xz": 1 << 20, "c.core.xz": 5 << 20}
        for name, size in sizes.items():
            (folder / name).write_bytes(os.urandom(size))
        self.addCleanup((folder / "c.core.xz").unlink)  # larger than the volume
        collected = {}
        while files := snapshot("dumps.tar"):
            with tarfile.open(fileobj=io.BytesIO(files["dumps.tar"])) as dumps:
                collected |= {each.name: each.size for each in dumps}
        self.assertEqual({("c.core.xz", 5 << 20)}, sizes.items() ^ collected.items())
        self.assertEqual(["c.core.xz"], os.listdir(folder))
        with contextlib.suppress(OSError):
            (ram / "of_others").write_bytes(bytes(4 << 20))
        self.assertEqual({}, snapshot("*.zip", "dumps.tar"))
        self.assertEqual(["of_others"], [path.name for path in ram.iterdir() if path.is_file()])

    def test_many_small_crash_dumps_leave_room_for_the_collectors_copy(self):
        ram, folder, size = here("/ram"), here("/ffs4/node_0x1011"), 512 << 10
        folder.mkdir(exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", f"size={size}", "small", ram], check=True)
        self.addCleanup(subprocess.run, ["umount", "-l", ram], check=True)
        for number in range(300):
            (folder / f"{number}core.xz").write_bytes(b"x")
        while files := snapshot("dumps.tar"):
            self.assertLessEqual(2 * len(files["dumps.tar"]), size)
        self.assertFalse(folder.exists())

    def test_a_crash_dump_that_is_still_being_written_stays(self):
        folder = here("/ffs4/node_0x1011")
        folder.mkdir(exist_ok=True)
        left = folder / "left.part"
        left.touch()
        os.utime(left, (0, 0))
        core = os.urandom(1 << 20)
        with subprocess.Popen([f"{TOP}/board/crashHandler.sh", "0x1011", "!bin!app", "1", "11", "0", "0", "5000", folder, "1", "5"],
                              stdin=subprocess.PIPE) as handler:
            handler.stdin.write(core)
            self.assertTrue(wait_for(lambda: any(path.stat().st_size for path in folder.iterdir())))
            self.assertEqual({}, snapshot("dumps.tar"))
        with tarfile.open(fileobj=io.BytesIO(snapshot("dumps.tar")["dumps.tar"])) as dumps:
            self.assertEqual([core], [lzma.decompress(dumps.extractfile(name).read()) for name in dumps.getnames()])
        self.assertFalse(left.exists())

    def test_options(self):
        self.offer("minor.txt")
        self.offer("normal.txt", priority=1)
        self.connect()
        self.assertIn("QOX Trouble Shooting Data Collection Command", ask("log"))
        self.assertEqual(["Not supported coverage 'x'", "Use node (-n) with client detection skip!"],
                         ask("log -s -c x").splitlines())
        for line, complaint in (("log -s -y", "Invalid option -y"), ("log -a -z", "Option '-z' requires an argument")):
            self.assertRegex(ask(line), rf"\A{complaint}\r\n\r\nNAME\r\n")
        for path in "/ram/runtime.zip", "startup.zip":  # their services would overwrite the archive
            self.assertEqual(f"A service writes its own file to '{path}', use another name\r\n", ask(f"log -z {path}"))
        self.assertIn("Successfully collected node 0x1011 logs.", ask("log -c minor"))
        self.assertEqual(["1011_minor.txt"], [path.name for path in here("/ram").glob("1011_*[rl].txt")])
        for path in here("/ram").glob("1011_*"):
            path.unlink()


class Profiler(SnapshotCase):
    def setUp(self):
        super().setUp()
        self.do("rad", 0x3F0039, 40)

    def test_the_function_that_uses_the_processor_is_in_one_snapshot(self):
        thread = self.do("burn")
        self.do("rad", 0x3F003A, 10_000)
        self.assertEqual([0, 1], [self.do("profile", "-", each) for each in (thread, 999_999)])
        [report] = here("/ram/cpuProfilerSnapshot").iterdir()
        (obstacle := report.with_suffix(".log.xz")).mkdir()
        self.assertEqual({}, snapshot("cpu_profiler_*"))  # the report cannot be packed; a later snapshot contains it
        obstacle.rmdir()
        with zipfile.ZipFile(io.BytesIO(snapshot("cpu_profiler_*")["cpu_profiler_troubled.zip"])) as archive:
            [name] = archive.namelist()
            report = lzma.decompress(archive.read(name)).decode()
        self.assertRegex(name, rf"cpu_profiler_troubled_burn_er_1_{thread}_\d+\.log\.xz")
        self.assertIn("(AaSysTimeConvertSecondsToTime+", report)
        counts = [int(count) for count in re.findall(r"^(\d+)  samples$", report, re.M)]
        self.assertEqual(sorted(counts), counts)
        self.assertIn(f"TOTAL samples={sum(counts)} samplingTime=10000 [us]\nSTART time=", report)
        self.assertEqual({}, snapshot("cpu_profiler_*"))
        self.assertEqual([], glob.glob(f"{NODES[0]}/ram/cpuProfilerSnapshot/*"))

    def test_a_process_that_has_ended_leaves_its_report_to_the_next_snapshot(self):
        self.assertEqual(0, self.do("profile", "-", self.do("burn")))
        self.application.kill()
        [archive] = snapshot("cpu_profiler_*").values()
        self.assertIn("cpu_profiler_troubled_burn", " ".join(zipfile.ZipFile(io.BytesIO(archive)).namelist()))
        self.assertEqual([], glob.glob(f"{NODES[0]}/ram/cpuProfilerSnapshot/*"))

    def test_a_report_that_another_process_packed_is_not_taken_for_collected(self):
        self.assertEqual(0, self.do("profile", "-", self.do("burn")))
        (here("/ram/cpuProfilerSnapshot") / "cpu_profiler_old_x_999999_1.log").write_text("of the daemon")
        self.connect()
        daemon, = (server for server in self.collector.servers() if "cpu_profiler_QOX.zip" in self.collector.names(server))
        for server, name in ((daemon, "QOX"), (self.server, "troubled")):
            self.collector.select(server, [f"cpu_profiler_{name}.zip"])
            self.collector.ask(server, STORE, words(1), STORED)
        self.application.kill()
        self.collector.stop(daemon)
        self.collector.kill()
        [archive] = snapshot("cpu_profiler_*").values()
        self.assertIn("cpu_profiler_troubled_burn", " ".join(zipfile.ZipFile(io.BytesIO(archive)).namelist()))

    def test_two_instances_give_two_files_each_with_its_own_reports(self):
        other = dialogue(self, Dialogue, "troubled")
        other.order("rad", 0x3F003A, 1000)
        threads = [int(each.order("burn")) for each in (self.application, other)]
        self.assertEqual(["0", "0"], [each.order("profile", "-", thread) for each, thread in zip((self.application, other), threads)])
        ask("log -c minor -z /ram/all.zip")
        with zipfile.ZipFile(here("/ram/all.zip")) as archive:
            reports = [zipfile.ZipFile(io.BytesIO(archive.read(name))).namelist() for name in archive.namelist() if "cpu_profiler" in name]
        self.assertEqual(sorted(map(str, threads)), sorted(name.split("_")[6] for [name] in reports))

    def test_every_thread_survives_profiling_and_blocked_signals_give_no_samples(self):
        deaf = self.do("burn", "deaf")
        self.assertEqual(0, self.do("profile", "/ram/reports", 0))
        [report] = glob.glob(f"{NODES[0]}/ram/reports/*_{deaf}_*")
        self.assertIn("TOTAL samples=0 ", text(report))
        self.assertEqual(0, self.do("registered", "cpu_profiler_troubled.zip"))
        self.do("rad", 0x3F0037, 9)
        self.assertEqual(3, self.do("profile", "/ram/reports", deaf))
        self.assertEqual(0, self.application.end())

    def test_command(self):
        self.assertRegex(ask("prof -l"), r"^TID;thread name\r\n(\d+;.+\r\n)+$")
        for line in ("prof", "prof -p a b", "prof -t word", "prof -t 99999999999"):
            self.assertIn("QOX AaCpuProfiler Shell Command", ask(line))
        self.assertEqual([f"cpuProfiler {way} pid=0, substr=nobody, outputPath=<null>" for way in ("IN", "OUT")], ask("prof -p nobody").splitlines())


run()
