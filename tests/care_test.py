"""Applications that the daemon starts from their definition file and ends with the node."""
import os, shutil, signal, socket, subprocess, sys, unittest

from support.node import PATIENCE, log, run, text, wait_for

DEFINITION = """# a comment

first;{build}/apps/worker;"1";0;1;worker.ready
second;K=V /bin/sh;"-c 'echo $K $0 $1 >{root}/second && exit 3' 'x y' z";0;1;
third;/no/such/program;;0;1"""

# An application that is just starting its shell when the daemon is killed: it has mapped the shared objects, but makes
# its socket only after the new daemon has started.
LATE_SHELL = """import mmap, os, time
names = [f"/dev/shm/QOX-{name}-{os.getuid()}-killed" for name in ("AACONFIG_EARLY_FILE", "AASHELL_PROC_TABLE")]
files = [open(name, "r+") for name in names]
mapped = [mmap.mmap(file.fileno(), 1) for file in files]
print("ready", flush=True)
while os.fstat(files[0].fileno()).st_nlink or not os.path.exists(names[0]):  # until the new daemon makes its own
    time.sleep(0.001)
open(f"/dev/shm/QOX-AASHELL-SOCKET-{os.getpid()}-killed", "w")
time.sleep(600)"""


def group(daemon):
    """Returns the ids of the processes in the daemon's process group."""
    return subprocess.run(["pgrep", "-g", str(daemon.pid)], capture_output=True, text=True).stdout.split()


