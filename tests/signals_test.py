"""A signal ends a process soon, at any moment during or after its start."""
import os, random, signal, subprocess, time, unittest
from concurrent.futures import ThreadPoolExecutor

from support.node import run, wait_for

ROUNDS = 30
SEED = int(os.environ.get("SEED", time.time()))


class Signals(unittest.TestCase):
    def setUp(self):
        self.random = random.Random(SEED)
        print("SEED", SEED, end=" ", flush=True)

    def hit(self, words, longest, environment=lambda number: {}):
        """Starts the program many times, and sends each process one to three signals within "longest" seconds."""
        plans = [[(self.random.uniform(0, longest), self.random.choice([signal.SIGTERM, signal.SIGINT]))
                  for _ in range(self.random.randint(1, 3))] for _ in range(ROUNDS)]

        def one(number):
            process = subprocess.Popen(words, env={**os.environ, **environment(number)}, stdin=subprocess.DEVNULL,
                                       stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
            for delay, kind in plans[number]:
                time.sleep(delay)
                process.send_signal(kind)
            return process.wait(timeout=15)

        with ThreadPoolExecutor(10) as pool:
            # 0, or the signal if it arrived before the process had installed its handlers.
            self.assertLessEqual(set(pool.map(one, range(ROUNDS))), {0, -signal.SIGTERM, -signal.SIGINT})

    def test_daemon(self):
        early = f"{os.environ['QOX_NODE']}/early.xml"
        self.hit(["unshare", "--net", "qoxd", early], 0.2, lambda number: {"QOX_CE_NAME": f"signals{number}"})

    def test_application(self):
        self.hit(["stopping", "functions"], 0.2)

    def test_child_processes_ignore_a_broken_pipe_only_if_the_application_did_before_its_start(self):
        command = ["stopping", "caring", "grep SigIgn /proc/self/status; kill -9 $PPID"]
        for ignored in (False, True):  # Python ignores it, but restores the default for a child
            output = subprocess.run(command, stdout=subprocess.PIPE, restore_signals=not ignored).stdout
            self.assertEqual(ignored, bool(int(output.split()[1], 16) >> signal.SIGPIPE - 1 & 1))

    def test_applications_whose_daemon_dies_while_they_start(self):
        ready = f"{os.environ['QOX_NODE']}/dying"
        environment = {**os.environ, "QOX_CE_NAME": "dying", "QOX_READY_FILE": ready}
        daemon = subprocess.Popen(["unshare", "--net", "qoxd", f"{os.environ['QOX_NODE']}/early.xml"], env=environment,
                                  stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL)
        self.assertTrue(wait_for(lambda: os.path.exists(ready)))
        applications = [subprocess.Popen(["stopping", "functions"], env=environment, stdout=subprocess.PIPE,
                                         stderr=subprocess.DEVNULL) for _ in range(10)]
        self.assertEqual(b"ready\n", applications[0].stdout.readline())
        daemon.kill()
        daemon.wait()
        for application in applications:
            application.terminate()
        for application in applications:
            with application:
                self.assertIn(application.wait(timeout=30), (0, 1, -signal.SIGTERM))  # 1: it found no daemon


run()
