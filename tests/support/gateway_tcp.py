"""What the tests of the gateway's TCP transport share: routes with plain sockets as their peers."""
import ctypes, socket, struct

from support.gateway import *
from support.node import wait_for

TRANSPARENT = 0xFFFFFFFF
OUTDATED, TOO_LONG = (1, 14, 0xFFFF), (1, 15, 13)
TAG = "qox.service.aasyscom.gw.tcp."


def vanish(plain):
    """Closes the socket without a notice to the other side, as after a power failure."""
    TCP_REPAIR = 19
    plain.setsockopt(socket.IPPROTO_TCP, TCP_REPAIR, 1)
    plain.close()


def drop_input(plain):
    """As a firewall would: the other side gets no answer of any kind."""
    SO_ATTACH_FILTER = 26
    refuse_all = ctypes.create_string_buffer(struct.pack("HBBI", 0x06, 0, 0, 0))
    plain.setsockopt(socket.SOL_SOCKET, SO_ATTACH_FILTER, struct.pack("@HP", 1, ctypes.addressof(refuse_all)))


class Case(GatewayCase):
    def plain(self, address=HOST):
        return self.peer(address, kind=socket.SOCK_STREAM)

    def connected(self, address=HOST, to=OWN):
        plain = self.plain(address)
        plain.connect(to)
        return plain

    def server_route(self, remote_sic=FAR, local=OWN, **more):
        """Adds a route for a new plain socket, connects the socket, and subscribes this application to the route's status."""
        peer = self.plain(local[0])
        id = self.node.add(Route(local, peer.getsockname()[:2], remote_sic, TCP, **more))
        self.node.supervise(id)
        peer.connect(local)
        self.assertEqual((id, UP), self.node.link_event())
        return peer, id

    def client_route(self, server, remote_sic=FAR):
        return self.node.add(Route((HOST, 0), server.getsockname(), remote_sic, TCP, tail=tcp_tail(CLIENT), prefix=16))

    def assertArrives(self, payload):
        self.assertEqual((0x2004, 0, FAR_USER, payload), self.node.receive(0x2004))

    def assertCarries(self, peer, receiver=FAR_USER):
        peer.sendall(self.good())
        self.assertArrives(b"good")
        self.node.send(receiver, 0x2003, b"ABCD")
        self.assertEqual(message(0x2003, receiver, self.node.address, b"ABCD"), read(peer, 20))

    def assertDropped(self, id, reason):
        self.assertTrue(wait_for(lambda: any((drop.id, drop[3:]) == (id, reason) for drop in self.node.drops())))

    def overfill(self, receiver, id):
        """Sends more than a socket and the pool of 4 MiB can hold, in bursts that fit into the pool."""
        for _ in range(30):
            self.node.burst(receiver, id, 8, 60_001)
            self.assertTrue(wait_for(lambda: self.node.call("pool") < 65))
            yield

    def next_change(self, node=None):
        """Returns the next status, without those of failed attempts."""
        while (status := (node or self.node).link_event()[1]) == SETUP_FAILED:
            pass
        return status

    def tag(self, name, value, usual=0):
        self.node.tag(TAG + name, value)
        self.addCleanup(self.node.tag, TAG + name, usual)


def setUpModule():
    """Gives the first node three threads for its connections; the other nodes have one."""
    node = Node(1)
    node.tag(TAG + "threads_amount", 3)
    node.end()
