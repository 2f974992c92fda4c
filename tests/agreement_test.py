"""Three nodes agree again after a storm: publications, R&D values and services change while links are cut or lose
messages without an error, and daemons are halted and killed.

    python3 tests/agreement_test.py build --storms 100 --seed 1     # one storm for each seed, three side by side
    python3 tests/agreement_test.py build --steps "publish 2 0, cut 1 2, publish 3 0, wait 5" --logs /var/tmp/storm

After a disagreement, the command prints the steps, what happened, and what each node holds. Any step can be left out.
"""
import argparse, collections, concurrent.futures, os, random, signal, subprocess, sys, threading, time, unittest

from support.config import CURRENT, EVERYWHERE, PERSISTENT, Process, key
from support.courier import Courier, dialogue, unpack
from support.ids import *
from support.node import PATIENCE, SEALED, daemon_of, log, run, text, wait_for
from support.shell import ask
from support.wire import Wire

NODES = 1, 2, 3  # the first is the master
NID = {node: 0x1001 + 16 * node for node in NODES}
KEPT, PER_PUBLISHER = range(0x7800, 0x7804), 0x7804
DOMAIN, OWN = 70, 0  # index 0: each node's own value; 1 to 3: the value that this node sets for all nodes
SERVICES = "one", "two"
GLOBAL, NOT_FOUND = 3, [3]
AGREE_WITHIN = 30 * PATIENCE


def plan(seed, seconds=12):
    """Returns the random steps of one storm."""
    chance, ends, now = random.Random(seed), [], 0
    steps = [("lose", *chance.sample(NODES, 2), chance.choice((1, 5)))]
    while now < seconds:
        for end in sorted(end for end in ends if end[0] <= now):
            ends.remove(end)
            steps.append(end[1])
        node, other = chance.sample(NODES, 2)
        what = chance.choices(("publish", "subscribe", "withdraw", "set", "own", "offer", "crash", "cut", "lose", "halt", "kill"),
                              (12, 3, 2, 4, 1, 4, 1, 3, 4, 2, 2))[0]
        if what in ("cut", "lose"):
            steps.append((what, node, other, 100)[:3 + (what == "lose")])
            ends.append((now + chance.choice((0.1, 1, 4, 8)), ("join", node, other)))
        elif what in ("halt", "kill"):
            steps.append((what, node))
            ends.append((now + chance.choice((0.5, 3, 7)), ("resume" if what == "halt" else "start", node)))
        else:
            steps.append((what, node, chance.randrange(5)))
        now += (pause := chance.choice((0.01, 0.02, 0.3, 1)))
        steps.append(("wait", pause))
    return steps


class Application(Process):
    """The application that sets R&D values and offers services. Several threads may use it."""

    def __init__(self, enter):
        self.lock = threading.Lock()
        super().__init__(enter)
        self("domain", DOMAIN, 4)

    def __call__(self, *words):
        """Returns None if the application has ended."""
        with self.lock:
            try:
                return super().__call__(*words)
            except (AssertionError, OSError, ValueError):
                return None

    def is_alive(self):
        return self.process.poll() is None

    def kill(self):
        self.process.kill()
        self.process.wait()  # not communicate(), because another thread may still be reading the output


class Subscriber(Courier):
    """Stores the texts that it receives."""

    def __init__(self, *enter):
        super().__init__(*enter)
        self.seen, self.last = set(), {}
        for id in (*KEPT, PER_PUBLISHER):
            self.subscribe(id, zone=15)

    def listen(self):
        while message := self.receive(seconds=0):
            text = message.payload.decode()
            self.seen.add(text)
            self.last[message.id if message.id != PER_PUBLISHER else (message.id, text[0])] = text
        return self


