"""UDPCP routes against plain sockets."""
import os, resource, select, socket, struct, time, unittest, zlib

from support.courier import Courier, unpack, words
from support.gateway_udpcp import *
from support.ids import *
from support.node import PATIENCE, log, run, wait_for

DATA, NO_ACK, CHECKSUM, SINGLE, DUPLICATE = 0x5000, 0x400, 0x200, 0x100, 0x80
GIVEN_UP, REPORTED = (3, 11, 0xFFFF), (1, 15, 3)


def packet(id=0, data=b"", amount=1, number=0, length=None, flags=DATA):
    rest = struct.pack(">HBBHH", flags, amount, number, id, len(data) if length is None else length) + data
    return struct.pack(">I", zlib.adler32(bytes(4) + rest) if flags & CHECKSUM else 0) + rest


def fragments(id, data, size=1460, flags=DATA):
    pieces = [data[at:at + size] for at in range(0, len(data) or 1, size)]
    return [packet(id, piece, len(pieces), number, len(data), flags) for number, piece in enumerate(pieces)]


def ack(of, more=0):
    flags, amount, number, id = struct.unpack_from(">HBBH", of, 4)
    return packet(id, b"", amount, number, 0, flags & 0x3FFF | 0x8500 | more)


SYNC = packet()


class Case(GatewayCase):
    """A route without header between the node's application and a plain socket."""

    def setUp(self):
        super().setUp()
        self.plain, self.seen = self.peer(), set()
        self.route = self.node.add(Route(OWN, self.plain.getsockname(), FAR_USER, UDPCP, 0, self.node.address, 0x2222))

    def put(self, *packets):
        for each in packets:
            self.plain.sendto(each, OWN)

    def new(self):
        """Returns the next datagram that was not received before."""
        while (datagram := self.plain.recv(65536)) in self.seen:
            pass
        self.seen.add(datagram)
        return datagram

    def assertAnswers(self, packets, answers):
        """Checks that exactly these answers arrive. When the other sender's sync is answered, all packets have been read."""
        self.put(*packets)
        (marker := self.peer()).sendto(SYNC, OWN)
        marker.recv(100)
        self.assertEqual(answers, list(iter(lambda: select.select([self.plain], [], [], 0)[0] and self.plain.recv(100), [])))

    def assertDelivered(self, *payloads):
        """Checks that the application has received exactly these payloads."""
        self.put(SYNC, packet(1, b"end", flags=DATA | NO_ACK))
        self.assertEqual(list(payloads), list(iter(lambda: self.node.receive(0x2222).payload, b"end")))


