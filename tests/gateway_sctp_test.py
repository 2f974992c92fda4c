"""The IP gateway over SCTP, under a kernel that has it: against plain sockets, and between two nodes."""
import os, resource, signal, socket, struct, subprocess, threading, unittest

from support.courier import words
from support.gateway import *
from support.ids import *
from support.node import PATIENCE, run, text, wait_for

OUTDATED, BAD_SIZE = (1, 14, 0xFFFF), (1, 15, 13)
TAG = "qox.service.aasyscom.gw.sctp."
# The gateway uses two child threads, and reads long records in pieces.
SETTINGS = (f"{TAG}threads_amount=2 {TAG}msg_lifetime=6000 {TAG}hb_interval=4321 {TAG}association_max_retrans=17 "
            f"{TAG}sndbufsize=300000 {TAG}dscp=46 0x3F002D=20000 qox.service.aasyscom.gw.ipv6.enabled=1")


def record(plain):
    data, flags = b"", 0
    while not flags & socket.MSG_EOR:
        more, _, flags, _ = plain.recvmsg(100_000)
        assert more, "the association has ended"
        data += more
    return data


def associations():
    """Returns the kernel's list of the associations of the gateway's port."""
    return [fields for fields in map(str.split, text("/proc/net/sctp/assocs").splitlines()[1:]) if fields[11] == str(OWN[1])]


