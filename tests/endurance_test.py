"""Two nodes that only a gateway joins, after many lives of applications, snapshots, full volumes and ended daemons:
everything comes back to where it was, and the living lose nothing.
Worth a long run: ENDURANCE_KILLS=1000 python3 tests/endurance_test.py BUILD"""
import collections, os, random, re, signal, subprocess, sys, threading, time, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from bulk import daemon, end_daemon
from courier import Dialogue
from ids import *
from node import PATIENCE, run, text, wait_for

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]
IDS = ["0x1011", "0x1021"]
KILLS = int(os.environ.get("ENDURANCE_KILLS", 20))
PROTOCOL = int(os.environ.get("ENDURANCE_PROTOCOL", 3))  # 1 is UDP, 3 TCP
# The recorder and the memory adapter at work, and the CPU monitor from the start
os.environ["QOX_SETTINGS"] = ("qox.service.aatrace.maxfilesize=1 qox.service.aasysinfo.cpu.startup.time=1 "
                              "qox.service.aafile.sicftp.server.timeout=1 0x10058=1 0x10059=1 "
                              # late answers to dead applications that the monitor inherits lie until its next sample
                              "qox.service.aasysinfo.cpu.sampling.time=5")
ROUTES = """<syscom version="1.0"><unit nid="{}">
<route lsic="{}FFFF" rsic="{}FFFF" lip="10.0.0.{}:4100" rip="10.0.0.{}:4100" proto="{}"{}>r</route>
<hop dest="{}FFFF" metric="1" linkId="798">h</hop></unit></syscom>"""


def on(node, *words, **options):
    return subprocess.Popen([f"{node}/enter", *words], stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, text=True,
                            **options)


def ask(node, *lines, seconds=5):
    lines = "\\r\\n".join((*lines, ""))
    return on(node, "sh", "-c", f"printf '{lines}' | nc -N -w{seconds} 127.0.0.1 15007").communicate()[0]


def tearDownModule():
    for number in (1, 2):
        end_daemon(number, signal.SIGTERM)


def state(node):
    """What lives of applications must not use up."""
    return {
        "threads": sorted(re.findall(r"^\d{4} +\w+ +(\S+)", ask(node, "rtoseu -c"), re.M)),
        "addresses": re.findall(r"^0x(?:17|\w+)", ask(node, "cpid -c"), re.M),  # from 0x1700 on whoever comes first
        "processes": ask(node, "proc").split(),
        "shared memory": sorted(re.sub(r"-\d+-", "-", name) for name in os.listdir("/dev/shm")
                                if os.path.basename(node) in name),
        # but for the applications' own files: one may be killed before it has removed its file
        "volumes": [sorted({re.sub(r"(_\d+)?\.(zip|log(\.xz)?)$", "", name) for name in os.listdir(f"{node}/{volume}")
                            if not re.match("(life|far)[0-3]", name)}) for volume in ("ram", "rpram", "rpram/aasyslog")],
    }


def messages(node):
    """How many of each id the pool holds, without the buffers that threads keep for their next message."""
    found = re.findall(r"^\d+ +(0x\w+) +(\d+) +\d+ +\d+ +\d+ +\d+", ask(node, "msgpool -C"), re.M)
    return collections.Counter({id: int(count) for id, count in found if id != "0x1569"})


