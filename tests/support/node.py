"""For tests that run inside a sealed node: python3 tests/NAME.py BUILD [unittest's arguments]"""
import concurrent.futures, glob, os, re, subprocess, sys, threading, time, unittest

TOP = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
SEALED = os.path.join(TOP, "node", "sealed.py")
GUEST = os.path.join(TOP, "tests", "support", "guest.py")
PATIENCE = int(os.environ.get("AA_TEST_PATIENCE", 1))  # factor for the time limits on slow machines
OTHER_ORDER = os.environ.get("QOX_OTHER_ORDER", "=")  # the second node's byte order, for struct


def run(sealed=True, nodes=1, apart=False, guest=False):
    """Runs the calling script's tests, by default inside a new node. guest: under a kernel with SCTP."""
    if re.search(r"[^\w/.+@-]", os.path.abspath(sys.argv[1])):  # like ./test: shells would take a part of the path for another file
        sys.exit("the tests need a build folder without blanks or special characters in its path")
    if guest and "QOX_GUEST" not in os.environ:
        os.execv(sys.executable, [sys.executable, GUEST, sys.argv[1], sys.executable, *sys.argv])
    if sealed and "QOX_SEALED" not in os.environ:
        os.execv(sys.executable, [sys.executable, SEALED, sys.argv[1], "-n", str(nodes), *["--apart"] * apart,
                                  sys.executable, *sys.argv])
    if sealed and "\nqox-etc /etc tmpfs " not in text("/proc/self/mounts"):  # tests write to /etc
        sys.exit("QOX_SEALED is set, but this is no sealed node")
    unittest.main(argv=sys.argv[:1] + sys.argv[2:], verbosity=2)


def run_each(sealed=True):
    """Runs the calling script's tests in parallel, by default each inside its own new node."""
    if "QOX_SEALED" in os.environ or sys.argv[2:]:
        return run(sealed)
    suites = unittest.defaultTestLoader.loadTestsFromModule(sys.modules["__main__"])
    names = [test.id().removeprefix("__main__.") for suite in suites for test in suite]
    start = lambda name: subprocess.run([sys.executable, *sys.argv, name], stderr=subprocess.PIPE, text=True)
    # Each test has its own node. 27 nodes need 2 GB, so that small computers run only a few at once.
    kilobytes = int(re.search(r"MemTotal: *(\d+)", text("/proc/meminfo"))[1])
    with concurrent.futures.ThreadPoolExecutor(kilobytes // 600_000 or 1) as pool:
        failed = not names
        for test in pool.map(start, names):
            sys.stderr.write(test.stderr)
            failed |= test.returncode != 0
    sys.exit(failed)


def peer(path):
    """Returns the command line of an unpacked real server or client, such as "usr/sbin/vsftpd"."""
    root = os.path.join(os.path.abspath(sys.argv[1]), "peers")
    libraries = glob.glob(f"{root}/lib/*-linux-gnu") + glob.glob(f"{root}/usr/lib/*-linux-gnu")
    return ["env", "LD_LIBRARY_PATH=" + ":".join(libraries), f"{root}/{path}"]


def wait_for(condition, seconds=60):
    deadline = time.monotonic() + seconds * PATIENCE
    while not (result := condition()) and time.monotonic() < deadline:
        time.sleep(0.005)
    return result


def text(path):
    try:
        with open(path, errors="replace") as file:
            return file.read()
    except (FileNotFoundError, ProcessLookupError):  # the second: the process of a /proc file has ended
        return ""


def log(node=os.environ.get("QOX_NODE", "")):
    """Returns all prints of a node: from the system log, the console and the log's memory."""
    system = os.path.join(os.path.dirname(os.environ["QOX_NODE"]), "syslog")
    return "".join(text(path) for path in (system, f"{node}/log", *glob.glob(f"{node}/rpram/aasyslog/*")))


def errors(lines):
    """Returns the errors in a log, without two that the machine causes: it is busy, or only its root may enlarge sockets'
    buffers."""
    return re.findall(r" ERR/(?!.*(?:PEXO, watchdog overdue|setsockopt failed\(1\)|option 33, errno = 1\b)).*", lines)


def daemon_of(node):
    """Returns the process id of a node's daemon, and not that of a program that it is just starting."""
    return int(subprocess.check_output(["pgrep", "-o", "-f", f"qoxd {node}/early.xml"]))


def await_output(node=os.environ.get("QOX_NODE", "")):
    """Waits until the node has its R&D parameters and its master, because both may change where its log goes."""
    assert wait_for(lambda: "informOutputReady: All needed devices are ready" in log(node))


class Application:
    """A program of build/apps in the daemon's process group, or with group=0 in its own; its output is collected."""

    def __init__(self, *words, group=None):
        group = int(os.environ["QOX_CE_PID"]) if group is None else group  # read here, because a reset changes it
        self.process = subprocess.Popen(words, stdout=subprocess.PIPE, stdin=subprocess.DEVNULL, text=True,
                                        preexec_fn=lambda: os.setpgid(0, group))
        self.pid = self.process.pid

    def line(self):
        return self.process.stdout.readline().strip()

    def end(self, seconds=60):
        """Returns the rest of the output and the exit code. May be called again."""
        killer = threading.Timer(seconds * PATIENCE, self.process.kill)
        killer.start()
        with self.process:
            # Not communicate(), which would miss text that line() has already buffered.
            output = "" if self.process.stdout.closed else self.process.stdout.read()
        killer.cancel()
        return output.split(), self.process.returncode
