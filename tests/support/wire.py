"""Links between nodes with a delay, silent losses and cuts, as on a station's network. A test of two nodes connects

    wire = NetworkWire(2)   # all that is sent by IP to and from node 2
    wire = BoardWire(nid)   # all that the nodes' ordinary links send to this node
    wire.set(delay_ms=0.15, loss=3)
"""
import os, socket, subprocess, unittest

from support.courier import Dialogue
from support.node import wait_for


class Wire(Dialogue):
    """Passes datagrams from a new socket file to another one, or frames between two new network interfaces."""

    def __init__(self, *ends):
        super().__init__("wire", *ends)
        assert self.greeting == "up", ends

    def set(self, delay_ms=0, loss=0):
        """Sets the one-way delay, and how many percent get lost without an error: 100 for a cut."""
        self.number(int(delay_ms * 1000), int(loss * 1000))


class BoardWire(Wire):
    def __init__(self, nid):
        self.file = f"{os.environ['QOX_SYSCOM_NET']}/{nid:x}.fffe"
        os.rename(self.file, f"{self.file}.far")
        super().__init__(self.file, f"{self.file}.far")

    def end(self):
        """Connects the node directly again."""
        if os.path.exists(f"{self.file}.far"):
            os.rename(f"{self.file}.far", self.file)
        return super().end()


class NetworkWire(Wire):
    """Not for node 1."""

    def __init__(self, number):
        if not os.access("/dev/net/tun", os.R_OK | os.W_OK):  # open to all users on most machines
            raise unittest.SkipTest("only root may use /dev/net/tun here")
        near, far, self.port, self.bridge = (f"{name}{number}" for name in ("near", "far", "port", "wire"))
        super().__init__("tap", near, far)
        self.address = f"10.0.0.{number}"
        self.ip("add", self.bridge, "type", "bridge")
        for name, bridge in ((self.bridge, None), (near, self.bridge), (far, "lan"), (self.port, self.bridge)):
            self.ip("set", name, "up", *["master", bridge] * bool(bridge))
        self.await_node()

    @staticmethod
    def ip(*words):
        subprocess.run(["ip", "link", *words], check=True)

    def end(self):
        """Connects the node directly again."""
        if not self.process.stdout.closed:
            self.ip("set", self.port, "master", "lan")
            self.ip("del", self.bridge)
            super().end()
            self.await_node()
        return super().end()

    def await_node(self):
        """Waits until the node refuses a datagram to a port that it does not use. After a change of its network, it may be
        out of reach for seconds."""
        def answers():
            try:
                probe.send(b"")
                return probe.recv(1)
            except OSError as error:
                return isinstance(error, ConnectionRefusedError)

        with socket.socket(type=socket.SOCK_DGRAM) as probe:
            probe.settimeout(0.02)
            probe.connect((self.address, 9))
            assert wait_for(answers), self.address
