"""For tests of large messages, the UNIX-socket link and route files."""
import contextlib, glob, os, signal, subprocess

from support.courier import Dialogue
from support.node import PATIENCE, daemon_of, text, wait_for


def root(number):
    return f"{os.path.dirname(os.environ['QOX_NODE'])}/node{number}"


def pattern(size):
    return (bytes(range(251)) * (size // 251 + 1))[:size]


def payload_objects(number):
    return glob.glob(f"/dev/shm/QOXMSG-node{number}-*")


def daemon(number):
    return daemon_of(root(number))


def end_daemon(number, how=signal.SIGKILL):
    pid = daemon(number)
    os.kill(pid, how)
    # Its sockets are open until no thread is left, and the first one is gone or a zombie.
    assert wait_for(lambda: text(f"/proc/{pid}/stat").rpartition(") ")[2][:1] in "ZX" and
                    not glob.glob(f"/proc/{pid}/task/*")[1:], 20)


def start_daemon(number):
    with contextlib.suppress(FileNotFoundError):
        os.unlink(f"{root(number)}/ready")
    subprocess.run(["setsid", "-f", f"{root(number)}/enter", "qoxd", f"{root(number)}/early.xml"], check=True,
                   stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    assert wait_for(lambda: os.path.exists(f"{root(number)}/ready"), 60)


class Bulk(Dialogue):
    def __init__(self, number=1):
        super().__init__(f"{root(number)}/enter", "bulk")
        self.address = int(self.greeting)

    def call(self, *order):
        return tuple(map(int, self.order(*order).split()))

    def send(self, receiver, size, id=0x2004):
        assert self.call("send", receiver, id, size) == (1,)

    def receive(self, seconds=20 * PATIENCE):
        """Returns id, sender and size of the next message, which must be large and complete, or None if none arrives."""
        fields = self.call("receive", int(seconds * 1e6))
        assert not fields or fields[3], f"damaged: {fields}"
        return fields[:3] or None
