"""The IP gateway over TCP: against plain sockets, and between two nodes that nothing else joins."""
import os, signal, socket, struct, subprocess, sys, threading, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from courier import words
from gateway import *
from node import PATIENCE, run, wait_for

HOST = "127.0.0.1"
OWN = (HOST, 4011)
FAR, SOMEBODY = 0x1301FFFF, 0x13010700
TRANSPARENT = 0xFFFFFFFF
OUTDATED, TOO_LONG = (1, 14, 0xFFFF), (1, 15, 13)
TAG = "qox.service.aasyscom.gw.tcp."


def read(plain, count):
    """Fewer only when the connection ends."""
    data = b""
    try:
        while len(data) < count and (more := plain.recv(count - len(data))):
            data += more
    except ConnectionResetError:
        pass
    return data


def reset(plain):
    plain.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    plain.close()


class Case(GatewayCase):
    def plain(self, address=HOST):
        return self.peer(address, kind=socket.SOCK_STREAM)

    def connected(self, address=HOST, to=OWN):
        plain = self.plain(address)
        plain.connect(to)
        return plain

    def server_route(self, remote_sic=FAR, local=OWN, **more):
        """For a new plain socket, which is connected; this application is subscribed."""
        peer = self.plain(local[0])
        id = self.node.add(Route(local, peer.getsockname()[:2], remote_sic, TCP, **more))
        self.node.supervise(id)
        peer.connect(local)
        self.assertEqual((id, UP), self.node.link_event())
        return peer, id

    def client_route(self, server, remote_sic=FAR):
        return self.node.add(Route((HOST, 0), server.getsockname(), remote_sic, TCP, tail=tcp_tail(CLIENT), prefix=16))

    def accept(self, server):
        plain = server.accept()[0]
        self.addCleanup(plain.close)
        plain.settimeout(20 * PATIENCE)
        return plain

    def good(self, payload=b"good"):
        return message(0x2004, self.node.address, SOMEBODY, payload)

    def assertArrives(self, payload):
        self.assertEqual((0x2004, 0, SOMEBODY, payload), self.node.receive(0x2004))

    def assertCarries(self, peer, receiver=SOMEBODY):
        peer.sendall(self.good())
        self.assertArrives(b"good")
        self.node.send(receiver, 0x2003, b"ABCD")
        self.assertEqual(message(0x2003, receiver, self.node.address, b"ABCD"), read(peer, 20))

    def assertDropped(self, id, reason):
        self.assertTrue(wait_for(lambda: any((drop.id, drop[3:]) == (id, reason) for drop in self.node.drops())))

    def overfill(self, receiver, id):
        """More than a socket and the pool of 4 MiB can hold, in bursts that the pool can."""
        for _ in range(30):
            self.node.burst(receiver, id, 8, 60_001)
            self.assertTrue(wait_for(lambda: self.node.call("pool") < 65))
            yield

    def next_change(self, node=None):
        """Attempts that fail are told too, as often as they are made."""
        while (status := (node or self.node).link_event()[1]) == SETUP_FAILED:
            pass
        return status

    def tag(self, name, value):
        self.node.tag(TAG + name, value)
        self.addCleanup(self.node.tag, TAG + name, 0)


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

    def test_a_default_route_takes_bulk_data_of_anybody(self):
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
        self.node.send(SOMEBODY, 0x2003, b"last")
        self.assertEqual(1, self.node.remove(first))
        self.assertEqual(message(0x2003, SOMEBODY, self.node.address, b"last"), read(peers[0], 100))
        self.assertCarries(peers[1], 0x13020700)

    def test_it_tries_until_the_server_is_there_and_drops_what_waited_too_long(self):
        server = self.plain()
        id = self.client_route(server)
        self.node.supervise(id)
        self.assertEqual((id, SETUP_FAILED), self.node.link_event())
        self.node.send(SOMEBODY, 0x2010, b"old")
        self.assertDropped(0x2010, OUTDATED)
        server.listen()
        self.assertEqual(UP, self.next_change())
        self.assertCarries(self.accept(server))

    def test_a_postponed_client_connects_with_its_first_message(self):
        self.tag("postpone_connection", 1)
        server = self.server()
        id = self.client_route(server)
        self.node.supervise(id)
        self.assertIsNone(self.node.receive(seconds=0.3))
        self.node.send(SOMEBODY, 0x2003)
        self.assertEqual((id, UP), self.node.link_event())
        self.assertEqual(message(0x2003, SOMEBODY, self.node.address), read(self.accept(server), 16))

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

        list(self.overfill(SOMEBODY, 0x2011))
        self.assertDropped(0x2011, OUTDATED)
        reset(peer)
        self.assertEqual([LOST, UP], [self.next_change(), self.next_change()])
        peer = self.accept(server)
        self.node.send(SOMEBODY, 0x2003)
        begun = message(0x2011, SOMEBODY, int(self.node.caller.greeting), length=16 + 60_001)
        while (header := read(peer, 16)) == begun:
            self.assertEqual(bytes(60_001 - 4), read(peer, 60_001)[4:])
            self.node.send(SOMEBODY, 0x2003)
        self.assertEqual(message(0x2003, SOMEBODY, self.node.address), header)