class Station:
    def __init__(self, number):
        self.number = number
        self.root = os.path.normpath(f"{os.environ['QOX_NODE']}/../node{number}")
        self.enter = [f"{self.root}/enter", "env", f"QOX_SYSCOM_NET={self.folder()}"]
        self.daemon = daemon_of(self.root)
        self.courier = self.late = self.application = None
        self.is_halted, self.wires = False, {}
        os.mkdir(self.folder())

    def folder(self, number=None):
        return f"/dev/shm/links{number or self.number}"

    def way(self, other):
        return f"{self.folder()}/{NID[other]:x}.fffe"

    def join(self, other, loss=0):
        """The first loss replaces the direct link by a wire."""
        direct = f"{self.folder(other)}/{NID[other]:x}.fffe"
        if loss and other not in self.wires:
            self.cut(other)
            self.wires[other] = Wire(f"{self.way(other)}.wire", direct)
        if other in self.wires:
            self.wires[other].set(loss=loss)
        if not os.path.lexists(self.way(other)):
            os.symlink(f"{self.way(other)}.wire" if other in self.wires else direct, self.way(other))

    def cut(self, other):
        if os.path.lexists(self.way(other)):
            os.remove(self.way(other))

    def halt(self, is_halted=True):
        if self.daemon:
            os.kill(self.daemon, signal.SIGSTOP if is_halted else signal.SIGCONT)
            self.is_halted = is_halted

    def kill(self):
        os.kill(self.daemon, signal.SIGKILL)
        assert wait_for(lambda: not os.path.exists(f"/proc/{self.daemon}"))
        for application in (self.courier, self.late, self.application):
            if application:
                application.process.kill()
                application.process.communicate()
        self.daemon = self.courier = self.late = self.application = None
        self.is_halted = False
        if self.is_ready():
            os.remove(f"{self.root}/ready")

    def start(self):
        daemon = subprocess.Popen([*self.enter, "qoxd", f"{self.root}/early.xml"], stdin=subprocess.DEVNULL,
                                  stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        threading.Thread(target=daemon.wait, daemon=True).start()
        self.daemon = daemon.pid

    def is_ready(self):
        return os.path.exists(f"{self.root}/ready")

    def kept(self):
        """Returns the texts that a new subscriber receives, and the list of nodes."""
        with Courier(*self.enter) as new:
            new.subscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, zone=15)
            for id in (*KEPT, PER_PUBLISHER):
                new.subscribe(id, zone=15)
            got = collections.defaultdict(list)
            while message := new.receive(seconds=0.3 * PATIENCE):
                got[message.id].append(message.payload)
        nodes = [sorted(unpack(each)[1:]) for each in got.pop(AASYSMB_GLOBAL_NODE_LIST_MSG, [])]
        return {id: sorted(each.decode() for each in texts) for id, texts in got.items()}, nodes

    def stored(self, index):
        """Returns the values that the node's file has for this index."""
        lines = text(f"{self.root}/rom/swconfig{'_local' if index == OWN else ''}.txt").splitlines()
        return [int(line.split("=")[1]) for line in lines if line.startswith(f"{key(DOMAIN, index):#x} =")]


