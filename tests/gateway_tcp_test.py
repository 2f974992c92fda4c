"""The IP gateway over TCP, against plain sockets."""
import collections, fcntl, os, socket, struct, termios, time

from support.gateway_tcp import *
from support.node import run, wait_for


class Server(Case):
    def test_messages_are_cut_from_the_stream_of_the_one_allowed_peer(self):
        peer, id = self.server_route()
        third = self.good(b"third" * 20)
        peer.sendall(self.good(b"first") + self.good(b"") + third[:13])
        self.assertArrives(b"first")
        self.assertArrives(b"")
        self.assertEqual(b"", read(self.connected(), 1))
        peer.sendall(third[13:])
        self.assertArrives(b"third" * 20)
        self.assertCarries(peer)
        peer.close()
        self.assertEqual((id, CLOSED), self.node.link_event())

    def test_a_peer_is_allowed_only_at_the_socket_of_its_route(self):
        self.server_route()
        peer = self.plain()
        self.node.add(Route((HOST, 4012), peer.getsockname(), 0x1302FFFF, TCP))
        peer.connect(OWN)
        self.assertEqual(b"", read(peer, 1))

    def test_first_connected_from_any_port(self):
        id = self.node.add(Route(OWN, (HOST, 1), FAR, TCP, tail=tcp_tail(FIRST_CONNECTED, ip_only=1)))
        self.node.supervise(id)
        self.assertEqual(b"", read(self.connected("127.0.0.2"), 1))
        peer = self.connected()
        self.assertEqual(b"", read(self.connected(), 1))
        self.assertEqual({(id, UP), (id, REJECTED)}, {self.node.link_event(), self.node.link_event()})
        for end, status in [(socket.socket.close, CLOSED), (reset, LOST)] * 10:
            self.assertCarries(peer)
            successor = self.plain()
            end(peer)
            successor.connect(OWN)
            self.assertEqual([(id, status), (id, UP)], [self.node.link_event(), self.node.link_event()])
            peer = successor

    def test_further_connections_from_any_port_carry_nothing_while_the_first_one_answers(self):
        id = self.node.add(Route(OWN, (HOST, 1), FAR, TCP, tail=tcp_tail(ip_only=1)))
        self.node.supervise(id)
        first, brief, further = [(self.connected(), self.node.link_event())[0] for _ in range(3)]
        all = self.node.holdings()["sockets"]
        has = lambda count: wait_for(lambda: self.node.holdings()["sockets"] == count)
        brief.close()
        self.assertTrue(has(all - 1))
        self.assertCarries(first)
        vanish(first), vanish(further)  # as if their host was restarted
        last = self.connected()
        # There was no other event before, so the route was never reported as down.
        self.assertEqual((id, UP), self.node.link_event())
        self.assertTrue(has(all - 2))
        self.assertCarries(last)
        last.close()
        self.assertEqual((id, CLOSED), self.node.link_event())

    def test_a_host_whose_connections_a_firewall_forgot_is_reached_within_seconds(self):
        self.node.add(Route(OWN, (HOST, 1), FAR, TCP, tail=tcp_tail(ip_only=1)))
        before = self.node.holdings()["sockets"]
        for plain in [self.connected() for _ in range(10)]:
            drop_input(plain)
        last = self.connected()
        self.assertTrue(wait_for(lambda: self.node.holdings()["sockets"] == before + 1, 20))  # together, not in turn
        self.assertCarries(last)

    def test_messages_that_a_lost_peer_never_got_leave_drop_records(self):
        fence, _ = self.server_route(0x1302FFFF)
        peer, id = self.server_route()
        self.node.send(FAR_USER, 0x2013)
        self.assertEqual(16, len(read(peer, 16)))
        count, size = 300, 1016
        self.node.burst(FAR_USER, 0x2014, count, size - 16)
        self.assertCarries(fence, 0x13020700)
        received = struct.unpack("i", fcntl.ioctl(peer, termios.FIONREAD, bytes(4)))[0] // size
        reset(peer)
        self.assertEqual((id, LOST), self.node.link_event())
        dropped = collections.Counter(drop.id for drop in self.node.drops())
        self.assertGreaterEqual(dropped[0x2014], count - received)
        self.assertEqual(0, dropped[0x2013])
        self.node.send(FAR_USER, 0x2015)  # no peer is connected now
        self.assertDropped(0x2015, OUTDATED)

    def test_only_the_last_route_of_a_peer_takes_its_connection(self):
        peer, id = self.server_route()
        other, _ = self.server_route(0x1303FFFF)
        twin = self.node.add(Route(OWN, peer.getsockname(), 0x1302FFFF, TCP))
        self.node.remove(id)
        self.assertCarries(peer, 0x13020700)
        self.node.remove(twin)
        self.assertEqual(b"", read(peer, 1))
        self.assertCarries(other, 0x13030700)

    def test_each_route_of_a_socket_has_its_own_length_field(self):
        cases = [((0, 1, 0), b"\x03ab", b"\x00"), ((2, 2, 1), b"xx\x20\x00" + bytes(28), b"xx\x03\x00"),
                 ((1, 4, 0), b"x\0\0\x01\x02" + bytes(253), b"x\0\x02\0\x01"),
                 ((0, 4, 1), b"\x05\0\0\0z", struct.pack("<I", 65485).ljust(65485, b"z")),
                 ((200_000, 2, 0), b"", bytes(131072))]
        for sic, (field, good, bad) in enumerate(cases, 0x13030701):
            with self.subTest(field):
                peer, id = self.server_route(sic, retain=0, local_sic=self.node.address, message_id=0x2222,
                                             tail=tcp_tail(SERVER, *field))
                self.node.send(sic, 0x2003, b"")
                self.node.send(sic, 0x2003, b"bare")
                self.assertEqual(b"bare", read(peer, 4))
                peer.sendall(good * 2 + bad)
                for _ in range(2 if good else 0):
                    self.assertEqual((0x2222, 0, sic, good), self.node.receive())
                self.assertEqual((id, LOST), self.node.link_event())
        self.assertDropped(0x2003, TOO_LONG)
        self.assertDropped(0x2222, TOO_LONG)

    def test_a_default_route_takes_bulk_data_of_any_peer(self):
        node, data = self.node, os.urandom(500_000)
        for tail in (tcp_tail(3), tcp_tail(length=3), tcp_tail(format=2), tcp_tail(ip_only=2)):
            self.assertEqual(8, node.add_default(OWN, 0x2005, TCP, tail))
        self.assertEqual(0, node.add_default(OWN, 0x2005, TCP, tcp_tail(position=TRANSPARENT, length=3)))
        self.assertEqual(0, node.supervise_default(OWN, 77))
        peer = self.connected()
        self.assertEqual((77, UP), node.link_event(DEFAULT_STATUS_IND))
        peer.sendall(data)
        arrived = b""
        while len(arrived) < len(data):
            payload = node.receive(0x2005).payload
            self.assertEqual(HOST.encode().ljust(48, b"\0") + struct.pack(">II", peer.getsockname()[1], 1), payload[:56])
            arrived += payload[56:]
        self.assertTrue(data == arrived)

        self.assertEqual(0, node.add_default(OWN, 0x2006, TCP, tcp_tail(position=0, length=1)))
        self.connected().sendall(b"\x02a\x03bc")
        self.assertEqual([b"\x02a", b"\x03bc"], [node.receive(0x2006).payload[56:] for _ in range(2)])
        peer.close()
        self.assertEqual([(77, UP), (77, CLOSED)], [node.link_event(DEFAULT_STATUS_IND) for _ in range(2)])

    def test_ipv6(self):
        self.node.tag("qox.service.aasyscom.gw.ipv6.enabled", 1)
        self.assertCarries(self.server_route(local=("::1", 4011))[0])

    def test_settings_that_a_socket_refuses(self):
        route = Route(OWN, (HOST, 1), FAR, TCP, tail=tcp_tail(keep_alive=(1, 1 << 20, 1)))
        status, id, _ = self.node.register(route)
        self.assertEqual((3, 1), (status, self.node.remove(id)))
        route.prefix = 16
        self.assertEqual((0, []), (self.node.call("lpm", route.request().hex()), self.node.routes()))
        self.tag("sndbufsize", 4096)
        self.assertEqual(5, self.node.register(route)[0])


