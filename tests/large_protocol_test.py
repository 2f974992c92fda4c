"""The protocol of the large-message gateway, against a peer that this script plays."""
import itertools, os, signal, socket, struct, time, unittest

from support.bulk import Bulk, daemon, pattern, payload_objects, root
from support.gateway import HOST, OWN, Node, Route, message
from support.ids import *
from support.node import PATIENCE, log, run, wait_for

GATEWAY = 0x1011 << 16 | AASYSCOM_LMSGGW_CPID
REQUEST, RESPONSE, COMPACT = AASYSCOM_LMSGW_REQ_MSG, AASYSCOM_LMSGW_RESP_MSG, AASYSCOM_LMSGW_COMPACT_MSG
SYNC, HEADER, CHUNK, CONTROL = 1, 2, 3, 4
LARGE, BIG_ENDIAN, POOL = 1, 8, 16 << 20
nids = itertools.count(0x1301)


def head(action, number, flags=0, code=0):
    return struct.pack(">IIHxB", action, number, flags, code)


def big(*values):
    return struct.pack(f">{len(values)}I", *values)


class Peer:
    """Plays the gateway of a node that node 1 does not know yet."""

    def __init__(self):
        nid = next(nids)
        self.address, self.user = nid << 16 | AASYSCOM_LMSGGW_CPID, nid << 16 | 0x700
        self.file = f"{os.environ['QOX_SYSCOM_NET']}/{nid:04x}.fffe"
        self.come()

    def come(self):
        self.socket = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
        self.socket.bind(self.file)
        self.socket.settimeout(20 * PATIENCE)

    def leave(self):
        self.socket.close()
        os.unlink(self.file)

    def send(self, id, payload, sender=None, nid=0x1011):
        self.socket.sendto(message(id, nid << 16 | AASYSCOM_LMSGGW_CPID, sender or self.address, payload, BIG_ENDIAN),
                           f"{os.environ['QOX_SYSCOM_NET']}/{nid:04x}.fffe")

    def receive(self, id):
        data = self.socket.recv(65536)
        assert data[:16] == message(id, self.address, GATEWAY, data[16:], BIG_ENDIAN)[:16], data[:44].hex()
        return data[16:]

    def ask(self, payload):
        self.send(REQUEST, payload)
        return self.receive(RESPONSE)

    def synchronise(self):
        assert self.ask(head(SYNC, 0) + big(1, 77, POOL, 50000)) == head(SYNC, 0) + big(1, 77, POOL, 50000)

    def accept_sync(self, challenge=None):
        request = self.receive(REQUEST)
        assert request == head(SYNC, 0) + big(1) + request[16:20] + big(POOL, 50000), request[:44].hex()
        self.send(RESPONSE, request[:16] + (challenge or request[16:20]) + request[20:])

    def header(self, number, receiver, total, data, size=None, id=0x2004):
        carried = message(id, receiver, self.user, length=0xFFFF)
        return head(HEADER, number, 1) + carried + big(total, 0, len(data) if size is None else size) + data

    def compact(self, receiver, data, size=None, id=0x2004):
        return big(1, len(data) if size is None else size, 0, 0) + message(id, receiver, self.user, length=0xFFFF) + data


