"""How applications and the daemon end."""
import os, re, signal, subprocess, time, unittest

from support.node import PATIENCE, Application, log, run_each, wait_for
from support.shell import ask


class Stop(unittest.TestCase):
    def test_a_signal_runs_the_registered_functions_backwards(self):
        for number in (signal.SIGTERM, signal.SIGINT):
            application = Application("stopping", "functions")
            self.assertEqual("ready", application.line())
            started = time.monotonic()
            os.kill(application.pid, number)
            self.assertEqual((["third", "second", "first"], 0), application.end())
            self.assertLess(time.monotonic() - started, 10 * PATIENCE)
            # The line has no "Removed" if the application ended before a busy daemon had registered it.
            self.assertTrue(wait_for(lambda: re.search(rf"removeEE: (Removed )?EE \( pid = {application.pid},", log())))

    def test_an_application_stops_by_itself(self):
        application = Application("stopping", "explicit")
        self.assertEqual((["ready", "third", "second", "first", "stopped"], 3), application.end())
        self.assertNotIn("exiting without QOX cleanup", log())

    def test_main_continues_when_its_threads_no_longer_work(self):
        self.assertEqual(([], 0), Application("stopping", "working").end())

    def test_a_start_after_the_stop_says_why_it_fails(self):
        again = subprocess.run(["stopping", "again"], capture_output=True, text=True)
        self.assertEqual((1, ""), (again.returncode, again.stdout))
        self.assertRegex(again.stderr, r"\Astopping: .*: the services start once in a process\n\Z")

    def test_a_program_that_came_by_exec_stops(self):
        application = Application("stopping", "exec", "explicit")
        self.assertEqual((["ready", "third", "second", "first", "stopped"], 3), application.end())

    def test_a_program_that_came_by_exec_has_nothing_of_the_former_one(self):
        application = Application("stopping", "exec", "functions")
        self.assertEqual("ready", application.line())
        left = lambda: re.findall("0x0777|owned msg count=[1-9]|QOXMSG", " ".join(
            (ask("cpid -c"), ask("msgpool -C"), *os.listdir("/dev/shm"))))
        self.assertTrue(wait_for(lambda: not left()), left())
        application.process.kill()
        application.end()

    def test_a_registered_function_may_ask_for_the_stop(self):
        application = Application("stopping", "nested")
        self.assertEqual((["ready", "nested", "0", "before", "stopped"], 3), application.end())

    def test_no_thread_turns_a_stop_into_a_crash(self):
        applications = [Application("stopping", main) for main in ("receiving", "sending", "interrupting") * 5]
        for application in applications:
            self.assertEqual("ready", application.line())
        for application in applications:
            os.kill(application.pid, signal.SIGTERM)
        self.assertEqual([([], 0)] * len(applications), [application.end() for application in applications])
        self.assertNotIn("found no free Id", log())

    def test_ordinary_programs_end_as_they_are_written(self):
        works = ("receives", "catches", "cleans up", "joins", "awaits", "writes", "is interrupted", "serves",
                 "awaits jobs", "sleeps", "computes")
        expected = {"stops": (["saved"], 7), "polls": (["saved"], 7), "receives": (["saved"], 7), "works": ([], 0)}
        for main, end in expected.items():
            applications = {work: Application("ordinary", work, main) for work in works}
            for application in applications.values():
                self.assertEqual("ready", application.line())
                if main in ("polls", "works"):
                    os.kill(application.pid, signal.SIGTERM)
            for work, application in applications.items():
                with self.subTest(main=main, work=work):
                    self.assertEqual(end, application.end())
        self.assertLess(log().count("IPC is blocked"), 1000)
        quiet = subprocess.run(["ordinary", "catches", "stops"], capture_output=True, text=True)
        self.assertEqual(("ready\nsaved\n", ""), (quiet.stdout, quiet.stderr))

    def test_after_the_stop_of_its_services_a_program_has_three_seconds_to_save_data(self):
        late, interrupted, polling, chaining = applications = [
            Application("stopping", mode) for mode in ("late", "interrupted", "hanging", "chaining")]
        for application in applications:
            self.assertEqual("ready", application.line())
        polling.process.terminate()
        for application in applications:
            self.assertEqual("stopped", application.line())
        started = time.monotonic()
        chaining.process.terminate()
        # Further signals do not put off the end.
        self.assertTrue(wait_for(lambda: late.process.terminate() or late.process.poll()))
        self.assertGreater(time.monotonic() - started, 3)
        self.assertEqual([([], -signal.SIGTERM)] * 3, [late.end(), interrupted.end(), chaining.end()])
        # The signal that caused the stop has no further effect.
        self.assertIsNone(polling.process.poll())
        polling.process.terminate()
        polling.process.send_signal(signal.SIGINT)
        self.assertEqual(([], -signal.SIGINT), polling.end())

    def test_a_forked_worker_ends_alone(self):
        application = Application("stopping", "forking")
        worker = int(application.line())
        self.assertEqual("ready", application.line())
        os.kill(worker, signal.SIGTERM)
        self.assertEqual((["parent"], signal.SIGTERM), application.end())

    def test_an_application_may_outlive_the_signal(self):
        application = Application("stopping", "keep")
        self.assertEqual("ready", application.line())
        os.kill(application.pid, signal.SIGTERM)
        self.assertEqual(["third", "second", "first"], [application.line() for _ in range(3)])
        self.assertTrue(wait_for(lambda: "Skip EE termination" in log()))
        self.assertIsNone(application.process.poll())
        application.process.kill()
        application.end()

    def test_the_daemon_ends_all_applications(self):
        good, stubborn = Application("stopping", "functions"), Application("stopping", "ignore")
        outside = Application("stopping", "functions", group=0)
        polling = Application("ordinary", "receives", "polls")
        for application in (good, stubborn, outside, polling):
            self.assertEqual("ready", application.line())
        # The daemon waits only for applications that it has registered.
        for application in (good, stubborn, outside, polling):
            self.assertTrue(wait_for(lambda: f"Added EE ( pid = {application.pid}," in log()))
        daemon = int(os.environ["QOX_CE_PID"])
        started = time.monotonic()
        os.kill(daemon, signal.SIGTERM)
        os.kill(daemon, signal.SIGTERM)
        # The exit codes are not checked: on a busy machine, the daemon may kill them after 3 s, just after their functions.
        self.assertEqual([["third", "second", "first"]] * 2, [good.end()[0], outside.end()[0]])
        self.assertEqual((["saved"], 7), polling.end())
        self.assertEqual(([], -signal.SIGKILL), stubborn.end())
        self.assertTrue(wait_for(lambda: not os.path.exists(f"/proc/{daemon}")))
        self.assertLess(time.monotonic() - started, 10 * PATIENCE)
        self.assertIn("CE shutdown finished", log())
        late = subprocess.run(["stopping", "explicit"], capture_output=True, text=True)
        self.assertEqual(1, late.returncode)
        self.assertIn("the daemon of node node1 has ended", late.stderr)


run_each()
