"""The UNIX-socket link: between two nodes without another connection, and against plain sockets."""
import errno, os, re, socket, threading, time, unittest

from support import shell
from support.bulk import Bulk, end_daemon, start_daemon
from support.courier import LOCAL, words
from support.gateway import ECHO, Node, message
from support.ids import *
from support.node import PATIENCE, log, run, text, wait_for

SWITCH = "qox.service.aasyscom.socketlink.uds_routing"
SERVER, CLIENT, LINK = 0, 1, AASYSCOM_UDS_SERVER_LINK_CPID
os.environ["QOX_SETTINGS"] = f"{SWITCH}=1 qox.service.aasyscom.uds.folder.path=/run/"


class UnixLink(unittest.TestCase):
    def setUp(self):
        self.node, self.app = Node(), Bulk()
        self.addCleanup(lambda: (self.app.end(), self.node.end()))

    def route(self, remote, bits, peer, type):
        id, status = self.app.call("add", 0, remote, bits, peer, type)
        self.assertEqual(0, status)
        self.addCleanup(self.app.call, "remove", id)
        self.addCleanup(self.app.call, "unhop", *self.app.call("hop", remote | 0xFFFF, LINK))
        return id

    def plain(self):
        plain = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        self.addCleanup(plain.close)
        plain.settimeout(20 * PATIENCE)
        return plain

    def connect(self, nid):
        """Connects as the client of node nid, and returns when node 1 serves the connection."""
        peer = self.plain()
        self.assertTrue(wait_for(lambda: peer.connect_ex(f"/run/0x1011_{nid:#x}_uds") == 0))
        peer.send(message(0x2001, self.node.address, nid << 16 | 0x700))
        self.assertTrue(self.node.receive(0x2001))
        return peer

    def test_two_nodes_talk_and_go_on_after_a_restart(self):
        self.route(0x1021FFFF, 16, 0x1021FFFF, SERVER)
        for restarted in (False, True):
            if restarted:
                end_daemon(2)
                start_daemon(2)
            with Bulk(2) as other:
                self.assertEqual((1, 0), other.call("add", 0, 0x1011FFFF, 16, 0x1011FFFF, CLIENT))
                other.call("hop", 0x1011FFFF, AASYSCOM_UDS_CLIENT_LINK_CPID)
                self.assertTrue(wait_for(lambda: self.node.echo(0x1021, seconds=0.5), 20))
                self.app.send(other.address, 3 << 20)
                self.assertEqual(3 << 20, other.receive()[2])
                with Node() as fresh:  # a new application, whose queue contains no late answers
                    self.assertEqual(200, fresh.echo(0x1021, 200, 0, 328))

    def test_the_table_and_its_listing(self):
        for route in ((0x1011FFFF, 16, 0x1301FFFF, 0), (0x1301FFFF, 16, 0x0F01FFFF, 0), (0x1301FFFF, 33, 0x1301FFFF, 0),
                      (0x1301FFFF, 16, 0x1301FFFF, 2)):
            self.assertEqual((0, 3), self.app.call("add", 0, *route))
        self.assertEqual([(7,), (1,)], [self.app.call("remove", id) for id in (0, 999)])
        self.assertEqual(words(0, 7), self.node.ask(LOCAL | AASYSCOM_INTERNAL_CONTROL_CPID, AASYSCOM_UDS_LINK_ROUTE_DEREG_REQ_MSG))
        self.assertEqual(1, len(shell.ask("udslink -r").splitlines()))
        narrow = self.route(0x13010700, 32, 0x1302FFFF, SERVER)
        wide = self.route(0x1301FFFF, 16, 0x1301FFFF, SERVER)
        shared = self.route(0x1303FFFF, 16, 0x1301FFFF, SERVER)
        self.assertEqual((0, 5), self.app.call("add", 0, 0x13010001, 16, 0x1302FFFF, SERVER))
        self.assertEqual(["ID  LSIC       RSIC/BITS     PeerSIC    Type  ", "--- ---------- ------------- ---------- ------",
                          f"{wide:<3} 0x00000000 0x1301FFFF/16 0x1301FFFF Server"], shell.ask("udslink -c").splitlines()[1:4])
        self.assertEqual(19, len(shell.ask("udslink").splitlines()))
        self.assertIn("Printed to the system log.", shell.ask("udslink -s"))
        self.assertTrue(wait_for(lambda: f"RouteId#{wide} LSic:0x0 RSic/Bits:0x1301FFFF/16" in log()))
        first, second = self.connect(0x1301), self.connect(0x1302)
        # The only route leads back to the sender, where the message would circle.
        first.send(message(0x2002, 0x13030700, 0x13010700))
        self.assertTrue(wait_for(lambda: (0x2002, 2) in [(drop.id, drop.major) for drop in self.node.drops()]))
        for receiver, peer, then_removed in ((0x13010700, first, wide), (0x13010700, second, narrow), (0x13030700, first, shared)):
            self.node.send(receiver, 0x2003, b"ABCD")
            self.assertEqual(message(0x2003, receiver, self.node.address, b"ABCD"), peer.recv(99))
            self.assertEqual((0,), self.app.call("remove", then_removed))
        self.assertEqual((b"", b""), (first.recv(99), second.recv(99)))

    def test_a_peer_that_does_not_read_delays_no_others(self):
        stalled = self.route(0x1304FFFF, 16, 0x1304FFFF, SERVER)
        self.route(0x1305FFFF, 16, 0x1305FFFF, SERVER)
        self.connect(0x1304)
        healthy = self.connect(0x1305)
        self.node.burst(0x13040700, 0x2003, 300, 8000)
        self.node.send(0x13050700, 0x2003)
        self.assertEqual(16, len(healthy.recv(99)))
        self.assertTrue(wait_for(lambda: (0x13040700, AASYSCOM_SOCKET_LINK_CPID, 16, 11) in
                                 [(drop.receiver, drop.cpid, drop.major, drop.minor) for drop in self.node.drops()]))
        self.assertEqual((0,), self.app.call("remove", stalled))

    def test_many_peers_that_do_not_read_delay_no_others(self):
        stalled = range(0x1310, 0x1316)
        for nid in (*stalled, 0x1305):
            self.route(nid << 16 | 0xFFFF, 16, nid << 16 | 0xFFFF, SERVER)
            healthy = self.connect(nid)
        began = time.monotonic()
        for nid in stalled:
            self.node.burst(nid << 16 | 0x700, 0x2003, 160, 8000)
        self.node.send(0x13050700, 0x2003)
        self.assertEqual(16, len(healthy.recv(99)))
        self.assertLess(time.monotonic() - began, 3)

    def test_when_a_peer_reads_slowly_no_message_is_lost(self):
        self.route(0x1307FFFF, 16, 0x1307FFFF, SERVER)
        peer = self.connect(0x1307)
        sender = threading.Thread(target=self.node.burst, args=(0x13070700, 0x2003, 3000, 8000))
        sender.start()
        self.addCleanup(sender.join)
        for _ in range(3000):
            self.assertEqual(8016, len(peer.recv(9999)))

    def test_nothing_is_kept_of_a_peer_that_is_gone(self):
        """An open socket would keep a killed node's network namespace alive."""
        self.route(0x1306FFFF, 16, 0x1306FFFF, SERVER)
        self.connect(0x1306).close()
        connected = re.compile(r" 03 +\d+ /run/0x1011_0x1306_uds$", re.M)
        self.assertTrue(wait_for(lambda: not connected.search(text("/proc/net/unix"))))
        self.node.send(0x13060700, 0x2003)
        self.assertTrue(wait_for(lambda: (0x13060700, 16, errno.EPIPE) in
                                 [(drop.receiver, drop.major, drop.minor) for drop in self.node.drops()]))

    def test_a_hop_makes_its_route_and_bad_records_are_refused(self):
        self.node.tag(SWITCH, 0)
        self.addCleanup(self.node.tag, SWITCH, 1)
        hop = self.app.call("hop", 0x0012FFFF, AASYSCOM_UDS_CLIENT_LINK_CPID)
        server = self.plain()
        server.bind("/run/0x0012_0x1011_uds")
        server.listen()
        server.accept()[0].close()
        with server.accept()[0] as peer:
            echo = message(0x2001, 0x10110000 | ECHO, 0x00120700, b"ABCD")
            for record in (b"short", echo[:-1], message(0x2001, 0x10110000 | ECHO, 0x00120700, bytes(280), flags=1), echo):
                peer.send(record)
            self.assertEqual(message(0x2001, 0x00120700, 0x10110000 | ECHO, b"ABCD"), peer.recv(999))
            self.app.call("unhop", *hop)
            self.assertEqual(b"", peer.recv(99))


run(nodes=2, apart=True)
