"""Two nodes after many lives of applications, full volumes and killed daemons: everything comes back to where it was.
python3 tests/endurance_test.py BUILD [SECONDS] lets applications live and die for that long, 4 seconds without."""
import os, random, re, signal, subprocess, sys, threading, time, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import run, text, wait_for

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]
IDS = ["0x1011", "0x1021"]
SECONDS = float(sys.argv[2]) if len(sys.argv) > 2 else 4
if "QOX_SEALED" in os.environ:
    del sys.argv[2:]  # unittest has arguments of its own


def on(node, *words, **options):
    return subprocess.Popen([f"{node}/enter", *words], stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, text=True,
                            **options)


def ask(node, line):
    return on(node, "sh", "-c", f"printf '{line}\\r\\n' | nc -N -w5 127.0.0.1 15007").communicate()[0]


def daemon_of(node):
    return int(subprocess.check_output(["pgrep", "-f", f"qoxd {node}/early.xml"]))


def state(node):
    """What lives of applications must not use up."""
    return {
        "threads": sorted(re.findall(r"^\d{4} +\w+ +(\S+)", ask(node, "rtoseu -c"), re.M)),
        "addresses": re.findall(r"^0x\w+", ask(node, "cpid -c"), re.M),
        "processes": ask(node, "proc").split(),
        "shared memory": sorted(name for name in os.listdir("/dev/shm") if os.path.basename(node) in name),
        # but for the applications' own files: one may be killed before it has removed its file
        "volumes": [sorted(name for name in os.listdir(f"{node}/{volume}")
                           if not re.fullmatch("ram/life[0-3]", f"{volume}/{name}"))
                    for volume in ("ram", "rpram", "rpram/aasyslog")],
    }


def pool(node):
    """Free bytes for messages."""
    return int(re.search(r"free=(\d+)", ask(node, "msgpool -c"))[1])


def sizes(node):
    """What a daemon may have a few more of."""
    daemon = daemon_of(node)
    return [*(len(os.listdir(f"/proc/{daemon}/{kind}")) for kind in ("fd", "task")),
            text(f"/proc/{daemon}/timers").count("ID:"),
            int(re.search(r"RssAnon:\s+(\d+)", text(f"/proc/{daemon}/status"))[1]) // 1000]


class Endurance(unittest.TestCase):
    maxDiff = None

    def live(self, seed, until):
        """One application after the other; each ends in its own way at a random moment."""
        chance = random.Random(seed)
        while time.monotonic() < until:
            end = chance.choice(["stop", "exit", "abort", "stay", "stay", "stay"])
            number = chance.choice([signal.SIGTERM, signal.SIGKILL, signal.SIGKILL, signal.SIGABRT])
            life = on(chance.choice(NODES), "life", str(chance.randrange(100000)), chance.choice(IDS), end)
            is_early = chance.random() < 0.3
            if not is_early:
                life.stdout.readline()
            if is_early or end == "stay":
                time.sleep(chance.random() * 0.15)
                life.send_signal(number)
            try:
                life.communicate(timeout=15)
            except subprocess.TimeoutExpired:
                life.kill()
            expected = {"stop": {0}, "exit": {0}, "abort": {-signal.SIGABRT}, "stay": set()}[end]
            if is_early or end == "stay":
                expected = expected | ({0} if number == signal.SIGTERM else {-number})
                expected = expected | ({-number} if is_early else set())
            if life.returncode not in expected:
                self.wrong.append((end, number, is_early, life.returncode))

    def test_1_lives_of_applications_leave_nothing(self):
        for node in NODES:  # what the first one brings for good
            on(node, "life", "1", IDS[0], "stop").communicate()
            wait_for(lambda: "StatsE" not in ask(node, "rtoseu -c"), 20)  # it helps to start
        before = [(state(node), pool(node), sizes(node)) for node in NODES]
        self.wrong = []
        until = time.monotonic() + SECONDS
        runners = [threading.Thread(target=self.live, args=(seed, until)) for seed in range(4)]
        for runner in runners:
            runner.start()
        for runner in runners:
            runner.join()
        self.assertEqual([], self.wrong)
        for node, (wanted, free, few) in zip(NODES, before):
            wait_for(lambda: state(node) == wanted, 8)
            self.assertEqual(wanted, state(node))
            self.assertTrue(wait_for(lambda: pool(node) >= free), "messages are left in the pool")
            for kind, old, new in zip(("descriptors", "threads", "timers", "megabytes"), few, sizes(node)):
                self.assertLess(new, old + 5, kind)

    def test_2_full_volumes(self):
        node = NODES[0]
        for volume in ("/dev/shm", f"{node}/ram"):
            used = int(subprocess.check_output(["du", "-sk", volume]).split()[0])
            subprocess.run(["mount", "-o", f"remount,size={used + 100}k", volume], check=True)
            with self.subTest(volume), open(f"{volume}/filler", "wb", buffering=0) as filler:
                try:
                    while filler.write(bytes(4096)):
                        pass
                except OSError:
                    pass
                life = on(node, "life", "3", IDS[0], "stop")
                life.communicate(timeout=10)
                self.assertEqual(0, life.returncode)
                os.remove(filler.name)
            subprocess.run(["mount", "-o", "remount,size=1g", volume], check=True)
            self.assertEqual(["0", "7"], on(node, "tags", "set", "full", "7", "get", "full").communicate()[0].split())

    def restart(self, number):
        """Ends the second node's daemon and starts it anew."""
        node, old = NODES[1], daemon_of(NODES[1])
        left = on(node, "life", "4", IDS[0], "stay", preexec_fn=lambda: os.setpgid(0, old))
        left.stdout.readline()
        os.kill(old, number)
        self.assertTrue(wait_for(lambda: self.daemon and self.daemon.poll() is not None
                                 or not os.path.exists(f"/proc/{old}")))
        os.remove(f"{node}/ready")
        self.daemon = on(node, "qoxd", f"{node}/early.xml", preexec_fn=lambda: os.setpgid(0, 0))
        self.addCleanup(lambda daemon=self.daemon: (daemon.terminate(), daemon.communicate()))
        self.assertTrue(wait_for(lambda: os.path.exists(f"{node}/ready"), 20))
        left.communicate(timeout=5)  # it ends with its daemon, or at the latest when the new one starts
        self.assertEqual(["0", "8"], on(node, "tags", "set", "new", "8", "get", "new").communicate()[0].split())

    def test_3_daemons_that_end(self):
        self.daemon = None  # the first one belongs to somebody else
        for number in (signal.SIGKILL, signal.SIGTERM, signal.SIGKILL):
            self.restart(number)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=100k", "full", f"{NODES[1]}/rpram"], check=True)
        self.restart(signal.SIGTERM)
        self.assertIn("PublicSetU32: name = 'new'", text(f"{NODES[1]}/../syslog"), "without room for logs")


run(nodes=2)