class Storm:
    def __init__(self):
        os.environ["QOX_CE_PID"] = str(os.getpgrp())  # applications join this process group, because the daemons are replaced
        self.began, self.story, self.count = time.monotonic(), [], 0
        self.stations = {node: Station(node) for node in NODES}
        self.texts = {id: set() for id in KEPT}  # the possible texts: several if a publisher had not seen another node's text
        self.own_texts = {}  # the texts of PER_PUBLISHER, by node
        self.wanted, self.unsure = {}, set()  # R&D values by node and index
        self.owners = {}  # applications by service
        self.healed = None
        # One thread for each value and service, because a call can take seconds.
        self.threads = collections.defaultdict(lambda: concurrent.futures.ThreadPoolExecutor(1))
        for station in self.stations.values():  # the nodes start again with links that can be cut one by one
            station.kill()
        for station in self.stations.values():
            for other in set(NODES) - {station.number}:
                station.join(other)
            station.start()
        assert wait_for(lambda: all(station.is_ready() for station in self.stations.values()))
        self.welcome()

    def note(self, *what):
        self.story.append(f"{time.monotonic() - self.began:7.2f}  {' '.join(map(str, what))}")

    def welcome(self):
        """Starts the applications of nodes that are up. They publish their texts again."""
        for station in self.stations.values():
            if not station.is_ready() or station.is_halted:
                continue
            if not station.application:
                station.application = Application(station.enter)
            if station.courier:
                continue
            station.courier = Subscriber(*station.enter)
            self.note("node", station.number, "is up")
            for number, id in enumerate(KEPT):
                if any(text[0] == str(station.number) for text in self.texts[id]):
                    self.publish(station.number, number)
            if station.number in self.own_texts:
                self.publish(station.number, len(KEPT))
            if station.number == 1:
                for place in self.unsure:
                    self.change(*place)
                self.unsure = set()

    def is_over(self):
        return self.healed and time.monotonic() > self.healed + AGREE_WITHIN

    def publish(self, node, number):
        if not (station := self.stations[node]).courier:
            return
        self.count += 1
        text = f"{node}.{self.count}"
        seen = station.courier.listen().seen
        if number == len(KEPT):
            station.courier.publish(PER_PUBLISHER, text, mode=2, zone=15)
            self.own_texts[node] = text
        else:
            station.courier.publish(id := KEPT[number], text, mode=1, zone=15)
            self.texts[id] = {text} | {old for old in self.texts[id] if old[0] != str(node) and old not in seen}
        self.note(f"   {text} is published as {number}")

    def withdraw(self, node, number):
        """Withdraws a text if another node has seen it. Otherwise, the server may never have had the text."""
        if number == len(KEPT) or not (station := self.stations[node]).courier:
            return
        texts = self.texts[KEPT[number]]
        if len(texts) == 1 and (text := min(texts))[0] == str(node) and any(
                text in other.courier.listen().seen for other in self.stations.values() if other != station and other.courier):
            station.courier.order("unpublish", KEPT[number], 15)
            texts.clear()
            self.note(f"   {text} is withdrawn")

    def subscribe(self, node, _):
        """Starts another subscriber in place of the last one."""
        station = self.stations[node]
        if station.courier and not station.is_halted:
            if station.late:
                station.late.end()
            station.late = Subscriber(*station.enter)

    def change(self, node, index):
        """Sets an R&D value for all nodes, or with index OWN for this node alone."""
        self.count += 1
        self.wanted[node, index] = value = self.count

        def task():
            while self.wanted[node, index] == value and not self.is_over():
                application = self.stations[node].application
                result = application and application("change", NID[node] if index == OWN else EVERYWHERE,
                                                     CURRENT | PERSISTENT, DOMAIN, index, value)
                if result:
                    self.note(f"   value {index} = {value} from node {node}: {result}")
                if result == [0]:
                    return
                time.sleep(0.5)

        self.threads[node, index].submit(task)

    def set(self, node, _):
        self.change(node, node)

    def own(self, node, _):
        self.change(node, OWN)

    def offer(self, node, number):
        """Moves a service to that node."""
        service = SERVICES[number % len(SERVICES)]

        def task():
            owner = self.owners.get(service)
            while owner and owner.is_alive() and not self.is_over():
                result = owner("withdraw", service, 1, 1)
                self.note(f"   {service} is withdrawn from {owner.address:#x}: {result}")
                if result == [0]:
                    break
                time.sleep(0.5)
            self.owners[service] = None
            while (application := self.stations[node].application) and not self.is_over():
                self.owners[service] = application
                result = application("offer", service, 1, 1, GLOBAL, application.address)
                self.note(f"   {service} is offered by {application.address:#x}: {result}")
                if result == [0]:
                    break
                time.sleep(0.5)

        self.threads[service].submit(task)

    def crash(self, node, _):
        """Kills the application that has R&D values and services."""
        if (station := self.stations[node]).application:
            station.application.kill()
            station.application = None

    def cut(self, node, other):
        """Messages from the node to the other one get lost."""
        self.stations[node].cut(other)

    def lose(self, node, other, percent):
        """Messages from the node to the other one get lost without an error."""
        self.stations[node].join(other, percent)

    def join(self, node, other):
        self.stations[node].join(other)

    def halt(self, node):
        self.stations[node].halt()

    def resume(self, node):
        self.stations[node].halt(False)

    def kill(self, node):
        if not self.stations[node].daemon:
            return
        if node == 1:  # the master may lose values that are not yet stored on all nodes; they are set again
            self.unsure |= {place for place, value in self.wanted.items() if place[1] != OWN and any(
                station.stored(place[1]) != [value] for station in self.stations.values())}
        self.stations[node].kill()

    def start(self, node):
        if not self.stations[node].daemon:
            self.stations[node].start()

    def up(self, node):
        """Waits for the node's applications."""
        assert wait_for(lambda: self.welcome() or self.stations[node].courier)

    def wait(self, seconds):
        time.sleep(seconds)

    def go(self, steps):
        self.healed = None
        for what, *words in steps:
            if what != "wait":
                self.note(what, *words)
            getattr(self, what)(*words)
            self.welcome()
        self.note("the storm is over")
        for node in NODES:
            self.resume(node)
            self.start(node)
            for other in set(NODES) - {node}:
                self.join(node, other)
        self.healed = time.monotonic()
        assert wait_for(lambda: self.welcome() or all(station.application for station in self.stations.values()))

    def disagreements(self):
        found = []

        def check(node, what, holds, expected):
            if holds not in expected:
                found.append(f"node {node}: {what} is {holds}, not {' or '.join(map(str, expected))}")

        with concurrent.futures.ThreadPoolExecutor() as pool:
            views = dict(zip(NODES, pool.map(Station.kept, self.stations.values())))
        for node, (kept, nodes) in views.items():
            station = self.stations[node]
            subscribers = [each.listen().last for each in (station.courier, station.late) if each]
            check(node, "the list of nodes", nodes, [[list(NID.values())]])
            for id in KEPT:
                texts = kept.get(id, [])
                check(node, f"publication {id - KEPT[0]}", texts, [[text] for text in sorted(self.texts[id])] or [[]])
                check(node, f"publication {id - KEPT[0]}", texts, [views[1][0].get(id, [])])
                for last in subscribers if texts else ():
                    check(node, f"the last text that a subscriber got of {id - KEPT[0]}", last.get(id), texts[-1:])
            check(node, "the texts of PER_PUBLISHER", kept.get(PER_PUBLISHER, []), [sorted(self.own_texts.values())])
            for publisher, text in self.own_texts.items():
                for last in subscribers:
                    check(node, f"the last text that a subscriber got from {publisher}",
                          last.get((PER_PUBLISHER, str(publisher))), [text])
            for (setter, index), value in self.wanted.items():
                if index != OWN or setter == node:
                    check(node, f"value {index}", station.application("value", key(DOMAIN, index)), [[value]])
                    check(node, f"the file's value {index}", station.stored(index), [[value]])
            for service, owner in self.owners.items():
                check(node, f"service {service}", station.application("find", service, 1, 1, GLOBAL),
                      [[0, 1, owner.address] if owner and owner.is_alive() else NOT_FOUND])
        return found

    def end(self):
        """Waits until the nodes agree, and returns what they disagree on."""
        while (found := self.disagreements()) and not self.is_over():
            time.sleep(0.5)
        self.note(f"{len(found)} disagreements {time.monotonic() - self.healed:.1f} s later")
        return found