class Client(Case):
    def server(self):
        server = self.plain()
        server.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)
        server.listen()
        return server

    def test_two_clients_of_any_port_have_their_own_connections(self):
        servers = self.server(), self.server()
        first, _ = self.client_route(servers[0]), self.client_route(servers[1], 0x1302FFFF)
        peers = [self.accept(server) for server in servers]
        self.assertCarries(peers[1], 0x13020700)
        self.assertCarries(peers[0])
        self.node.send(FAR_USER, 0x2003, b"last")
        self.assertEqual(1, self.node.remove(first))
        self.assertEqual(message(0x2003, FAR_USER, self.node.address, b"last"), read(peers[0], 100))
        self.assertCarries(peers[1], 0x13020700)

    def test_it_tries_until_the_server_is_there_and_drops_what_waited_too_long(self):
        server = self.plain()
        id = self.client_route(server)
        self.node.supervise(id)
        self.assertEqual((id, SETUP_FAILED), self.node.link_event())
        self.node.send(FAR_USER, 0x2010, b"old")
        self.assertDropped(0x2010, OUTDATED)
        server.listen()
        self.assertEqual(UP, self.next_change())
        self.assertCarries(self.accept(server))

    def test_an_attempt_without_an_answer_ends_after_seconds(self):
        server = self.plain()
        server.listen(0)
        self.plain().connect(server.getsockname())  # fills the queue: the kernel ignores further connections
        self.node.supervise(id := self.client_route(server))
        self.assertEqual((id, SETUP_FAILED), self.node.link_event(seconds=20 * PATIENCE))

    def test_it_waits_a_quarter_of_the_lifetime_between_attempts(self):
        self.tag("msg_lifetime", 2000, usual=500)
        server, began = self.plain(), time.monotonic()
        id = self.client_route(server)
        self.node.supervise(id)
        self.assertEqual([(id, SETUP_FAILED)] * 4, [self.node.link_event() for _ in range(4)])
        self.assertGreaterEqual(time.monotonic() - began, 3 * 0.5)

    def test_a_postponed_client_connects_with_its_first_message(self):
        self.tag("postpone_connection", 1)
        server = self.server()
        id = self.client_route(server)
        self.node.supervise(id)
        self.assertIsNone(self.node.receive(seconds=0.3))
        self.node.send(FAR_USER, 0x2003)
        self.assertEqual((id, UP), self.node.link_event())
        self.assertEqual(message(0x2003, FAR_USER, self.node.address), read(self.accept(server), 16))

    def test_nothing_of_an_old_stream_reaches_the_next(self):
        server = self.server()
        id = self.client_route(server)
        peer = self.accept(server)
        self.assertCarries(peer)
        self.node.supervise(id)
        for last_words, status in ((self.good(bytes(84))[:20], CLOSED), (message(1, 2, 3, length=5), LOST)):
            peer.sendall(last_words)
            if status == CLOSED:
                peer.close()
            self.assertEqual([status, UP], [self.next_change(), self.next_change()])
            peer = self.accept(server)
            self.assertEqual(self.node.routes()[0].local, peer.getpeername())
            self.assertCarries(peer)

        list(self.overfill(FAR_USER, 0x2011))
        self.assertDropped(0x2011, OUTDATED)
        reset(peer)
        self.assertEqual([LOST, UP], [self.next_change(), self.next_change()])
        peer = self.accept(server)
        self.node.send(FAR_USER, 0x2003)
        begun = message(0x2011, FAR_USER, int(self.node.caller.greeting), length=16 + 60_001)
        while (header := read(peer, 16)) == begun:
            self.assertEqual(bytes(60_001 - 4), read(peer, 60_001)[4:])
            self.node.send(FAR_USER, 0x2003)
        self.assertEqual(message(0x2003, FAR_USER, self.node.address), header)


run()