class Sending(Case):
    def test_sync_fragments_resends_and_the_loss_of_the_peer(self):
        node, data = self.node, os.urandom(3016)
        self.assertEqual(0, node.supervise(self.route))
        node.send(FAR_USER, 1, data)
        self.assertEqual(bytes.fromhex("00000000 5000 01 00 0000 0000"), self.new())
        self.put(bytes.fromhex("00000000 9500 01 00 0000 0000"))
        self.assertEqual(words(self.route, UP, 0), node.receive(STATUS_IND).payload)
        sent = [self.new() for _ in range(3)]
        self.assertEqual((bytes.fromhex("00000000 5000 03 01 0001 0BC8"), fragments(1, data)), (sent[1][:12], sent))
        self.put(ack(sent[0]), ack(sent[2]), ack(packet(1, amount=3, number=200)), ack(packet(2, amount=3, number=1)),
                 ack(sent[1]) + b"x")
        while [self.plain.recv(2000), self.plain.recv(2000)] != [sent[1]] * 2:  # in the end, only this fragment is sent again
            pass
        self.put(ack(sent[1]))

        node.call("errors", node.address)
        self.addCleanup(node.call, "noerrors", node.address)
        for payload in (b"first", b"second"):
            node.send(FAR_USER, 1, payload)
        self.assertEqual([packet(2, b"first")] * 6, [self.new()] + [self.plain.recv(100) for _ in range(5)])
        self.assertEqual((self.route, LOST), node.link_event())
        self.assertEqual([(3, 5), (3, 6)], [unpack(node.receive().payload)[1::4] for _ in range(2)])
        self.assertEqual([REPORTED, GIVEN_UP] * 2, [drop[3:] for drop in node.drops()[-4:]])

        node.send(FAR_USER, 1, b"third")
        self.assertEqual([SYNC] * 6, [self.plain.recv(100) for _ in range(6)])
        node.send(FAR_USER, 1, b"fourth")  # since the last resend, the peer may have come back and asked for it
        self.assertEqual((self.route, SETUP_FAILED), node.link_event())
        self.assertEqual(SYNC, self.plain.recv(100))
        self.put(ack(SYNC))
        self.assertEqual(packet(1, b"fourth"), self.new())

    def test_a_new_route_lets_nobody_wait_for_a_dead_peer(self):  # applications may make it again after each loss
        for _ in range(2):
            self.node.remove(self.route)
            self.route = self.node.add(Route(OWN, self.plain.getsockname(), FAR_USER, UDPCP))
            self.node.supervise(self.route)
            start = time.monotonic()
            self.node.burst(FAR_USER, 1, 300, 100)
            duration = time.monotonic() - start
            self.assertEqual((self.route, SETUP_FAILED), self.node.link_event())
        self.assertLess(duration, 0.5)

    def test_the_tags_count(self):
        self.assertTrue(wait_for(lambda: f"start params: {150 * PATIENCE} 5 1500 1000 50 2 0 1 0 0 5" in log()))

    def test_sizes_at_the_edges_of_a_fragment(self):
        for id, size in enumerate((0, 1460, 1461, 2920, LONGEST), 1):
            self.node.send(FAR_USER, 1, data := os.urandom(size))
            for expected in [SYNC] * (id == 1) + fragments(id, data):
                self.assertEqual(expected, self.new())
                self.put(ack(expected))

    def test_a_message_with_the_mtm_flag_waits_for_nothing(self):
        entry = self.peer()
        self.node.add(Route((HOST, 4022), entry.getsockname(), 0x1401FFFF))
        for payload in (b"a", b"b"):
            entry.sendto(message(1, FAR_USER, self.node.address, payload, flags=0x10), (HOST, 4022))
        self.put(ack(self.new()))
        self.assertEqual([packet(id, data, flags=DATA | NO_ACK) for id, data in ((1, b"a"), (2, b"b"))], [self.new(), self.new()])

    def test_checksums_and_single_acks(self):
        other, self.plain = self.enter(2), self.peer(self.node.ip)
        other.add(Route(own := (other.ip, 4021), self.plain.getsockname(), FAR_USER, UDPCP, 0, other.address, 0x2222))
        for payload in (data := os.urandom(3000), b"next"):
            other.send(FAR_USER, 1, payload)
        flags = DATA | CHECKSUM | SINGLE
        for expected in ([packet(flags=DATA | CHECKSUM)], fragments(1, data, flags=flags), fragments(2, b"next", flags=flags)):
            self.assertEqual(expected, [self.new() for _ in expected])
            self.plain.sendto(ack(expected[0]), own)

    def test_a_first_burst_waits_for_the_peers_answer_also_beside_a_halted_application(self):
        with Courier() as deaf:
            self.node.burst(deaf.address, 1, 40, 20000)
            for _ in range(40):
                self.node.send(FAR_USER, 1, bytes(1000))
            self.node.routes()  # when the gateway answers, it has handled all earlier messages
            for _ in range(41):
                self.put(ack(self.new()))

    def test_many_first_bursts_leave_the_others_room(self):
        """Several attempts: on a busy machine, the first peers may already be given up, which leaves the others more room."""
        def pool():
            nobody = range(0x2000, 0x2018)
            routes = [self.node.add(Route((HOST, 4022), self.peer().getsockname(), nid << 16 | 0xFFFF, UDPCP))
                      for nid in nobody]
            for nid in nobody:
                self.node.burst(nid << 16 | ECHO, 1, 60, 1000)
            self.node.routes()  # when the gateway answers, it has handled all earlier messages
            used = self.node.call("pool")
            for route in routes:
                self.node.remove(route)
            return used
        self.assertTrue(any(pool() < 55 for _ in range(10)))

    def test_a_slow_peer_does_not_get_the_pool_and_a_removal_frees_all(self):
        node = self.node
        before = node.holdings()
        kept = self.peer()
        route = node.add(Route((HOST, 4022), kept.getsockname(), 0x1401FFFF, UDPCP))
        for _ in range(20):
            node.burst(0x14010700, 1, 5, 60000)
            # When the gateway answers, it has handled all earlier messages.
            node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_REQ_MSG, words(0, 0))
            self.assertLess(node.call("pool"), 55)
        self.assertEqual(1, node.remove(route))
        self.assertHoldsNoMoreThan(before)

    def test_slow_peers_leave_half_of_the_pool_and_idle_ones_are_reached_beside_them(self):
        self.node.send(FAR_USER, 1)
        for _ in range(2):
            self.put(ack(self.new()))
        idle, self.plain, self.seen, deaf = self.plain, self.peer(), set(), self.enterContext(Courier())
        self.node.add(Route(own := (HOST, 4022), self.plain.getsockname(), 0x1401FFFF, UDPCP))
        self.node.burst(0x14010700, 1, 3, 0)
        for resends in (0, 0, 4):
            first = self.new()
            for _ in range(resends):
                self.plain.recv(100)
            self.plain.sendto(ack(first), own)
        for _ in range(4):
            self.plain.recv(100)
        self.node.burst(0x14010700, 1, 35, 60000)
        self.node.routes()  # when the gateway answers, it has handled all earlier messages
        self.assertLess(self.node.call("pool"), 32)
        self.node.burst(deaf.address, 1, 22, 60000)
        self.node.send(FAR_USER, 1, b"now")
        self.assertEqual(packet(2, b"now"), idle.recv(100))

    def supervise_a_route_for_bursts(self):
        """Replaces the usual route, which serves only one application: that is too slow on a busy machine."""
        self.node.remove(self.route)
        self.route = self.node.add(Route(OWN, self.plain.getsockname(), 0x1301FFFF, UDPCP))
        self.node.supervise(self.route)

    def answer_again(self):
        """Answers only the sync. The messages need no acknowledgement, so they show nothing about the peer."""
        while select.select([self.plain], [], [], 0)[0]:
            self.plain.recv(100)
        self.node.burst(FAR_USER, 1, 2, 0, mtm=1)
        while self.plain.recv(100) != SYNC:
            pass
        self.put(ack(SYNC))
        self.assertEqual(UP, self.node.link_event()[1])
        while self.plain.recv(100)[8:10] != b"\0\2":  # until the second message arrives
            pass

    def given_up(self, id):
        return len([drop for drop in self.node.drops() if drop.id == id])

    def test_a_peer_that_answers_but_takes_nothing_blocks_no_sender(self):
        """A peer does that while its node is short of room."""
        self.supervise_a_route_for_bursts()
        self.node.send(FAR_USER, 1)
        self.put(ack(self.new()))
        self.assertEqual([UP, LOST], [self.node.link_event()[1] for _ in range(2)])
        self.answer_again()
        self.node.burst(FAR_USER, 0x2001, 35, 60000)
        for _ in range(2):  # the message is sent again only after all others have been handled
            while self.plain.recv(100)[7:10] != b"\0\0\3":
                pass
        self.assertGreater(self.given_up(0x2001), 15)

    def test_a_peer_that_was_silent_gets_floods_without_acknowledgement(self):
        """A peer that gets only such messages acknowledges none, so its earlier silence must not count against it."""
        self.supervise_a_route_for_bursts()
        for id, event in ((0x2002, SETUP_FAILED), (0x2003, LOST)):
            self.node.send(FAR_USER, 1)
            self.assertEqual(event, self.node.link_event()[1])
            self.answer_again()
            self.node.burst(FAR_USER, id, 35, 60000, mtm=1)
            self.node.routes()  # when the gateway answers, it has handled all earlier messages
            self.assertLess(self.given_up(id), 15)
            self.assertTrue(wait_for(lambda: self.node.call("pool") < 10))  # all messages have been sent


