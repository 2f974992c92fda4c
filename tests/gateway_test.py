"""The IP gateway over UDP: against plain sockets, and between two nodes without another connection."""
import struct, threading
from dataclasses import replace

from support.courier import unpack, words
from support.gateway_udp import *
from support.ids import *
from support.node import log, run, wait_for


class Traffic(Case):
    def test_bytes_both_ways_and_none_after_the_removal(self):
        node, peer = self.node, self.peer()
        request = Route(OWN, peer.getsockname(), FAR).request().hex()
        node.hop(FAR)
        self.assertEqual([1, 1], [node.call("ext", request), node.call("ext", request)])
        node.send(FAR_USER, 0x2003, b"ABCD")
        self.assertEqual((message(0x2003, FAR_USER, node.address, b"ABCD"), OWN), peer.recvfrom(100))
        self.assertNothingCameBefore(peer)
        self.assertEqual(3, node.supervise(1))

        self.assertEqual([1, 1], [node.remove(1), node.remove(1)])
        self.peer(*OWN)
        node.call("errors", node.address)
        self.addCleanup(node.call, "noerrors", node.address)
        self.assertDrops(NO_ROUTE, lambda: node.send(FAR_USER, 0x2003, b"ABCD"))
        self.assertEqual((NODE1_GATEWAY, 2, 0x2003, FAR_USER, node.address, 4), unpack(node.receive().payload))

    def test_two_nodes_that_only_the_gateway_joins(self):
        self.assertEqual(0, self.node.echo(0x1021, seconds=0.2))
        self.join(UDP)
        before = self.node.holdings()
        self.assertEveryPayloadSizeReturns()
        self.assertHoldsNoMoreThan(before)
        frame = self.node.ask(self.other.nid << 16 | AASYSCOM_GW_CPID, AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, words(7, 1))
        self.assertEqual([("10.0.0.1", 4100)], [entry.remote for entry in entries(frame, self.other.byte_order)])

    def test_a_route_without_header(self):
        node = self.node
        peer, _ = self.route(FAR_USER, retain=0, local_sic=node.address, message_id=0x2222)
        for payload in (b"hello", b"", bytes(range(256)) * 255 + bytes(112)):
            node.send(FAR_USER, 1, payload)
            self.assertEqual(payload, peer.recv(65536))
            peer.sendto(payload, OWN)
            self.assertEqual((0x2222, 0, FAR_USER, payload), node.receive())
        self.assertDrops(NO_ROUTE, lambda: node.burst(FAR_USER, 1, 1, 4))  # from another sender
        self.assertDrops(TOO_LONG, lambda: peer.sendto(bytes(LONGEST + 1), OWN))

    def test_the_longest_prefix_wins(self):
        node = self.node
        node.hop(0x1301FFFF), node.hop(0x1302FFFF), node.hop(0x1402FFFF)
        routes = []
        for sic, prefix, receiver in ((0x01010101, 0, 0x14020001), (0x13FFFFFF, None, 0x13020001), (FAR, None, 0x13010001),
                                      (0x13010701, 24, 0x130107FE), (FAR_USER, None, FAR_USER)):
            peer = self.peer()
            status, id, _ = node.register(Route(OWN, peer.getsockname(), sic, prefix=prefix))
            routes.append((peer, id, receiver))
        for peer, _, receiver in routes:
            node.send(receiver, 1)
            self.assertEqual(message(1, receiver, node.address), peer.recv(100))
        while routes:
            peer, id, _ = routes.pop()
            node.send(FAR_USER, 2)
            self.assertEqual(message(2, FAR_USER, node.address), peer.recv(100))
            node.remove(id)

    def test_what_neither_node_can_deliver_is_not_sent_back_and_forth(self):
        node, (peer, _), unknown = self.node, self.route(0xFFFFFFFF), 0x14020001
        node.hop(unknown)
        self.assertDrops(LOOPING, lambda: peer.sendto(message(1, unknown, FAR_USER), OWN))
        node.add(Route(OWN, peer.getsockname(), FAR))
        third, _ = self.route(0x1303FFFF)
        for sender, passing in ((peer, message(2, FAR_USER + 1, FAR_USER)), (third, message(3, unknown, 0x13030700))):
            sender.sendto(passing, OWN)
            self.assertEqual(passing, peer.recv(100))

    def test_a_route_to_an_own_endpoint_does_not_circle(self):
        node, there = self.node, (HOST, 4012)
        for local, remote in ((OWN, OWN), (("0.0.0.0", 4013), (HOST, 4013))):
            id = node.add(Route(local, remote, FAR))
            self.assertDrops(LOOPING, lambda: node.send(FAR_USER, 1))
            node.remove(id)
        node.add(Route(OWN, there, FAR)), node.add(Route(there, OWN, 0x1302FFFF))
        self.assertDrops(LOOPING, lambda: node.send(FAR_USER, 1))

    def test_a_peer_that_is_switched_off_costs_only_its_own_messages(self):
        node, other, (peer, _) = self.node, self.enter(2), self.route()
        self.silence(other)
        node.ip_command("neighbour", "flush", "to", other.ip)
        node.parameter(0x10089, 5000)  # a small send buffer: messages that wait for the peer's hardware address fill it
        self.addCleanup(node.parameter, 0x10089, 0)
        node.add(Route((node.ip, 4100), (other.ip, 4100), other.all_cpids))
        self.assertDrops(NOT_SENT, lambda: node.burst(other.nid << 16 | ECHO, 1, 300, 1000))
        node.send(FAR_USER, 2)
        self.assertEqual(message(2, FAR_USER, node.address), peer.recv(100))

    def test_neither_unknown_senders_nor_peers_fill_the_log(self):
        peer, _ = self.route(FAR)
        nobody, forged, echo, control = (self.node.all_cpids & (0xFFFF0000 | cpid) for cpid in (0x650, 0x700, ECHO, 0x613))
        for sender, datagram, line in ((self.peer(), b"x", "from unknown sender"),
                                       (peer, message(0x2004, nobody, forged), "recipient has not been registered"),
                                       (peer, message(0x2004, echo, forged), "in this node's name refused"),
                                       (peer, message(0x0AD6, control, FAR_USER), "Corrupt Echo route"),
                                       (peer, message(0x2004, NODE1_GATEWAY, FAR_USER), "Unknown message received")):
            with self.subTest(line):
                lines = lambda: log().count(line)
                before = lines()
                for _ in range(200):
                    sender.sendto(datagram, OWN)
                self.assertNothingCameBefore(peer)
                self.assertTrue(wait_for(lambda: lines() > before))
                self.assertLess(lines() - before, 20)

    def test_losses_whose_reports_are_not_read_do_not_fill_the_log(self):
        node, lines = self.node, lambda: log().count("leaves its messages unread")
        node.call("errors", node.address)
        self.addCleanup(node.call, "noerrors", node.address)
        node.hop(FAR_USER)
        node.burst(FAR_USER, 1, 1000, 4)
        self.assertTrue(wait_for(lines))
        node.routes()  # when the gateway answers, it has handled all messages
        self.assertLess(lines(), 20)

    def test_default_routes_take_messages_of_unknown_senders(self):
        node, stranger = self.node, self.peer()
        port = stranger.getsockname()[1]
        old = struct.pack("=16s4I", b"0.0.0.0", 4012 << 16, node.address, UDP, 0x3001)
        self.assertEqual(old + words(0, 4012 << 16), node.ask(GATEWAY, AASYSCOM_GW_REG_DEF_ROUTE_REQ_MSG, old))
        stranger.sendto(b"data", (HOST, 4012))
        self.assertEqual((0x3001, 2, NODE1_GATEWAY, struct.pack(">16sI", b"127.0.0.1", port << 16) + b"data"), node.receive())

        self.assertEqual(0, node.add_default(("0.0.0.0", 4012), 0x3002))
        self.assertEqual(12, node.add_default(("0.0.0.0", 4012), 0x3003, UDPCP))
        for size in (LONGEST - 55, 65480, 65484, 65507):
            self.assertDrops(TOO_LONG, lambda: stranger.sendto(bytes(size), (HOST, 4012)))
        stranger.sendto(bytes(LONGEST - 56), (HOST, 4012))
        self.assertEqual((0x3002, 2, NODE1_GATEWAY, struct.pack(">48sII", b"127.0.0.1", port, 1) + bytes(LONGEST - 56)),
                         node.receive())
        self.route()
        self.assertEqual(12, node.add_default(OWN, 0x3004))

    def test_ipv6_and_broadcasts_have_to_be_switched_on(self):
        node, peer = self.node, self.peer("::1")
        route = Route(("::1", 4011), peer.getsockname()[:2], FAR)
        self.assertEqual(17, node.register(route)[0])
        for tag in ("ipv6.enabled", "allow.udp.broadcast"):
            node.tag(f"qox.service.aasyscom.gw.{tag}", 1)
            self.addCleanup(node.tag, f"qox.service.aasyscom.gw.{tag}", 0)
        self.assertEqual(6, node.register(replace(route, local=("fd00::1", 4011)))[0])
        node.add(route)
        node.send(FAR_USER, 6)
        self.assertEqual(message(6, FAR_USER, node.address), peer.recv(100))
        self.assertNothingCameBefore(peer, route.local)

        listener = self.peer("0.0.0.0")
        node.add(Route(OWN, ("127.255.255.255", listener.getsockname()[1]), 0x1302FFFF))
        node.send(0x13020001, 7)
        self.assertEqual(message(7, 0x13020001, node.address), listener.recv(100))

    def test_with_rerouting_a_route_adds_its_hop(self):
        node, peer = self.node, self.peer()
        node.parameter(0x10057, 1)
        self.addCleanup(node.parameter, 0x10057, 0)
        status, id, _ = node.register(Route(OWN, peer.getsockname(), FAR))
        node.send(FAR_USER, 1)
        self.assertEqual(message(1, FAR_USER, node.address), peer.recv(100))
        node.remove(id)
        node.hop(FAR)  # fails if the hop still exists

        bare = [node.register(Route((HOST, port), peer.getsockname(), 0x13020700, retain=0, local_sic=sic))[1]
                for port, sic in ((4012, 0x10110700), (4013, node.address))]
        node.remove(bare[0])  # the other route still needs the hop
        node.send(0x13020700, 1, b"bare")
        self.assertEqual(b"bare", peer.recv(100))
        node.remove(bare[1])
        node.hop(0x13020700)

    def test_routes_come_and_go_under_traffic(self):
        self.join(UDP)
        before, stranger = self.node.holdings(), self.peer()
        echoes = []
        traffic = threading.Thread(target=lambda: echoes.append(self.other.echo(self.node.nid, 5000, 100)))
        traffic.start()
        for i in range(300):
            status, id, port = self.node.register(Route((HOST, 0), stranger.getsockname(), FAR))
            stranger.sendto(message(1, 0x1011 << 16 | AASYSCOM_CONTROL_DRAIN_CPID, FAR_USER), (HOST, port))
            self.assertEqual((0, words(id, 0)), (status, self.node.ask(GATEWAY, AASYSCOM_GW_DEREG_REQ_MSG, words(id))))
        traffic.join()
        self.assertEqual([5000], echoes)
        self.assertHoldsNoMoreThan(before)


run(nodes=2, apart=True)
