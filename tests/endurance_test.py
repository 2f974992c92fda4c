"""Two nodes that are connected only by a gateway. Many applications start and end, snapshots are taken, volumes fill up
and daemons end. Afterwards, all resources are free again, and running applications have lost no message.
Useful as a long run: ENDURANCE_KILLS=1000 python3 tests/endurance_test.py BUILD"""
import collections, os, random, re, signal, subprocess, threading, time, unittest

from support.bulk import daemon, end_daemon
from support.courier import Dialogue
from support.ids import *
from support.node import PATIENCE, run, text, wait_for

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]
IDS = ["0x1011", "0x1021"]
KILLS = int(os.environ.get("ENDURANCE_KILLS", 20))
PROTOCOL = int(os.environ.get("ENDURANCE_PROTOCOL", 3))  # 1 is UDP, 3 TCP
# Switches on the recorder and the memory adapter, and starts the CPU monitor at once.
os.environ["QOX_SETTINGS"] = ("qox.service.aatrace.maxfilesize=1 qox.service.aasysinfo.cpu.startup.time=1 "
                              "qox.service.aafile.sicftp.server.timeout=1 0x10058=1 0x10059=1 "
                              # the monitor may get the address of an ended application; late answers to it wait until
                              # the next sample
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
    """Returns the resources that must be the same again after applications have ended."""
    return {
        "threads": sorted(re.findall(r"^\d{4} +\w+ +(\S+)", ask(node, "rtoseu -c"), re.M)),
        # Addresses from 0x1700 to 0x1BFF are counted only, because they are assigned in any order.
        "addresses": re.findall(r"^0x(?:1(?=[7-9AB])|\w+)", ask(node, "cpid -c"), re.M),
        "processes": ask(node, "proc").split(),
        "shared memory": sorted(re.sub(r"-\d+-", "-", name) for name in os.listdir("/dev/shm")
                                if os.path.basename(node) in name),
        # Without the applications' own files, because a killed application cannot remove its file.
        "volumes": [sorted({re.sub(r"(_\d+)?\.(zip|log(\.xz)?)$", "", name) for name in os.listdir(f"{node}/{volume}")
                            if not re.match("(life|far)[0-3]", name)}) for volume in ("ram", "rpram", "rpram/aasyslog")],
    }


def messages(node):
    """Counts the pool's messages by id, without the buffers that threads keep for their next message."""
    found = re.findall(r"^\d+ +(0x\w+) +(\d+) +\d+ +\d+ +\d+ +\d+", ask(node, "msgpool -C"), re.M)
    return collections.Counter({id: int(count) for id, count in found if id != "0x1569"})


def sizes(node):
    """Returns the daemon's descriptors, threads, timers and megabytes, which may grow a little."""
    process = f"/proc/{daemon(NODES.index(node) + 1)}"
    return [*(len(os.listdir(f"{process}/{kind}")) for kind in ("fd", "task")), text(f"{process}/timers").count("ID:"),
            int(re.search(r"RssAnon:\s+(\d+)", text(f"{process}/status"))[1]) // 1000]


def udp_drops():
    """Returns how many UDP datagrams each node's kernel has dropped for lack of room."""
    return [re.findall(r"^Udp: (\d.*)", on(node, "cat", "/proc/net/snmp").communicate()[0], re.M)[0].split()[4]
            for node in NODES]


class Witness(threading.Thread):
    """Exchanges messages with the echo services of these nodes, and counts those that get lost."""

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
    """Starts the daemon in this session, so that applications can join its process group."""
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
        """Runs one application after the other. Each ends in a random way at a random moment."""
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
        for node in NODES:  # the first application creates objects that stay
            on(node, "life", "1", IDS[0], "stop").communicate()
            wait_for(lambda: "StatsE" not in ask(node, "rtoseu -c"), 20)  # this thread exists only during the start
            wait_for(lambda: "AaSysInfoCPUCe" in ask(node, "rtoseu -c"), 20)
        few = [sizes(node) for node in NODES]  # before the first snapshot, which needs more
        self.assertTrue(self.snapshot(NODES[0], "-a"))
        before = [(state(node), messages(node)) for node in NODES]
        self.killed, self.wrong = 0, []
        witnesses = [Witness(node, *IDS) for node in NODES]
        runners = self.start_living(4, NODES, lambda: self.killed >= KILLS)
        while any(runner.is_alive() for runner in runners):
            self.assertTrue(self.snapshot(random.choice(NODES)))
        self.assertEqual(([], [[], []]), (self.wrong, [witness.end() for witness in witnesses]))
        # This snapshot makes the node forget its ended processes. Otherwise, the next snapshot would wait for them.
        self.assertTrue(self.snapshot(NODES[1]))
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
        """Takes a snapshot, and returns whether it contains the files of all its nodes."""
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
        """Ends a node's daemon and starts it again while the other node is busy."""
        node, others = NODES[number - 1], [NODES[2 - number]]
        left = on(node, "life", "4", IDS[0], "stay", preexec_fn=lambda: os.setpgid(0, daemon(number)))
        left.stdout.readline()
        witness, over = Witness(others[0], IDS[2 - number]), threading.Event()
        runners = self.start_living(2, others, over.is_set)
        end_daemon(number, how)
        start_daemon(number)
        left.communicate(timeout=5 * PATIENCE)  # it ends with its daemon, or when the new daemon starts
        self.assertEqual(["0", "8"], on(node, "tags", "set", "new", "8", "get", "new").communicate()[0].split())
        over.set()
        for runner in runners:
            runner.join()
        self.assertEqual(([], []), (self.wrong, witness.end()))

    def test_3_daemons_that_end(self):
        for node in NODES:  # the daemon gets the test service's addresses back when the last application has ended
            self.assertTrue(wait_for(lambda: {"0x04B8", "0x0632"} <= set(state(node)["addresses"]), 8))
        before = [state(node) for node in NODES]
        self.killed, self.wrong = 0, []
        for number, how in ((2, signal.SIGKILL), (1, signal.SIGTERM), (1, signal.SIGKILL)) * max(1, KILLS // 100):
            self.restart(number, how)
        for node, wanted in zip(NODES, before):
            self.assertComesBack(wanted, node)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=100k", "full", f"{NODES[1]}/rpram"], check=True)
        self.restart(2, signal.SIGTERM)
        self.assertIn("PublicSetU32: name = 'new'", text(f"{NODES[1]}/../syslog"), "tags need no room for logs")


run(nodes=2, apart=True)