class Receiving(Case):
    def setUp(self):
        super().setUp()
        self.assertAnswers([SYNC], [ack(SYNC)])

    def test_any_order_and_each_message_once(self):
        a, b, c = fragments(1, data := os.urandom(2500), 1000)
        two, three = packet(2, b"two", flags=DATA | CHECKSUM), packet(3, amount=0)
        self.assertAnswers([c, c, a, b, a], [ack(c), ack(c), ack(a), ack(b), ack(a, DUPLICATE)])
        self.assertAnswers([two, three, two, b], [ack(two), ack(three), ack(two, DUPLICATE), ack(b, DUPLICATE)])
        self.assertAnswers([SYNC, three], [ack(SYNC), ack(three)])
        self.assertDelivered(data, b"two", b"", b"")

    def test_ids_wrap_around(self):
        ids = (65534, 1, 65535, 65534, 1, 2, 65535)
        self.put(*(packet(id, b"%d" % id, flags=DATA | NO_ACK) for id in ids))
        self.assertDelivered(b"65534", b"1", b"65535", b"2")

    def test_single_ack_mode_acknowledges_only_the_whole(self):
        a, b, c = fragments(1, data := os.urandom(30), 10, DATA | SINGLE)
        self.assertAnswers([a, c, a, c], [])
        self.assertAnswers([b], [ack(b)])
        self.assertDelivered(data)

    def test_what_is_malformed_is_neither_acknowledged_nor_delivered(self):
        ten, first = bytes(10), packet(9, bytes(10), 3, 0, 25)
        self.assertAnswers([
            b"", SYNC[:11], packet(1, ten, flags=0x1000), packet(1, ten, flags=0xD000), packet(1, ten, flags=0x4800),
            packet(1, ten, flags=DATA | CHECKSUM)[:-1] + b"x", packet(1, ten, length=1000), packet(1, length=65484),
            packet(1, ten, length=9), packet(1, ten, 1, 1), packet(1, ten, 2, 2, 20), packet(1, ten, 255, 255, 2550),
            packet(1, bytes(40000), 2, 0, 65488), packet(1, ten, 2, 0, 21), packet(1, ten, 2, 0, 10), packet(1, b"", 2, 0, 0),
            packet(1, b"", 2, 1, 20), packet(1, ten, 2, 1, 15), packet(1, ten, 3, 2, 41), packet(0, ten),
            packet(flags=DATA | SINGLE), first, packet(9, ten, 3, 1, 26), packet(9, bytes(9), 3, 1, 25),
            packet(9, bytes(3), 3, 2, 25)], [ack(first)])
        self.assertDelivered()

    def test_a_sender_never_gets_all_acks_for_what_was_thrown_away(self):
        a, b, c = fragments(1, data := os.urandom(30), 10)
        self.assertAnswers([a, SYNC, b, c, c], [ack(a), ack(SYNC), ack(b)])  # a sync that the network has duplicated
        self.assertAnswers([a, c], [ack(a), ack(c, DUPLICATE)])
        a, b = fragments(777, bytes(20), 10)
        self.assertAnswers([a], [ack(a)])
        self.assertTrue(wait_for(lambda: "Discarding Timer for seqNum[777]" in log()))
        self.assertAnswers([b], [])
        self.assertDelivered(data)

    def test_floods_of_first_fragments(self):
        before = self.node.holdings()
        for id in range(1, 5001):  # first from one sender, then from more senders than the gateway remembers
            with socket.socket(type=socket.SOCK_DGRAM) as stranger:
                stranger.settimeout(20 * PATIENCE)
                stranger.bind((f"127.1.{id >> 8}.{id & 255}", 0))
                sender = self.plain if id <= 600 else stranger
                sender.sendto(first := packet(id, bytes(1460), 45, 0, 65000), OWN)
                self.assertEqual(ack(first), sender.recv(100))
        self.assertLessEqual(self.node.call("pool"), before["pool"] + 1)
        self.put(*fragments(6000, data := os.urandom(5000)))
        self.assertDelivered(data)

    def test_nothing_is_acknowledged_while_the_pool_is_short(self):
        self.plain = self.peer()
        self.node.add(Route(OWN, self.plain.getsockname(), 0x14010700, UDPCP, 0, (deaf := Courier()).address, 1))
        with deaf:
            for id in range(1, 1000):
                a, b = fragments(id, bytes(20000), 10000)
                self.put(a, b, a)
                if [self.plain.recv(100), self.plain.recv(100)] == [ack(a)] * 2:
                    break
                self.assertEqual(ack(a, DUPLICATE), self.plain.recv(100))
            self.assertTrue(60 < self.node.call("pool") < 90)
        self.assertTrue(wait_for(lambda: self.node.call("pool") < 30))
        self.put(a, b)
        self.assertEqual(ack(b), [self.plain.recv(100), self.plain.recv(100)][1])

    @unittest.skipIf("QOX_EMULATED" in os.environ, "the emulator sets no limits of memory")
    @unittest.skipIf("/libasan." in text(f"/proc/{os.environ.get('QOX_CE_PID')}/maps"), "AddressSanitizer needs the memory")
    def test_a_route_without_a_thread_is_refused(self):
        daemon = int(os.environ["QOX_CE_PID"])
        memory = lambda *new: resource.prlimit(daemon, resource.RLIMIT_AS, *new)
        usual = memory()
        self.addCleanup(memory, usual)
        used = int(text(f"/proc/{daemon}/statm").split()[0]) * resource.getpagesize()
        memory((used + (1 << 20), usual[1]))  # enough for the running threads, but not for another stack
        routes = [Route((HOST, port), (HOST, port + 1), port << 16 | 0xFFFF, UDPCP) for port in range(0x2000, 0x2020, 2)]
        # The first routes may reuse stacks of ended threads.
        refused = next(route for route in routes if self.node.register(route)[0])
        memory(usual)
        self.assertEqual(0, self.node.register(refused)[0])


run(nodes=2, apart=True)