def read(steps):
    return [[word if word.isalpha() else float(word) if "." in word else int(word) for word in step.split()]
            for step in steps.split(",")]


FORMER_FAULTS = (
    "publish 2 0, wait 1, cut 2 3, kill 3, start 3, up 3",
    "publish 2 1, wait 1, halt 2, wait 0.1, kill 3, start 3, up 3, publish 3 1, wait 0.1, resume 2",
    "halt 1, wait 0.01, publish 2 1, wait 0.3, publish 3 1, wait 0.02, cut 3 1, wait 3, resume 1",
    "offer 3 0, wait 1, cut 1 2, cut 2 3, crash 3 0, wait 1, join 1 2, wait 6",
    "cut 1 2, wait 0.1, offer 1 0, wait 1, crash 1 0, offer 2 0, wait 1",
    "halt 1, wait 0.1, offer 1 0, offer 3 1, wait 0.3, offer 3 0, wait 0.3, halt 3, crash 3 0, wait 1, resume 1, wait 1, resume 3",
    "publish 2 0, wait 1, lose 2 3 100, subscribe 3 0, wait 1",
    "set 3 0, wait 1, cut 3 1, wait 0.1, crash 3 0, wait 2, join 3 1, wait 0.5, set 3 0, wait 1",
)


class Agreement(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.storm = Storm()

    def test_a_cut_link_does_not_lose_what_is_kept_for_one_subscriber(self):
        publisher, taker = (dialogue(self, Courier, *self.storm.stations[node].enter) for node in (2, 3))
        publisher.publish(0x7805, "prize", mode=3, zone=15)
        self.assertTrue(wait_for(lambda: "0x7805, mode=0x0003" in ask("mb -sl")))
        self.storm.cut(2, 3)
        self.addCleanup(self.storm.join, 2, 3)
        taker.subscribe(0x7805, zone=15)
        self.assertEqual(b"prize", taker.receive(seconds=20 * PATIENCE).payload)

    def test_nodes_agree_after_a_storm(self):
        storm = self.storm
        for steps in *map(read, FORMER_FAULTS), plan(11):
            storm.go(steps)
            found = storm.end()
            if found:
                print(*storm.story, *found, sep="\n", flush=True)
            self.assertEqual([], found)


def one_storm(steps, logs):
    storm = Storm()
    storm.go(read(steps))
    found = storm.end()
    print(*storm.story, *found, sep="\n", flush=True)
    for station in storm.stations.values() if found and logs else ():
        with open(f"{logs}.node{station.number}", "w") as file:
            file.write(log(station.root))
    os._exit(bool(found))  # some threads may still wait


def storms(options):
    def run(seed):
        steps = options.steps or ", ".join(" ".join(map(str, step)) for step in plan(seed))
        words = [sys.executable, SEALED, options.build, "-n", "3", sys.executable, *sys.argv[:2], "--inside",
                 "--steps", steps]
        if options.logs:
            words += ["--logs", f"{options.logs}.{seed}"]
        return seed, steps, subprocess.run(words, text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)

    failed = []
    with concurrent.futures.ThreadPoolExecutor(3) as pool:
        for seed, steps, result in pool.map(run, range(options.seed, options.seed + options.storms)):
            print(f"seed {seed}:", *[line[9:] for line in result.stdout.splitlines() if " disagreements " in line],
                  flush=True)
            if result.returncode:
                failed.append(seed)
                print(f'--steps "{steps}"', result.stdout, sep="\n", flush=True)
    print(f"{len(failed)} of {options.storms} storms ended in disagreement:", *failed)
    sys.exit(bool(failed))


if any(word.startswith("--s") for word in sys.argv):
    parser = argparse.ArgumentParser()
    parser.add_argument("build")
    parser.add_argument("--storms", type=int, default=1)
    parser.add_argument("--seed", type=int, default=1)
    parser.add_argument("--steps")
    parser.add_argument("--logs", help="the beginning of the names of files for the logs of nodes that disagree")
    parser.add_argument("--inside", action="store_true", help=argparse.SUPPRESS)
    options = parser.parse_args()
    one_storm(options.steps, options.logs) if options.inside else storms(options)
run(nodes=3)
