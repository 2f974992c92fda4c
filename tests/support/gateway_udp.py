"""For the tests of the gateway's core and UDP transport: routes with plain sockets as their peers."""
from support.gateway import *
from support.node import wait_for

NO_ROUTE, NOT_SENT, TOO_LONG, MALFORMED, LOOPING = (1, 15, 2), (1, 15, 3), (1, 15, 13), (0, 7, 0xFFFF), (0, 2, 0xFFFF)


class Case(GatewayCase):
    def route(self, remote_sic=FAR, local=OWN, **more):
        """Adds a route to a new plain socket."""
        peer = self.peer(local[0])
        return peer, self.node.add(Route(local, peer.getsockname()[:2], remote_sic, **more))

    def assertDrops(self, reason, cause):
        count = lambda: sum(drop[3:] == reason for drop in self.node.drops())
        before = count()
        cause()
        self.assertTrue(wait_for(lambda: count() > before), self.node.drops()[-3:])

    def assertNothingCameBefore(self, peer, local=OWN):
        peer.sendto(self.good(), local)
        self.assertEqual((0x2004, 0, FAR_USER, b"good"), self.node.receive())