def sizes(node):
    """What a daemon may have a few more of."""
    process = f"/proc/{daemon(NODES.index(node) + 1)}"
    return [*(len(os.listdir(f"{process}/{kind}")) for kind in ("fd", "task")), text(f"{process}/timers").count("ID:"),
            int(re.search(r"RssAnon:\s+(\d+)", text(f"{process}/status"))[1]) // 1000]


def udp_drops():
    """What the kernel had no room for, which UDP does not send again."""
    return [re.findall(r"^Udp: (\d.*)", on(node, "cat", "/proc/net/snmp").communicate()[0], re.M)[0].split()[4]
            for node in NODES]


class Witness(threading.Thread):
    """An application that loses no message to and from these nodes as long as it runs."""

    def __init__(self, node, *ids):
        super().__init__(daemon=True)
        self.partner, self.ids, self.lost, self.over = Dialogue(f"{node}/enter", "gateway"), ids, [], False
        self.drops = udp_drops()
        self.start()

    def run(self):
        while not self.over:
            for id in self.ids:
                echo, patience = int(id, 0) << 16 | AASYSCOM_CONTROL_ECHO_CPID, 20_000_000 * PATIENCE
                if (count := self.partner.number("echo", echo, 20, 500, 997, patience)) != 20:
                    drops, self.drops = self.drops, udp_drops()
                    if drops == self.drops:
                        self.lost.append((id, count))
            time.sleep(0.05)

    def end(self):
        self.over = True
        self.join()
        assert self.partner.end() == 0
        return self.lost


def start_daemon(number):
    """In this session, so that applications can join its process group."""
    ready = f"{NODES[number - 1]}/ready"
    os.remove(ready)
    daemons.append(on(NODES[number - 1], "qoxd", f"{NODES[number - 1]}/early.xml", preexec_fn=lambda: os.setpgid(0, 0)))
    assert wait_for(lambda: os.path.exists(ready), 60)


daemons = []


def setUpModule():
    os.environ["QOX_CE_PID"] = str(os.getpgrp())
    for number, (own, other) in enumerate((IDS, IDS[::-1]), 1):
        end_daemon(number, signal.SIGTERM)
        with open(f"{NODES[number - 1]}/ram/SysComRoute-test.xml", "w") as file:
            type = f' type="{number}"' if PROTOCOL == 3 else ""
            file.write(ROUTES.format(own, own, other, number, 3 - number, PROTOCOL, type, other))
    for number in (1, 2):
        start_daemon(number)


class Endurance(unittest.TestCase):
    maxDiff = None

    def live(self, seed, nodes, is_over):
        """One application after the other; each ends in its own way at a random moment."""
        chance = random.Random(seed)
        while not is_over():
            end = chance.choice(["stop", "exit", "abort", "stay", "stay", "stay"])
            number = chance.choice([signal.SIGTERM, signal.SIGKILL, signal.SIGKILL, signal.SIGABRT])
            life = on(chance.choice(nodes), "life", str(chance.randrange(100000)), chance.choice(IDS), end)
            is_early = chance.random() < 0.3
            if not is_early:
                life.stdout.readline()
            if is_early or end == "stay":
                time.sleep(chance.random() * 0.15)
                life.send_signal(number)
            try:
                life.communicate(timeout=15 * PATIENCE)
            except subprocess.TimeoutExpired:
                life.kill()
            self.killed += life.returncode == -signal.SIGKILL
            expected = {"stop": {0}, "exit": {0}, "abort": {-signal.SIGABRT}, "stay": set()}[end]
            if is_early or end == "stay":
                expected = expected | ({0} if number == signal.SIGTERM else {-number})
                expected = expected | ({-number} if is_early else set())
            if life.returncode not in expected:
                self.wrong.append((end, number, is_early, life.returncode))

    def start_living(self, count, nodes, is_over):
        runners = [threading.Thread(target=self.live, args=(seed, nodes, is_over), daemon=True) for seed in range(count)]
        for runner in runners:
            runner.start()
        return runners

    def test_1_lives_of_applications_leave_nothing(self):
        for node in NODES:  # what the first one brings for good
            on(node, "life", "1", IDS[0], "stop").communicate()
            wait_for(lambda: "StatsE" not in ask(node, "rtoseu -c"), 20)  # it helps to start
            wait_for(lambda: "AaSysInfoCPUCe" in ask(node, "rtoseu -c"), 20)
        few = [sizes(node) for node in NODES]  # without what a snapshot needs
        self.assertTrue(self.snapshot(NODES[0], "-a"))
        before = [(state(node), messages(node)) for node in NODES]
        self.killed, self.wrong = 0, []
        witnesses = [Witness(node, *IDS) for node in NODES]
        runners = self.start_living(4, NODES, lambda: self.killed >= KILLS)
        while any(runner.is_alive() for runner in runners):
            self.assertTrue(self.snapshot(random.choice(NODES)))
        self.assertEqual(([], [[], []]), (self.wrong, [witness.end() for witness in witnesses]))
        self.assertTrue(self.snapshot(NODES[1]))  # forgets that node's dead, for whom the next would wait
        self.assertTrue(self.snapshot(NODES[0], "-a"))
        for node, (wanted, kept), old_sizes in zip(NODES, before, few):
            self.assertComesBack(wanted, node)
            self.assertTrue(wait_for(lambda: not messages(node) - kept), f"left in the pool: {messages(node) - kept}")
            for kind, old, new in zip(("descriptors", "threads", "timers", "megabytes"), old_sizes, sizes(node)):
                self.assertLess(new, old + 5, kind)

    def assertComesBack(self, wanted, node):
        wait_for(lambda: state(node) == wanted, 8)
        for kind, found in state(node).items():
            self.assertEqual(wanted[kind], found, kind)

    def snapshot(self, node, *nodes):
        """Whether it has come from every node that it is of."""
        answer = ask(node, " ".join(("log", *nodes, "-c full -z /ram/snapshot.zip")), seconds=200)
        self.assertTrue(os.path.exists(f"{node}/ram/snapshot.zip"), answer)
        os.remove(f"{node}/ram/snapshot.zip")
        return all(f"Successfully collected node {id}" in answer for id in (IDS if nodes else IDS[NODES.index(node):][:1]))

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

    def restart(self, number, how):
        """Ends a node's daemon and starts it anew, while the other node is busy."""
        node, others = NODES[number - 1], [NODES[2 - number]]
        left = on(node, "life", "4", IDS[0], "stay", preexec_fn=lambda: os.setpgid(0, daemon(number)))
        left.stdout.readline()
        witness, over = Witness(others[0], IDS[2 - number]), threading.Event()
        runners = self.start_living(2, others, over.is_set)
        end_daemon(number, how)
        start_daemon(number)
        left.communicate(timeout=5 * PATIENCE)  # it ends with its daemon, or at the latest when the new one starts
        self.assertEqual(["0", "8"], on(node, "tags", "set", "new", "8", "get", "new").communicate()[0].split())
        over.set()
        for runner in runners:
            runner.join()
        self.assertEqual(([], []), (self.wrong, witness.end()))

    def test_3_daemons_that_end(self):
        for node in NODES:  # the daemon takes the test service's addresses back from the last application
            self.assertTrue(wait_for(lambda: {"0x04B8", "0x0632"} <= set(state(node)["addresses"]), 8))
        before = [state(node) for node in NODES]
        self.killed, self.wrong = 0, []
        for number, how in ((2, signal.SIGKILL), (1, signal.SIGTERM), (1, signal.SIGKILL)) * max(1, KILLS // 100):
            self.restart(number, how)
        for node, wanted in zip(NODES, before):
            self.assertComesBack(wanted, node)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=100k", "full", f"{NODES[1]}/rpram"], check=True)
        self.restart(2, signal.SIGTERM)
        self.assertIn("PublicSetU32: name = 'new'", text(f"{NODES[1]}/../syslog"), "without room for logs")


run(nodes=2, apart=True)
