"""The kernel gateway over SCTP, under a kernel that has it."""
import socket

from support.gateway import LOST, SCTP, UP, Route, message
from support.kernelgateway import KernelGatewayCase
from support.node import run

HERE, ID, FAR_USER = ("127.0.0.1", 4200), 0x2003, 0x13010700


class KernelSctp(KernelGatewayCase):
    def plain(self):
        return self.peer(kind=socket.SOCK_STREAM, protocol=socket.IPPROTO_SCTP)

    def test_two_nodes_lose_each_other_and_come_back(self):
        id, others = self.join(SCTP)
        self.assertEveryPayloadSizeReturns()
        for _ in range(3):
            self.assertEqual(1, self.other.remove(others))
            self.assertEqual((id, LOST), self.node.link_event())
            others = self.other.add(Route((self.other.ip, 4100), (self.node.ip, 4100), self.node.all_cpids, SCTP))
            self.assertEqual((id, UP), self.node.link_event())
            self.assertEqual(1, self.node.echo(self.other.nid))

    def test_only_the_routes_peer_is_accepted_and_an_endless_record_closes_its_connection(self):
        listener, stranger = self.plain(), self.plain()
        listener.listen()
        id = self.node.watch(self.node.add(Route(HERE, listener.getsockname(), FAR_USER | 0xFFFF, SCTP)))
        stranger.connect(HERE)
        self.assertEqual(b"", stranger.recv(1))
        for _ in range(2):
            with listener.accept()[0] as peer:
                peer.send(message(ID, self.node.address, FAR_USER, b"in"))
                self.assertEqual(b"in", self.node.receive(ID).payload)
                peer.send(bytes(70000))
                self.assertEqual([(id, LOST), (id, UP)], [self.node.link_event(), self.node.link_event()])


if __name__ == "__main__":
    run(nodes=2, apart=True, guest=True)
