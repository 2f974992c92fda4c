"""Another local user, who is in none of the node's groups, cannot read or disturb the node."""
import glob, os, pathlib, subprocess, sys, unittest

from support.node import PATIENCE, Application, log, run, text, wait_for

STRANGER = ["setpriv", "--reuid=65534", "--regid=65534", "--clear-groups"]
NODE = os.environ.get("QOX_NODE", "")
RAT_FILE = "/tmp/rat_psconfig.xml"


@unittest.skipUnless("QOX_ROOT" in os.environ, "a user namespace has no other user")
class OtherUsers(unittest.TestCase):
    @unittest.skipUnless("\ntmp /tmp tmpfs " in text("/proc/self/mounts"), "a checkout in /tmp shares it with the machine")
    def test_tags_of_the_rat_file_are_applied_only_if_the_node_owns_it(self):
        self.addCleanup(os.unlink, RAT_FILE)
        words = ["sh", "-c", f"""echo '<config><tag name="t.rat" type="u32">7</tag></config>' >{RAT_FILE}"""]
        subprocess.run(STRANGER + words, check=True)
        self.assertEqual((["-"], 0), Application("tags", "get", "t.rat").end())
        self.assertTrue(wait_for(lambda: f"{RAT_FILE} is not applied" in log()))
        os.unlink(RAT_FILE)
        subprocess.run(words, check=True)
        os.chmod(RAT_FILE, 0o666)
        self.assertEqual((["-"], 0), Application("tags", "get", "t.rat").end())
        os.chmod(RAT_FILE, 0o644)
        self.assertEqual((["7"], 0), Application("tags", "get", "t.rat").end())

    def test_what_another_user_may_not_even_read(self):
        """Even a reader could do harm: take lines from a pipe or wake-ups from a semaphore, or lock a file."""
        shared = [path for path in glob.glob("/dev/shm/*node1*") if os.path.isfile(path)]
        for path in (*shared, f"{NODE}/ram/aapro_logger_fifo_node1", f"{NODE}/board/lock"):
            self.assertEqual(0, os.stat(path).st_mode & 0o007, path)

    def test_names_in_shared_memory_cannot_be_blocked_by_another_user(self):
        """The other user has already made all names that the node needs in /dev/shm, and holds the node's lock:
        this name is a link to a file of root that all users may write."""
        names = [name.replace("node1", "second") for name in os.listdir("/dev/shm")
                 if "node1" in name and "SOCKET" not in name]  # the names of sockets contain thread ids
        self.assertLess(50, len(names))
        names.remove(folder := min(names))  # this name becomes a folder; the daemon has to replace it
        names.remove("qoxd-0-second.lock")
        writable = pathlib.Path("/dev/shm/writable")
        writable.touch()
        writable.chmod(0o666)
        self.addCleanup(writable.unlink)
        code = f"""import fcntl, os, sys
os.mkdir("/dev/shm/{folder}")
os.link("{writable}", "/dev/shm/qoxd-0-second.lock")
for name in {names}:
    with open("/dev/shm/" + name, "wb") as file:
        file.write(bytes(4096))
    os.chmod(file.name, 0o666)
os.makedirs("/dev/shm/qox-syscom-0/folder")
lock = open("/dev/shm/qoxd-0-second.lock", "r+b")
fcntl.lockf(lock, fcntl.LOCK_EX)
print("ready", flush=True)
sys.stdin.read()"""
        stranger = subprocess.Popen([*STRANGER, sys.executable, "-c", code], stdin=subprocess.PIPE,
                                    stdout=subprocess.PIPE, text=True)
        self.addCleanup(stranger.communicate)
        self.assertEqual("ready\n", stranger.stdout.readline())
        ready = f"{NODE}/second"
        daemon = subprocess.Popen(["unshare", "--net", "env", "-u", "QOX_SYSCOM_NET", "QOX_CE_NAME=second",
                                   f"QOX_READY_FILE={ready}", "qoxd", f"{NODE}/early.xml"],
                                  stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, start_new_session=True)
        self.addCleanup(daemon.wait, 15 * PATIENCE)
        self.addCleanup(daemon.terminate)
        self.assertTrue(wait_for(lambda: os.path.exists(ready) or daemon.poll() is not None))
        self.assertIsNone(daemon.poll())
        left = {entry.name for entry in os.scandir("/dev/shm") if entry.stat(follow_symlinks=False).st_uid}
        self.assertEqual(set(), {name for name in left if not name.startswith("qox-syscom-0.")}, 
                         "names of the other user are left")


run()
