"""Takes troubleshooting snapshots of the node in which the test runs.

    files = snapshot("dumps.tar", "runtime_*.log")    # {logical name: bytes}
    files = snapshot()                                # all files that the processes offer
"""
import contextlib, fnmatch, glob, os, struct, time, unittest

from support.courier import Courier, Dialogue, dialogue, unpack, words
from support.ids import *
from support.node import PATIENCE, text

ANNOUNCE = AATRBL_CLIENT_REGISTER_REQ_MSG
STOP = AATRBL_TRANSF_STOP_NOTIF_MSG
STORED = AATRBL_FILE_STORE_RESP_MSG
STORE = AATRBL_FILE_STORE_REQ_MSG
PREPARE = AATRBL_FILE_PREPARE_REQ_MSG
PREPARED = AATRBL_FILE_PREPARE_RESP_MSG
RESTART = AATRBL_TEST_TECHLOGSRV_RESTART_REQ_MSG
LIST = AATRBL_SELECTIVE_SNAPSHOT_START_REQ_MSG
LISTED = AATRBL_SELECTIVE_SNAPSHOT_START_RESP_MSG
SELECT = AATRBL_SELECTIVE_FILE_PREP_REQ_MSG
FULL = 2
FROZEN, OFFERED, NO_FILES, ERROR = range(4)  # answers to PREPARE and STORE
THREAD = "AaTrblTechLogSr\n"


def name_at(payload, offset):
    return payload[offset:offset + 80].split(b"\0")[0].decode()


class Gone(Exception):
    """Raised if a process has ended instead of answering."""


class Collector(Courier):
    """Runs the steps of the snapshot protocol, each with the server of one process."""

    def __init__(self):
        super().__init__()
        self.subscribe(ANNOUNCE)
        self.announced = set()

    def servers(self):
        """Waits until every process that has a server has announced it."""
        deadline = time.monotonic() + 30 * PATIENCE
        while True:
            while message := self.receive(ANNOUNCE, 0.01):
                self.announced.add(*unpack(message.payload))
            alive = sorted(server for server in self.announced if self.is_server(server))
            if len(alive) >= self.server_threads() or time.monotonic() > deadline:
                return alive

    def server_threads(self):
        """Counts the server threads of this node. Other nodes have another network namespace."""
        count = 0
        for path in glob.glob("/proc/*/task/*/comm"):
            with contextlib.suppress(OSError):
                count += text(path) == THREAD and os.path.samefile(f"{path[:-4]}ns/net", "/proc/self/ns/net")
        return count

    def is_server(self, address):
        """Checks whether the address still belongs to a server: the broker keeps announcements of killed processes."""
        return text(f"/proc/{self.order('eu', address & 0xFFFF)}/comm") == THREAD

    def answer(self, server, id):
        for _ in range(60 * PATIENCE):
            if message := self.receive(id, 1):
                return message.payload
            if not self.is_server(server):
                raise Gone
        raise AssertionError(f"no {id:#x} from {server:#x}")

    def ask(self, server, id, payload=b"", answer=None):
        self.send(server, id, payload)
        return self.answer(server, answer or id + 1)

    def names(self, server):
        """Starts a transfer, and returns the names of the offered files."""
        self.send(server, LIST, words(FULL))
        names, last = [], False
        while not last:
            part = self.answer(server, LISTED)
            status, last, count = unpack(part[:12])
            assert status == 0, f"{server:#x} refuses to list its files: {status}"
            names += [name_at(part, 20 + 88 * i) for i in range(count)]
        return names

    def select(self, server, names, coverage=FULL):
        """Selects files, and returns the status and the number of frozen files."""
        fields = b"".join(struct.pack("80s", name.encode()) for name in names)
        return unpack(self.ask(server, SELECT, words(coverage, 0, len(names)) + fields, PREPARED))

    def fetch(self, server):
        """Returns the frozen files: {name: bytes}, or None for an offered file that does not exist."""
        files, last = {}, False
        while not last:
            offer = self.ask(server, STORE, words(not files), STORED)
            status, last = unpack(offer[:8])
            if status != 1:
                break
            try:
                with open(self.path(name_at(offer, 220)), "rb") as file:
                    files[name_at(offer, 140)] = file.read()
            except FileNotFoundError:
                files[name_at(offer, 140)] = None
        return files

    def stop(self, server):
        """Ends the transfer, and returns when the delete callbacks have run."""
        self.ask(server, RESTART)

    def leave(self, name):
        """Lets a server make a file, and ends this process before it fetches the file."""
        server = next(server for server in self.servers() if name in self.names(server))
        self.select(server, [name])
        self.ask(server, STORE, words(1), STORED)
        self.kill()

    def take(self, *patterns):
        files = {}
        for server in self.servers():
            with contextlib.suppress(Gone):
                names = [name for name in self.names(server)
                         if not patterns or any(fnmatch.fnmatchcase(name, pattern) for pattern in patterns)]
                if names and self.select(server, names[:100])[0] == 0:
                    files |= self.fetch(server)
                self.stop(server)
        return files


def snapshot(*patterns):
    with Collector() as collector:
        return collector.take(*patterns)


class SnapshotCase(unittest.TestCase):
    def setUp(self):
        self.application = dialogue(self, Dialogue, "troubled")
        self.do = self.application.number
        self.do("flush")

    def offer(self, *names, priority=0):
        for name in names:
            self.assertEqual(0, self.do("register", name, priority))

    def connect(self):
        self.collector = dialogue(self, Collector)
        threads = os.listdir(f"/proc/{self.application.greeting}/task")
        [self.server] = [server for server in self.collector.servers()
                         if self.collector.order("eu", server & 0xFFFF) in threads]

    def freeze(self, coverage):
        return unpack(self.collector.ask(self.server, PREPARE, words(coverage)))

    def store(self, first):
        offer = self.collector.ask(self.server, STORE, words(first), STORED)
        self.assertEqual(304, len(offer))
        return *unpack(offer[:8]), name_at(offer, 220), *unpack(offer[300:])

    def stop(self):
        self.collector.stop(self.server)

    def calls(self):
        return self.application.order("calls").split()