class Care(unittest.TestCase):
    def start_node(self, name, definition="", until="ready", parameters=""):
        """Starts a daemon with its own volumes, waits for the file "until" and returns the node's folder."""
        own = os.environ["QOX_NODE"]
        root = f"{own}/{name}"
        for volume in ("ram", "rom", "rpram", "logs"):
            os.makedirs(f"{root}/{volume}", exist_ok=True)
        with open(f"{root}/early.xml", "w") as file:
            file.write(text(f"{own}/early.xml").replace(own, root))
        if definition:
            with open(f"{root}/rom/applications.txt", "w") as file:
                file.write(definition.format(root=root, build=os.path.dirname(shutil.which("qoxd"))))
        with open(f"{root}/rom/swconfig.txt", "w") as file:
            file.write(parameters)
        self.environment = {**os.environ, "QOX_CE_NAME": name, "QOX_NODE": root, "QOX_READY_FILE": f"{root}/ready",
                            "PEXO_STATE": f"{root}/board"}
        # The daemon is started by a program that blocks all signals and ignores the end of its children.
        self.daemon = subprocess.Popen(["unshare", "--net", "env", "--block-signal", "--ignore-signal=CHLD", "qoxd",
                                        f"{root}/early.xml", "/rom/applications.txt"], env=self.environment,
                                       stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        self.addCleanup(self.daemon.wait)
        self.addCleanup(self.daemon.terminate)
        self.assertTrue(wait_for(lambda: os.path.exists(f"{root}/{until}"), 20))
        return root

    def test_applications_start_in_order_with_their_arguments(self):
        root = self.start_node("launch", DEFINITION)
        self.assertTrue(wait_for(lambda: text(f"{root}/second") == "V x y z\n"))
        for line in ('Synchronisation tag "worker.ready" set for executable', "result = 1", "tick 1, ", "Abort signal received",
                     "WEXITSTATUS=3", "Application second (K=V /bin/sh) died unexpectedly!",
                     "Execute command /no/such/program failed!"):
            self.assertTrue(wait_for(lambda: line in log(root)), line)

    def test_a_broken_definition_starts_nothing(self):
        root = self.start_node("broken", "first;/usr/bin/touch;{root}/touched;0\nsecond;two fields\n")
        self.assertIn("Line parsing failed: 'second;two fields", log(root))
        self.assertFalse(os.path.exists(f"{root}/touched"))
        rom = f"{os.environ['QOX_NODE']}/waiting/rom"
        os.makedirs(rom)
        os.mkfifo(f"{rom}/applications.txt")
        self.start_node("waiting")

    def test_a_stop_during_the_launch_leaves_no_process(self):
        self.start_node("launching", "first;/usr/bin/touch;{root}/first;0\n" + "more;/bin/sleep;60;0\n" * 200, "first")
        self.daemon.terminate()
        self.assertEqual(0, self.daemon.wait(10))
        self.assertTrue(wait_for(lambda: not group(self.daemon), 2))

    def test_what_was_launched_and_ignores_the_stop_is_killed(self):
        deaf = """deaf;/bin/sh;"-c 'env --ignore-signal=TERM sh -c \"sleep 60 & >{root}/deaf && wait\" & wait'";0"""
        self.start_node("deaf", deaf, "deaf")
        self.daemon.terminate()
        self.assertEqual(0, self.daemon.wait(10 * PATIENCE))
        self.assertTrue(wait_for(lambda: not group(self.daemon), 2))

    def test_a_stuck_system_log_blocks_no_application(self):
        os.rename("/dev/log", "/dev/log.good")
        self.addCleanup(os.rename, "/dev/log.good", "/dev/log")
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as deaf:
            deaf.bind("/dev/log")
            self.start_node("deaf_log", """chatty;/bin/sh;"-c 'seq 50000 && >{root}/said'";0""", "said")

    def test_the_end_of_a_critical_application_reboots_the_board(self):
        for name, disabled, last in (("critical", 0, "Executing restart after"), ("spared", 1, "reboot is disabled")):
            root = self.start_node(name, f"{name};/bin/false;;0;2\n", parameters=f"0x3F000B=1\n0x10077={disabled}\n")
            self.assertTrue(wait_for(lambda: last in log(root), 15), name)
            self.assertIn("First Critical command exited: false", log(root))
            rebooted = lambda: os.path.exists(f"{root}/board/reboot")
            self.assertTrue(not rebooted() if disabled else wait_for(rebooted), name)

    def test_a_reboot_that_the_board_refuses_is_requested_again(self):
        request = f"{os.environ['QOX_NODE']}/refused/board/reboot"
        os.makedirs(request)
        root = self.start_node("refused", "critical;/bin/false;;0;2\n", parameters="0x3F000B=1\n")
        self.assertTrue(wait_for(lambda: "could not reboot" in log(root)))
        os.rmdir(request)
        self.assertTrue(wait_for(lambda: os.path.isfile(request)))

    def test_a_new_daemon_ends_the_applications_of_a_killed_one(self):
        root = self.start_node("killed", "one;/bin/sleep;60;0\n")
        old = self.daemon
        self.assertTrue(wait_for(lambda: len(group(old)) == 2))
        start = lambda: subprocess.Popen(["stopping", "functions"], env=self.environment, stdout=subprocess.PIPE,
                                         start_new_session=True)
        outside = start()
        self.assertEqual(b"ready\n", outside.stdout.readline())
        left = subprocess.Popen(["stopping", "late"], env=self.environment, stdout=subprocess.PIPE)
        self.assertEqual([b"ready\n", b"stopped\n"], [left.stdout.readline() for _ in range(2)])
        late = subprocess.Popen([sys.executable, "-c", LATE_SHELL], stdout=subprocess.PIPE)
        self.assertEqual(b"ready\n", late.stdout.readline())
        starting = start()
        self.assertTrue(wait_for(lambda: "/dev/shm/QOX-" in text(f"/proc/{starting.pid}/maps")))
        os.kill(starting.pid, signal.SIGSTOP)
        old.kill()
        old.wait()
        self.assertEqual(1, len(group(old)))
        os.unlink(f"{root}/ready")
        self.start_node("killed", "one;/bin/sleep;60;0\n")
        self.assertTrue(wait_for(lambda: not group(old)))
        for application in (outside, starting, late):
            self.assertEqual((b"", None), application.communicate(timeout=20 * PATIENCE))
            self.assertEqual(-signal.SIGKILL, application.returncode)
        self.assertIsNone(left.poll())
        left.kill()
        left.communicate()
        self.assertTrue(wait_for(lambda: len(group(self.daemon)) == 2))

    def test_an_application_that_starts_the_daemon_again_stays(self):
        root = self.start_node("cared")
        command = f"echo up; read line; unshare --net qoxd {root}/early.xml >/dev/null 2>&1 & echo $!"
        with subprocess.Popen(["stopping", "caring", command], env=self.environment, stdin=subprocess.PIPE,
                              stdout=subprocess.PIPE, text=True) as caring:
            self.assertEqual("up\n", caring.stdout.readline())
            self.daemon.kill()
            self.daemon.wait()
            os.unlink(f"{root}/ready")
            caring.stdin.write("\n")
            caring.stdin.flush()
            daemon = int(caring.stdout.readline())
            self.addCleanup(os.kill, daemon, signal.SIGTERM)
            self.assertTrue(wait_for(lambda: os.path.exists(f"{root}/ready")))
            self.assertIsNone(caring.poll())
            caring.kill()

    def test_a_second_daemon_is_refused(self):
        second = subprocess.run(["qoxd", f"{os.environ['QOX_NODE']}/early.xml"], capture_output=True, text=True,
                                timeout=20, start_new_session=True)
        self.assertEqual((1, "a daemon of this node is running already\n"), (second.returncode, second.stderr))


run()