class Load(Case):
    def test_two_nodes(self):
        server, client = self.join(TCP, tails=(tcp_tail(SERVER), tcp_tail(CLIENT)))
        wait_for(lambda: self.node.echo(self.other.nid, seconds=0.2))
        before = self.node.holdings()
        self.assertEveryPayloadSizeReturns()
        self.node.burst(int(self.other.caller.greeting), 0x2003, 500, 1000)
        self.assertEqual(500, self.other.call("drain", 500, int(20e6 * PATIENCE)))
        self.assertHoldsNoMoreThan(before)

        self.other.supervise(client)
        self.node.remove(server)
        self.assertEqual(CLOSED, self.next_change(self.other))
        self.node.add(Route((self.node.ip, 4100), (self.other.ip, 4100), self.other.everybody, TCP))
        self.assertEqual(UP, self.next_change(self.other))
        self.assertEqual(1, self.other.echo(self.node.nid))

    def test_a_client_comes_back_after_the_other_node_was_killed(self):
        node, other = self.node, Node(3)
        serving = Route((other.ip, 4100), (node.ip, 4100), node.everybody, TCP, local_sic=other.everybody)
        other.add(serving)
        node.add(Route(serving.remote, serving.local, other.everybody, TCP, tail=tcp_tail(CLIENT)))
        self.assertTrue(wait_for(lambda: node.echo(other.nid, seconds=0.2)))
        other.end()

        # The runner does not start a daemon again: that is done here, in the old one's network and environment.
        settings = subprocess.check_output([*other.enter, "env", "-0"], text=True).split("\0")[:-1]
        killed = int(dict(setting.split("=", 1) for setting in settings)["QOX_CE_PID"])
        network, program = os.open(f"/proc/{killed}/ns/net", os.O_RDONLY), os.readlink(f"/proc/{killed}/exe")
        enter = ["nsenter", f"--net=/proc/{os.getpid()}/fd/{network}", "env", *settings]
        os.kill(killed, signal.SIGKILL)
        self.assertTrue(wait_for(lambda: not os.path.exists(f"/proc/{killed}")))
        os.unlink(f"{other.root}/ready")
        daemon = subprocess.Popen([*enter, program, "early.xml"], cwd=other.root, stdout=subprocess.DEVNULL,
                                  stderr=subprocess.STDOUT, start_new_session=True)
        self.assertTrue(wait_for(lambda: os.path.exists(f"{other.root}/ready"), 30))
        other = Node(3, [*enter, f"QOX_CE_PID={daemon.pid}"])
        other.add(serving)
        self.assertTrue(wait_for(lambda: node.echo(other.nid, seconds=0.2)))
        other.end()
        daemon.terminate()  # with its connection standing
        self.assertEqual(0, daemon.wait(20 * PATIENCE))

    def test_a_flood_waits_in_its_socket_while_the_pool_is_short(self):
        peer, _ = self.server_route()
        count, sent = 600, []  # several times the pool and the sockets

        def flood():
            for number in range(count):
                peer.sendall(message(0x2004, int(self.node.caller.greeting), SOMEBODY, words(number).ljust(64_000, b"\0")))
                sent.append(number)

        sender = threading.Thread(target=flood)
        sender.start()
        self.assertTrue(wait_for(lambda: self.node.call("pool") >= 70))
        sender.join(0.5)
        self.assertLess(len(sent), count)
        self.assertEqual(count, self.node.call("drain", count, int(20e6 * PATIENCE)))
        sender.join()

    def test_a_peer_that_does_not_read_costs_only_its_own_messages(self):
        self.server_route(0x1302FFFF)
        peer, _ = self.server_route()
        before = self.node.holdings()
        for _ in self.overfill(0x13020700, 0x2012):
            self.assertCarries(peer)
        self.assertHoldsNoMoreThan({**before, "pool": before["pool"] + 3})  # the message that is half sent

    def test_strangers_cannot_have_all_descriptors(self):
        pid = os.environ["QOX_CE_PID"]
        limit = subprocess.check_output(["prlimit", "-p", pid, "-n", "-o", "SOFT", "--noheadings"], text=True).strip()
        subprocess.check_call(["prlimit", "-p", pid, "--nofile=400:"])
        self.addCleanup(subprocess.check_call, ["prlimit", "-p", pid, f"--nofile={limit}:"])
        self.node.add_default(OWN, 0x2005, TCP)
        self.node.supervise_default(OWN, 1)
        for status in [UP] * 100 + [REJECTED]:
            self.connected()
            self.assertEqual((1, status), self.node.link_event(DEFAULT_STATUS_IND))
        self.server_route(0x13030701, retain=0, local_sic=self.node.address)

    def test_routes_come_and_go_under_traffic_and_leave_nothing(self):
        steady, _ = self.server_route()
        before = self.node.holdings()
        server = self.plain()
        server.listen()
        for _ in range(100):
            peer, served = self.server_route(0x1302FFFF, (HOST, 4012))
            client = self.client_route(server, 0x1303FFFF)
            with peer, self.accept(server):
                self.node.burst(0x13020700, 0x2003, 5, 3000)
                self.node.burst(0x13030700, 0x2003, 5, 3000)
                peer.sendall(self.good()[:15])
                self.assertEqual([1, 1], [self.node.remove(served), self.node.remove(client)])
            self.assertCarries(steady)
        self.assertHoldsNoMoreThan(before)


def setUpModule():
    """The first node spreads its connections over three executors; the others have the usual one."""
    node = Node(1)
    node.tag(TAG + "threads_amount", 3)
    node.end()


run(nodes=3, apart=True)
