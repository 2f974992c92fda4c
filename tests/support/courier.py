"""Applications that run a test's orders, one a line, and one of them that exchanges messages for a test."""
import collections, os, struct, subprocess

from support.ids import *
from support.node import PATIENCE

LOCAL = AASYSCOM_NODE_LOCAL << 16  # plus a CPID: an address on the own node
Message = collections.namedtuple("Message", "id apf sender payload")


def words(*values):
    return struct.pack(f"={len(values)}I", *values)


def unpack(payload):
    return struct.unpack(f"={len(payload) // 4}I", payload)


class Dialogue:
    """A program of build/apps that writes one line when it is up, answers each line with one line, and stops at the
    end of its input."""

    def __init__(self, *command):
        group = int(os.environ["QOX_CE_PID"])
        self.process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True, bufsize=1,
                                        preexec_fn=lambda: os.setpgid(0, group))
        self.greeting = self.process.stdout.readline().strip()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.end()

    def order(self, *line):
        print(*line, file=self.process.stdin)
        return self.process.stdout.readline().rstrip("\n")

    def number(self, *line):
        return int(self.order(*line))

    def kill(self):
        self.process.kill()
        self.end()

    def end(self):
        """Ends the application, and returns its exit code."""
        if not self.process.stdout.closed:
            self.process.communicate(timeout=60 * PATIENCE)
        return self.process.returncode


def dialogue(test, kind=Dialogue, *command):
    """Starts an application that ends with the test."""
    partner = kind(*command)
    test.addCleanup(partner.end)
    return partner


class Courier(Dialogue):
    def __init__(self, *before):
        """before: the words that start a command in another node."""
        super().__init__(*before, "courier")
        self.address = int(self.greeting)

    def send(self, receiver, id, payload=b"", apf=0):
        self.order("send", id, apf, receiver, payload.hex())

    def receive(self, id=0, seconds=60 * PATIENCE):
        """Returns the next message, or the next one with this id, or None if none arrives."""
        fields = self.order("receive", int(seconds * 1e6), id).split(" ")
        return Message(*map(int, fields[:3]), bytes.fromhex(fields[3])) if fields[0] else None

    def ask(self, receiver, id, payload=b"", answer=None, apf=0):
        """Sends a request and returns the payload of the answer. By default, the answer's id is the request's plus one."""
        self.send(receiver, id, payload, apf)
        message = self.receive(answer or id + 1)
        assert message, f"no answer to {id:#x} from {receiver:#x}"
        return message.payload

    def subscribe(self, id, mode=0, zone=1):
        self.order("subscribe", id, mode, zone)

    def publish(self, id, text, mode=0, zone=1):
        self.order("publish", id, mode, zone, text)

    def path(self, volume_path):
        return self.order("path", volume_path)
