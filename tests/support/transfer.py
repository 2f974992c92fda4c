"""For the tests of TFTP, SicFtp and FTP: the program apps/transfer, and files on the nodes' volumes."""
import os, pathlib, subprocess, unittest

from node import PATIENCE, wait_for

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]


def here(path):
    return pathlib.Path(NODES[0] + path)


def there(path):
    return pathlib.Path(NODES[1] + path)


def make(path, size):
    path.write_bytes(data := os.urandom(size))
    return data


def set_in_daemon(test, tag, value):
    """A public tag is in the first node's daemon once a program that starts later has got it from there."""
    test.call("tag", tag, value)
    test.assertTrue(wait_for(lambda: Caller(test)("readTag", tag) == value))


class Caller:
    """caller("get", 0x1021, "/ram/a", "/ram/b") gives the call's result, or a list when there is more."""

    def __init__(self, test, node=NODES[0]):
        self.process = subprocess.Popen([f"{node}/enter", "transfer"], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                        text=True)
        test.addCleanup(self.process.communicate, timeout=20 * PATIENCE)

    def begin(self, *words):
        print(*words, sep="\t", file=self.process.stdin, flush=True)

    def fields(self):
        return [word for word in self.process.stdout.readline().rstrip("\n").split("\t") if word]

    def result(self):
        values = [int(word) if word.lstrip("-").isdigit() else word for word in self.fields()]
        return values[0] if len(values) == 1 else values

    def __call__(self, *words):
        self.begin(*words)
        return self.result()

    def send(self, cpid, receiver, id, payload, format=0):
        self("send", cpid, receiver, id, format, payload.hex())

    def receive(self):
        """The id, sender and payload of the next message."""
        self.begin("receive")
        id, sender, *payload = self.fields()
        return int(id), int(sender), bytes.fromhex("".join(payload))


class TransferCase(unittest.TestCase):
    def setUp(self):
        self.call = Caller(self)

    def await_other_node(self):
        self.call("timeout", 200_000)
        self.assertTrue(wait_for(lambda: self.call("exists", 0x1021, "/ram") == [0, 2], 30))
        self.call("timeout", 60_000_000)

    def small_volume(self, path):
        """A folder with room for 32 KiB."""
        path.mkdir()
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=32k", "small", path], check=True)
        self.addCleanup(path.rmdir)
        self.addCleanup(subprocess.run, ["umount", "-l", path], check=True)