class Sctp(GatewayCase):
    """All tests share the same applications, because programs start slowly under this kernel."""

    @classmethod
    def setUpClass(cls):
        cls.node = Node(1)
        cls.addClassCleanup(cls.node.end)

    def setUp(self):
        self.addCleanup(self.forget)
        self.addCleanup(lambda: self.assertEqual(0, self.node.clear()))

    def forget(self):
        while self.node.receive(seconds=0.001):
            pass

    def plain(self, address=HOST, port=0):
        return self.peer(address, port, socket.SOCK_STREAM, socket.IPPROTO_SCTP)

    def route(self, peer, remote_sic=FAR, local=OWN, **more):
        """Adds a route to the peer, and subscribes this application to its status."""
        id = self.node.add(Route(local, peer.getsockname()[:2], remote_sic, SCTP, **more))
        self.assertEqual(0, self.node.supervise(id))
        return id

    def connected(self, remote_sic=FAR, local=OWN, **more):
        peer = self.plain(local[0])
        id = self.route(peer, remote_sic, local, **more)
        peer.connect(local)
        self.assertEqual((id, UP), self.node.link_event())
        return peer, id

    def drops(self, codes):
        return sum(drop[3:] == codes for drop in self.node.drops())

    def assertCarries(self, peer, payload=b"ABCD"):
        peer.send(self.good(payload))
        self.assertEqual((0x2004, 0, FAR_USER, payload), self.node.receive(0x2004))
        self.node.send(FAR_USER, 0x2003, payload)
        self.assertEqual(message(0x2003, FAR_USER, self.node.address, payload), record(peer))

    def test_a_record_is_a_message(self):
        for host in (HOST, "::1"):
            peer, id = self.connected(local=(host, OWN[1]))
            for payload in (b"", b"ABCD", os.urandom(LONGEST)):
                self.assertCarries(peer, payload)
            peer.close()
            self.assertEqual((id, CLOSED), self.node.link_event())
            self.assertEqual(1, self.node.remove(id))
            self.plain(host, OWN[1]).close()  # works only if the port is free

    def test_an_association_gets_the_settings(self):
        peer, _ = self.connected()
        with socket.socket(socket.AF_INET, socket.SOCK_RAW, socket.IPPROTO_SCTP) as wire:
            wire.settimeout(20 * PATIENCE)
            self.assertCarries(peer)
            packet = next(each for each in iter(lambda: wire.recv(100), None) if each[20:22] == OWN[1].to_bytes(2, "big"))
        self.assertEqual(46, packet[1] >> 2)
        (*_, heartbeat, _, _, retransmissions, _, _, _, _, _, send_buffer, _), = associations()
        self.assertEqual(("17", "600000"), (retransmissions, send_buffer))
        self.assertIn(int(heartbeat), (433, 1081, 4321))  # in the kernel's ticks

    def test_a_peer_with_several_addresses_is_known_by_the_one_it_came_from(self):
        own, peer = (self.node.ip, OWN[1]), self.plain("0.0.0.0")
        subprocess.run(["ip", "addr", "add", "10.0.1.1/24", "dev", "lan"], check=True)
        self.addCleanup(subprocess.run, ["ip", "addr", "del", "10.0.1.1/24", "dev", "lan"])
        id = self.node.add(Route(own, (self.node.ip, peer.getsockname()[1]), FAR, SCTP))
        self.node.supervise(id)
        peer.connect(own)
        self.assertEqual((id, UP), self.node.link_event())
        self.assertIn("10.0.1.1", associations()[0])
        self.assertCarries(peer)

    def test_routes_of_all_kinds_share_a_socket(self):
        kept, _ = self.connected()
        bare, _ = self.connected(0x13030777, retain=0, local_sic=self.node.address, message_id=0x2222)
        for payload in (b"12345", os.urandom(60_000)):
            bare.send(payload)
            self.assertEqual((0x2222, 0, 0x13030777, payload), self.node.receive())
            self.node.send(0x13030777, 0x2003, payload)
            self.assertEqual(payload, record(bare))
        before = self.drops(BAD_SIZE)
        for payload in (bytes(LONGEST + 1), bytes(150_000), b"next"):
            bare.send(payload)
        self.assertEqual(b"next", self.node.receive().payload)
        self.assertEqual(before + 2, self.drops(BAD_SIZE))
        self.assertCarries(kept)

    def test_a_default_route_accepts_unknown_peers_but_keeps_descriptors_free(self):
        self.assertEqual(0, self.node.add_default(OWN, 0x3003, SCTP))
        pid = int(os.environ["QOX_CE_PID"])
        limits = resource.prlimit(pid, resource.RLIMIT_NOFILE)
        self.addCleanup(resource.prlimit, pid, resource.RLIMIT_NOFILE, limits)
        resource.prlimit(pid, resource.RLIMIT_NOFILE, (160, limits[1]))
        *strangers, one_too_many = [self.plain() for _ in range(41)]
        for stranger in strangers:
            stranger.connect(OWN)
        with self.assertRaises(ConnectionResetError):
            one_too_many.connect(OWN)
            one_too_many.recv(1)
        strangers[0].send(b"hello")
        self.assertEqual(b"hello", self.node.receive(0x3003).payload[56:])
        self.assertCarries(self.connected()[0])

    def test_bad_records_do_not_disturb_others(self):
        peer, _ = self.connected()
        bad = [bytes(10), self.good(length=15), self.good(bytes(LONGEST + 1)), self.good(length=18), self.good(length=100),
               self.good(bytes(100_000), length=65408)]
        before = len(self.node.drops())
        for each in (*bad, self.good(b"last")):
            peer.send(each)
        self.assertEqual(b"last", self.node.receive().payload)
        self.assertEqual(before + len(bad), len(self.node.drops()))

    def test_messages_wait_for_a_peer_that_comes_and_comes_back(self):
        server = self.plain()
        id = self.route(server)
        self.node.burst(FAR_USER, 0x2003, 3, 4)
        self.assertEqual((id, SETUP_FAILED), self.node.link_event())
        server.listen()
        peer = self.accept(server)
        self.assertEqual([words(0), words(1), words(2)], [record(peer)[16:] for _ in range(3)])
        self.assertTrue(wait_for(lambda: self.node.link_event() == (id, UP)))
        reset(peer)
        self.assertEqual((id, LOST), self.node.link_event())
        self.node.send(FAR_USER, 0x2003, b"again")
        self.assertEqual(b"again", record(self.accept(server))[16:])
        self.assertEqual((id, UP), self.node.link_event())

    def test_a_peer_that_is_away_is_logged_once(self):
        server = self.plain()
        id = self.route(server)
        self.node.burst(FAR_USER, 0x2003, 3, 4)
        self.assertEqual((id, SETUP_FAILED), self.node.link_event())
        self.assertTrue(wait_for(lambda: len([drop for drop in self.node.drops() if drop.id == 0x2003]) >= 3))
        lines = lambda: text(f"{os.environ['QOX_NODE']}/ram/startup_DEFAULT.log")
        self.assertTrue(wait_for(lambda: f":{server.getsockname()[1]}): SCTP_CANT_STR_ASSOC" in lines()))
        self.assertEqual(1, lines().count(f":{server.getsockname()[1]}): SCTP_CANT_STR_ASSOC"))

    def test_an_attempt_without_an_answer_ends_after_seconds(self):
        self.node.supervise(id := self.node.add(Route((self.node.ip, 4012), ("10.0.0.77", 8), FAR, SCTP)))
        self.node.send(FAR_USER, 0x2003)
        self.assertEqual((id, SETUP_FAILED), self.node.link_event(seconds=20 * PATIENCE))

    def test_lines_of_the_log_for_a_silent_peer_cause_no_more_lines(self):
        self.node.add(Route((self.node.ip, 4012), ("10.0.0.77", 9), FAR, SCTP))
        self.node.order("pose", self.node.nid << 16 | AASYSLOG_CPID)
        self.addCleanup(self.node.order, "pose", self.node.address)
        for id in range(0x976, 0x979):
            self.node.send(FAR_USER, id)
            self.assertTrue(wait_for(lambda: id in [drop.id for drop in self.node.drops()]))
        self.assertLess(text(f"{self.node.root}/ram/startup_DEFAULT.log").count(":9): Erasing the empty queue"), 2)

    def test_a_peer_that_does_not_read_costs_only_its_own_messages(self):
        self.connected(0x1302FFFF)
        peer, _ = self.connected()
        before, pool = self.drops(OUTDATED), self.node.call("pool")
        self.node.burst(0x13020700, 0x2012, 25, 60_000)
        self.assertCarries(peer)
        self.assertTrue(wait_for(lambda: self.drops(OUTDATED) > before and self.node.call("pool") <= pool, 10))

    def test_a_flood_waits_in_its_socket_while_the_pool_is_short(self):
        peer, _ = self.connected()
        count, receiver = 100, int(self.node.caller.greeting)
        sender = threading.Thread(target=lambda: [
            peer.send(message(0x2004, receiver, FAR_USER, words(number).ljust(64_000, b"\0"))) for number in range(count)])
        sender.start()
        self.assertTrue(wait_for(lambda: self.node.call("pool") >= 70, 20))
        sender.join(1)
        self.assertTrue(sender.is_alive())
        self.assertEqual(count, self.node.call("drain", count, int(20e6 * PATIENCE)))
        sender.join()

    def test_removed_routes_leave_nothing_and_close_no_other(self):
        peer, first = self.connected(0x1302FFFF)
        self.route(peer)
        held = lambda: (len(os.listdir(f"/proc/{os.environ['QOX_CE_PID']}/fd")), self.node.call("pool"))
        before = held()
        self.assertEqual(1, self.node.remove(first))
        for number in range(10):
            other, id = self.connected(0x1302FFFF, (HOST, OWN[1] + number % 2))
            self.node.burst(0x13020700, 0x2012, 12 * (number < 2), 60_000)
            self.assertEqual(1, self.node.remove(id))
        self.assertCarries(peer)
        self.assertTrue(wait_for(lambda: len(associations()) == 1 and all(now <= then for now, then in zip(held(), before))),
                        (associations(), held(), before))

    def test_two_nodes_of_which_one_is_killed_comes_back_and_stops(self):
        def route(a, b):
            return a.add(Route((a.ip, 4100), (b.ip, 4100), b.all_cpids, SCTP, local_sic=a.all_cpids))

        node, other = self.node, Node(2)
        id = route(node, other)
        node.supervise(id)  # subscribes before the other node's services can set up the association
        route(other, node)
        for count, size, step in ((40, 0, 1), (16, 1420, 4), (16, 1600, 4001), (2, LONGEST - 1, 1)):
            self.assertEqual(count, node.echo(other.nid, count, size, step))
        self.assertTrue(wait_for(lambda: node.link_event() == (id, UP), 60))
        other.kill()
        other.caller.kill()
        killed = int(subprocess.check_output([*other.enter, "printenv", "QOX_CE_PID"]))
        os.kill(killed, signal.SIGKILL)
        self.assertEqual((id, LOST), node.link_event())
        self.assertTrue(wait_for(lambda: not os.path.exists(f"/proc/{killed}")))  # until then, its port may still answer
        node.send(other.nid << 16 | ECHO, 0x2005, b"to nobody")
        self.assertTrue(wait_for(lambda: node.link_event() == (id, SETUP_FAILED), 60))

        os.remove(f"{other.root}/ready")
        daemon = subprocess.Popen([*other.enter, "qoxd", f"{other.root}/early.xml"], stdin=subprocess.DEVNULL,
                                  stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        self.addCleanup(daemon.kill)
        self.assertTrue(wait_for(lambda: os.path.exists(f"{other.root}/ready"), 60))
        with Node(2) as other:
            route(other, node)
            self.assertEqual(5, node.echo(other.nid, 5, 0, 9000))
        self.assertTrue(wait_for(lambda: node.link_event() == (id, UP)))
        daemon.terminate()
        self.assertEqual(((id, LOST), 0), (node.link_event(), daemon.wait(20 * PATIENCE)))


if __name__ == "__main__":
    os.environ["QOX_SETTINGS"] = SETTINGS
    run(nodes=2, apart=True, guest=True)
