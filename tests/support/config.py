"""For the tests of R&D parameters and the service registry on two nodes; the first is the master node."""
import os, subprocess, time, unittest

from support.bulk import end_daemon, start_daemon
from support.ids import *
from support.node import PATIENCE, text
from support.shell import ask

NODES = {nid: os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}")
         for number, nid in ((1, 0x1011), (2, 0x1021))}
FIRST, SECOND = NODES
EVERYWHERE, CURRENT, ONE_RESET, PERSISTENT = 0, 1, 2, 4
MASTER, SLAVE = FIRST << 16 | AACONFIG_RAD_MASTER_CPID, FIRST << 16 | AACONFIG_RAD_SLAVE_CPID


def shell(line, node=FIRST):
    return ask(line, () if node == FIRST else (f"{NODES[node]}/enter",))


def key(domain, index=1):
    return domain << 16 | index


def slaves_of(domain):
    listing = shell("rad -md").partition(f"  Domain {domain}\r\n")[2]
    return listing.split("  Domain")[0].count("    registered by RadSlave 0x")


def file(node, path):
    return text(f"{NODES[node]}/{path}")


class Process:
    """The application tests/apps/config.cpp. A call runs a command and returns the numbers of the answer."""

    def __init__(self, enter):
        """enter: the command that runs others in the node."""
        self.process = subprocess.Popen([*enter, "config"], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.address, = self.answer()

    def start(self, *words):
        print(*words, file=self.process.stdin, flush=True)

    def answer(self):
        line = self.process.stdout.readline()
        assert line, "the process has ended"
        return [int(word) for word in line.split()]

    def __call__(self, *words):
        self.start(*words)
        return self.answer()

    def receive(self):
        return self("receive", 10_000 * PATIENCE)

    def end(self):
        if self.process.returncode is None:
            self.process.communicate(timeout=20 * PATIENCE)

    def kill(self):
        self.process.kill()
        self.end()


class ConfigTest(unittest.TestCase):
    def becomes(self, expected, get, *words):
        """Repeats the question until its answer is the expected one. The pauses grow, because each question costs the
        processes time."""
        deadline, pause = time.monotonic() + 20 * PATIENCE, 0.005
        while (result := get(*words)) != expected and time.monotonic() < deadline:
            time.sleep(pause := min(2 * pause, 0.2))
        self.assertEqual(expected, result, words)

    def process(self, node=FIRST, domain=None, size=4):
        process = Process([f"{NODES[node]}/enter"])
        self.addCleanup(process.end)
        if domain:
            self.assertEqual([0], process("domain", domain, size))
        self.becomes([1], process, "synched", domain or 1)
        self.becomes([1], process, "registry")
        return process

    def restart(self, node, meanwhile=lambda: None):
        number = 1 + list(NODES).index(node)
        end_daemon(number)
        meanwhile()
        start_daemon(number)