class Protocol(unittest.TestCase):
    def setUp(self):
        self.node, self.app, self.peer = Node(), Bulk(), Peer()
        self.addCleanup(lambda: (self.peer.socket.close(), self.app.end(), self.node.end()))
        self.before = len(self.node.drops())

    def assertDrops(self, *majors):
        def drops():
            return [drop.major for drop in self.node.drops()[self.before:] if (drop.cpid, drop.kind) == (AASYSCOM_LMSGGW_CPID, 2)]
        wait_for(lambda: len(drops()) >= len(majors), 20)
        self.assertEqual(list(majors), drops())

    def test_the_bytes_of_a_transfer_and_of_a_compact_message(self):
        peer, data = self.peer, pattern(100001)
        self.app.send(peer.user, len(data))
        self.app.send(peer.user, 10, id=AASYSCOM_LMSGW_ADD_REROUTING_REQ_MSG)
        peer.accept_sync()
        carried = message(0x2004, peer.user, self.app.address, flags=LARGE, length=296)
        self.assertEqual(head(HEADER, 1, 1) + carried + big(100001, 0, 50000) + data[:50000], peer.receive(REQUEST))
        peer.send(RESPONSE, head(HEADER, 1))
        self.assertEqual(head(CHUNK, 2, 1) + big(50000, 50000) + data[50000:100000], peer.receive(REQUEST))
        peer.send(RESPONSE, head(HEADER, 1))  # doubled
        peer.send(RESPONSE, head(CHUNK, 2))
        self.assertEqual(head(CHUNK, 3, 1) + big(100000, 1) + data[100000:], peer.receive(REQUEST))
        peer.send(RESPONSE, head(CHUNK, 3))
        carried = message(AASYSCOM_LMSGW_ADD_REROUTING_REQ_MSG, peer.user, self.app.address, flags=LARGE, length=58)
        self.assertEqual(big(1, 10, 0, 0) + carried + data[:10], peer.receive(COMPACT))
        self.assertEqual([], payload_objects(1))

    def test_what_a_sender_does_with_each_answer(self):
        peer = self.peer
        self.app.send(peer.user, 70000)
        peer.accept_sync(challenge=b"\xff" * 4)
        self.assertDrops(11)
        for size in (70001, 70002, 70003):
            self.app.send(peer.user, size)
        peer.accept_sync()
        self.assertEqual(big(70001), peer.receive(REQUEST)[28:32])
        peer.send(RESPONSE, head(HEADER, 1, code=3))  # "too large": the gateway sends the next message
        self.assertEqual(big(70002), peer.receive(REQUEST)[28:32])
        peer.send(RESPONSE, head(HEADER, 0, code=5))  # "unknown": the gateway sends the same message again
        peer.accept_sync()
        self.assertEqual(big(70002, 0), peer.receive(REQUEST)[28:36])
        self.assertDrops(11, 12, 13, 13)  # the peer does not answer
        self.assertTrue(wait_for(lambda: not payload_objects(1)))

    def test_bad_chunks_do_not_hurt_the_transfer(self):
        peer, data = self.peer, pattern(100000)
        self.assertEqual(head(CHUNK, 0, code=5), peer.ask(head(CHUNK, 7, 1) + big(0, 1) + b"x"))
        peer.synchronise()
        self.assertEqual(head(HEADER, 1), peer.ask(peer.header(1, self.app.address, 100000, data[:60000])))
        for bad in (head(CHUNK, 2, 1) + big(60000, 0xFFFFFFFF) + b"x",     # longer than its message
                    head(CHUNK, 3, 1) + big(60000, 1) + b"x",              # skips a number
                    head(CHUNK, 2, 1) + big(100, 1) + b"x",                # at a wrong offset
                    head(CHUNK, 3, 1) + big(60000, 40001) + bytes(40001),  # beyond the end of the message
                    head(CHUNK, 3, 1) + big(60000, 1) + b"x"):             # doubled
            peer.send(REQUEST, bad)
        self.assertEqual(head(CHUNK, 4), peer.ask(head(CHUNK, 4, 1) + big(60000, 40000) + data[60000:]))
        self.assertEqual((0x2004, peer.user, 100000), self.app.receive())
        self.assertDrops(7, 7)

    def test_a_flooded_application_does_not_keep_large_messages_from_others(self):
        peer, data = self.peer, pattern(70000)
        peer.synchronise()
        while self.node.call("pool") < 76:  # from 75, links read nothing
            self.node.burst(self.node.address, 0x2003, 1, 60000)
        self.node.order("pose", peer.address)
        for request in (peer.header(1, self.app.address, len(data), data[:50000]),
                        head(CHUNK, 2, 1) + big(50000, 20000) + data[50000:]):
            self.node.send(GATEWAY, REQUEST, request, apf=2)  # as if a link had read it just before
        self.assertEqual((0x2004, peer.user, len(data)), self.app.receive())

    def test_wrong_messages_are_refused(self):
        peer, app = self.peer, self.app.address
        peer.synchronise()
        for id, payload in ((REQUEST, b"short"), (REQUEST, head(9, 1)), (RESPONSE, head(SYNC, 0)),
                            (REQUEST, peer.header(1, app, 10, bytes(11))), (REQUEST, peer.header(1, app, 99999, b"", 60000)),
                            (REQUEST, peer.header(1, app, 1, b"x", id=AASYSCOM_EU_SHUTDOWN_MSG)), (COMPACT, bytes(31)),
                            (COMPACT, peer.compact(app, b"x", 0xFFFFFFF0)),
                            (COMPACT, peer.compact(app, b"x", id=AASYSCOM_EU_SHUTDOWN_MSG)),
                            (COMPACT, big(1, 0, 1, 0) + bytes(300)), (COMPACT, peer.compact(GATEWAY, b"x")),
                            (AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, b"")):
            peer.send(id, payload)
        peer.send(REQUEST, head(SYNC, 0), sender=peer.user)
        peer.send(COMPACT, peer.compact(app, b""), sender=GATEWAY)
        self.assertEqual(head(HEADER, 1, code=3), peer.ask(peer.header(1, app, POOL + 1, b"x")))
        peer.send(REQUEST, peer.header(2, app, 300, pattern(300)))
        peer.send(COMPACT, peer.compact(app, pattern(300), 299))
        self.assertEqual([300, 299], [self.app.receive()[2] for _ in range(2)])
        self.assertTrue(wait_for(lambda: len(self.node.drops()) - self.before >= 14))
        self.assertEqual([4, 6] + [7] * 12, sorted(drop.major for drop in self.node.drops()[self.before:]))

    def test_a_peer_that_falls_silent_holds_the_pool_only_for_a_while(self):
        other = Peer()
        for peer, code in ((self.peer, 0), (other, 4)):
            peer.synchronise()
            self.assertEqual(head(HEADER, 1, code=code), peer.ask(peer.header(1, self.app.address, POOL, b"x")))
        other.socket.close()
        self.assertEqual(1, len(payload_objects(1)))
        # A peer reserves room for a payload of this size in the message pool by sending only a few bytes. Here, many peers
        # do that on node 2.
        crowd = [nid << 16 | AASYSCOM_LMSGGW_CPID for nid in range(0x2000, 0x2000 + 400)]
        for payload in (head(SYNC, 0) + big(1, 77, POOL, 50000), self.peer.header(1, self.app.address, 65000, b"x")):
            for sender in crowd:
                self.peer.send(REQUEST, payload, sender, nid=0x1021)
        self.assertTrue(wait_for(lambda: "Message pool is short" in log(root(2)), 20))
        self.assertTrue(wait_for(lambda: not payload_objects(1), 30))
        self.assertEqual(1, wait_for(lambda: self.node.echo(0x1021, seconds=0.5), 30))

    def test_an_answer_in_the_queue_of_a_busy_gateway_is_in_time(self):
        self.app.send(self.peer.user, 70000)
        self.peer.accept_sync()
        self.peer.receive(REQUEST)
        os.kill(pid := daemon(1), signal.SIGSTOP)
        self.node.order("pose", self.peer.address)
        for answer in (b"", head(HEADER, 1)):  # the first one has the gateway look at its deadlines
            self.node.send(GATEWAY, RESPONSE, answer, apf=2)
        time.sleep(3.1)
        os.kill(pid, signal.SIGCONT)
        self.assertEqual(head(CHUNK, 2, 1), self.peer.receive(REQUEST)[:12])
        self.peer.send(RESPONSE, head(CHUNK, 2))

    def test_silent_peers_leave_both_pools_to_the_others(self):
        silent, idle = [Peer() for _ in range(6)], self.node.call("pool")
        for peer in silent:
            self.addCleanup(peer.socket.close)
            self.app.send(peer.user, 1)
        self.assertDrops(*[13] * len(silent))
        for size in (60000, 1 << 20):
            for peer in silent * 10:
                self.app.send(peer.user, size)  # each payload needs room in a pool
            # When the gateway answers, it has handled all messages.
            self.node.ask(GATEWAY, AASYSCOM_LMSGW_REMOVE_REROUTING_REQ_MSG, bytes(8), AASYSCOM_LMSGW_REMOVE_REROUTING_RESP_MSG)
            self.assertLess(self.node.call("pool"), 70)  # from 75, links read nothing
        self.assertTrue(wait_for(lambda: not payload_objects(1) and self.node.call("pool") <= idle, 60),
                        "the payloads of a lost peer have to be removed")

    def test_a_silent_peer_costs_only_what_waited_when_it_was_asked(self):
        peer = self.peer
        self.app.send(peer.user, 70000)
        request = peer.receive(REQUEST)
        self.app.send(peer.user, 70001)
        peer.receive(REQUEST)
        peer.send(RESPONSE, request)  # late, as after a cut link
        self.assertEqual(big(70001), peer.receive(REQUEST)[28:32])
        peer.send(RESPONSE, head(HEADER, 1, code=3))
        self.assertDrops(13, 12)

    def test_a_peer_that_was_away_for_a_moment_loses_nothing(self):
        peer = self.peer
        peer.leave()
        self.app.send(peer.user, 70000)
        peer.come()
        peer.accept_sync()
        self.assertEqual(big(70000), peer.receive(REQUEST)[28:32])
        peer.send(RESPONSE, head(HEADER, 1, code=3))
        self.assertDrops(12)

    def test_a_sync_request_that_was_lost_unreported_is_repeated_when_its_node_sends_something(self):
        nid = next(nids)
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as udp:
            udp.bind((HOST, 0))
            udp.settimeout(20 * PATIENCE)
            self.node.add(Route(OWN, udp.getsockname(), nid << 16 | 0xFFFF))
            self.addCleanup(self.node.clear)
            self.app.send(nid << 16 | 0x700, 70000)
            request = udp.recv(65536)
            udp.sendto(message(0x2003, self.node.address, nid << 16 | 0x700), OWN)
            self.assertEqual(request, udp.recv(65536))

    def test_a_restart_loses_no_message_and_causes_no_endless_restarts(self):
        peer = self.peer
        peer.synchronise()
        self.app.send(peer.user, 70000)
        peer.accept_sync()
        peer.receive(REQUEST)
        self.app.send(peer.user, 70001)
        peer.synchronise()  # it has restarted, and sends a message before it knows this gateway
        peer.send(RESPONSE, head(HEADER, 0, code=5))
        peer.accept_sync()
        self.assertEqual(big(70000), peer.receive(REQUEST)[28:32])
        peer.synchronise()  # as a gateway does that takes our synchronisation for a restart
        peer.send(RESPONSE, head(HEADER, 1, code=3))
        request = peer.receive(REQUEST)
        self.assertEqual((head(HEADER, 2, 1), big(70001)), (request[:12], request[28:32]))
        peer.send(REQUEST, head(CONTROL, 1) + big(1))  # shutdown
        self.assertDrops(12, 11)

    def test_a_restarted_peer_may_ask_for_a_resync_with_its_first_number(self):
        peer = self.peer
        peer.send(COMPACT, peer.compact(self.app.address, b""))
        self.assertEqual(head(CONTROL, 1) + big(2), peer.receive(REQUEST))
        peer.synchronise()
        peer.send(REQUEST, peer.header(1, self.app.address, 1, b"\0"))
        peer.send(REQUEST, head(CONTROL, 1) + big(2))
        peer.accept_sync()


run(nodes=2)
