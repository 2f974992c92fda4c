"""The kernel gateway and the board's gateways below it: against plain sockets, and between two nodes that are connected
only by IP."""
import dataclasses, errno, lzma, os, re, socket, struct

from support.courier import unpack, words
from support.gateway import CLIENT, ECHO, LOST, REG_EXT, REG_LPM, SCTP, SERVER, STATUS_IND, TCP, UDP, UDPCP, UP, Route, message, read, tcp_tail
from support.ids import *
from support.kernelgateway import KERNEL_GATEWAY, LIST, KernelGatewayCase
from support.node import log, run, wait_for
from support.snapshot import snapshot

HERE, ID = ("127.0.0.1", 4200), 0x2003
FIRST, SECOND, THIRD = 0x13010700, 0x13020700, 0x13030700


class KernelGateway(KernelGatewayCase):
    def udp(self, address, **fields):
        """Returns a peer and the id of the route to it, after the route is up."""
        peer = self.peer()
        route = Route(HERE, peer.getsockname(), address if fields.get("retain") == 0 else address | 0xFFFF, **fields)
        return peer, self.node.watch(self.node.add(route))

    def listener(self):
        listener = self.peer(kind=socket.SOCK_STREAM)
        listener.listen()
        return listener

    def client_route(self, remote, address):
        return Route(("127.0.0.1", 0), remote.getsockname(), address | 0xFFFF, TCP, tail=tcp_tail(CLIENT))

    def assertGoesOut(self, peer, address):
        self.node.send(address, ID, b"out")
        self.assertEqual(message(ID, address, self.node.address, b"out"), peer.recv(19))

    def assertArrives(self, payload, sender=FIRST):
        arrived = self.node.receive(ID)
        self.assertEqual((sender, payload), (arrived.sender, arrived.payload))

    def assertDropped(self, address, id, error=errno.EHOSTUNREACH):
        self.node.send(address, id)
        self.assertTrue(wait_for(lambda: (id, address, 0, 16, error) in [(d.id, d.receiver, *d[3:]) for d in self.node.drops()]))

    def test_two_nodes_over_udp_and_the_same_route_again(self):
        id, _ = self.join(UDP)
        self.assertEveryPayloadSizeReturns()
        route = Route((self.node.ip, 4100), (self.other.ip, 4100), self.other.all_cpids)
        self.assertEqual(id, self.node.call("kernelext", route.request().hex()))
        self.assertEqual((0, 1, 1), (self.node.remove(5), self.node.remove(id), self.node.remove(id)))
        self.assertDropped(self.other.nid << 16 | ECHO, 0x2101)
        again = self.node.call("kernellpm", dataclasses.replace(route, prefix=16).request().hex())
        self.assertEqual(id + 1, self.node.watch(again))
        self.assertEqual(1, self.node.echo(self.other.nid))

    def test_a_subscriber_is_notified_when_a_tcp_route_goes_down_and_comes_back(self):
        before = self.node.holdings()
        id, others = self.join(TCP, tails=(tcp_tail(CLIENT), b""))
        self.assertEveryPayloadSizeReturns()
        for _ in range(3):
            self.assertEqual(1, self.other.remove(others))
            self.assertEqual((id, LOST), self.node.link_event())
            self.assertDropped(self.other.nid << 16 | ECHO, 0x2102)
            others = self.other.add(Route((self.other.ip, 4100), (self.node.ip, 4100), self.node.all_cpids, TCP))
            self.assertEqual((id, UP), self.node.link_event())
            self.assertEqual(1, self.node.echo(self.other.nid))
        self.node.clear()
        self.assertHoldsNoMoreThan({**before, "threads": before["threads"] + 1})

    def test_sctp_works_or_is_refused(self):
        try:
            socket.socket(socket.AF_INET, socket.SOCK_SEQPACKET, socket.IPPROTO_SCTP).close()
        except OSError:
            self.assertEqual((3, 0), self.node.register(Route(HERE, ("127.0.0.1", 4201), FIRST, SCTP))[:2])
        else:
            self.join(SCTP)
            self.assertEveryPayloadSizeReturns()

    def test_the_longest_prefix_wins_and_routes_of_one_gateway_live_on_their_own(self):
        (wide, _), (narrow, id) = self.udp(0x13FFFFFF), self.udp(FIRST)
        for _ in range(2):
            self.assertGoesOut(narrow, FIRST)
            self.assertGoesOut(wide, SECOND)
            self.assertEqual(1, self.node.remove(id))
            self.assertGoesOut(wide, FIRST)
            id = self.node.watch(self.node.add(Route(HERE, narrow.getsockname(), FIRST | 0xFFFF)))
        self.assertDropped(0x14010700, 0x2103)

    def test_only_whole_messages_of_known_peers_enter(self):
        peer, _ = self.udp(FIRST)
        stranger = self.peer()
        for _ in range(30):
            stranger.sendto(message(ID, self.node.address, FIRST, b"stranger"), HERE)
        for bad in (b"", b"short", message(ID, self.node.address, FIRST, b"lies", length=900),
                    message(AASYSCOM_KERNELGW_EXIT_MSG, self.node.nid << 16 | AASYSCOM_KERNELGW_CPID, FIRST),
                    message(AASYSCOM_EU_SHUTDOWN_MSG, self.node.nid << 16 | AASYSCOM_KERNELGW_CPID, FIRST),
                    b"\0\x85" + message(0, self.node.nid << 16 | 0xFF01, FIRST, bytes(4) + b"U10110000:O13010000\0")[2:]):
            peer.sendto(bad, HERE)
        peer.sendto(message(ID, self.node.address, FIRST, b"good"), HERE)
        self.assertArrives(b"good")
        self.assertIsNone(self.node.receive(STATUS_IND, 0.2))
        self.assertGoesOut(peer, FIRST)

    def test_each_route_without_header_has_its_own_addresses(self):
        for address in (FIRST, SECOND):
            peer, _ = self.udp(address, retain=0, local_sic=self.node.address, message_id=ID)
            self.node.send(address, 0x2222, b"bare")
            self.assertEqual(b"bare", peer.recv(100))
            for data in (bytes(65393), b"", b"raw"):
                peer.sendto(data, HERE)
            self.assertArrives(b"", address)
            self.assertArrives(b"raw", address)
        self.assertEqual(9, self.node.register(Route(HERE, ("127.0.0.1", 4201), THIRD))[0])

    def test_a_tcp_server_cuts_the_stream_and_takes_only_its_peer(self):
        id = self.node.add(Route(HERE, ("127.0.0.2", 1), FIRST | 0xFFFF, TCP, tail=tcp_tail(SERVER, ip_only=1)))
        self.assertEqual(0, self.node.supervise(id))

        def connect(address):
            stream = self.peer(address, kind=socket.SOCK_STREAM)
            stream.connect(HERE)
            return stream

        for stranger in [connect("127.0.0.3") for _ in range(12)]:
            self.assertEqual(b"", stranger.recv(1))
        old, data = connect("127.0.0.2"), message(ID, self.node.address, FIRST, b"x" * 40) * 3
        old.sendall(data[:-20])
        self.assertEqual((id, UP), self.node.link_event())
        self.assertArrives(b"x" * 40)
        self.assertArrives(b"x" * 40)
        old.sendall(data[-20:])
        self.assertArrives(b"x" * 40)
        new = connect("127.0.0.2")
        self.assertEqual((b"", (id, UP)), (old.recv(1), self.node.link_event()))
        self.assertGoesOut(new, FIRST)
        new.sendall(message(ID, self.node.address, FIRST, length=5))
        self.assertEqual((b"", (id, LOST)), (new.recv(1), self.node.link_event()))

    def test_ipv6(self):
        datagrams, listener = self.peer("::1"), self.peer("::1", kind=socket.SOCK_STREAM)
        listener.listen()
        self.node.watch(self.node.add(Route(("::1", 4200), datagrams.getsockname()[:2], FIRST | 0xFFFF)))
        self.node.watch(self.node.add(Route(("::", 0), listener.getsockname()[:2], SECOND | 0xFFFF, TCP, tail=tcp_tail(CLIENT))))
        datagrams.connect(("::1", 4200))
        for peer, address in ((datagrams, FIRST), (self.accept(listener), SECOND)):
            self.assertGoesOut(peer, address)
            peer.send(message(ID, self.node.address, address, b"in"))
            self.assertArrives(b"in", address)

    def test_tcp_without_header_keeps_its_addresses_from_one_connection_to_the_next(self):
        listener = self.listener()
        id = self.node.watch(self.node.add(Route(HERE, listener.getsockname(), FIRST, TCP, 0, self.node.address, ID,
                                                 tcp_tail(CLIENT, position=0xFFFFFFFF))))
        for _ in range(2):
            with self.accept(listener) as stream:
                self.node.send(FIRST, 0x2222, b"bare")
                self.assertEqual(b"bare", read(stream, 4))
                stream.sendall(data := os.urandom(150000))
                while data:
                    arrived = self.node.receive(ID)
                    self.assertEqual((FIRST, data[:len(arrived.payload)]), (arrived.sender, arrived.payload))
                    data = data[len(arrived.payload):]
            self.assertEqual([(id, LOST), (id, UP)], [self.node.link_event(), self.node.link_event()])

    def test_tcp_clients_of_one_gateway_do_not_disturb_each_other(self):
        steady, absent = self.listener(), self.peer(kind=socket.SOCK_STREAM)
        self.node.watch(self.node.add(self.client_route(steady, FIRST)))
        stream = self.accept(steady)
        # Two routes share one connection. The first route is removed while its connection attempts fail.
        first, heir = (self.node.add(self.client_route(absent, address)) for address in (SECOND, THIRD))
        self.assertTrue(wait_for(lambda: self.node.supervise(heir) == 0 and self.node.receive(STATUS_IND, 0.05)),
                        "no failed attempt was reported")
        self.assertEqual(1, self.node.remove(first))
        absent.listen()
        self.node.watch(heir)
        self.assertGoesOut(self.accept(absent), THIRD)
        self.assertGoesOut(stream, FIRST)

    def test_a_peer_that_does_not_read_costs_only_its_own_messages(self):
        slow, (other, _) = self.listener(), self.udp(SECOND)
        slow.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 65536)
        self.node.watch(self.node.add(self.client_route(slow, FIRST)))
        stream, sent = self.accept(slow), 0

        def lost():
            return sum(drop.id == 0x2104 and drop.minor == errno.ENOBUFS for drop in self.node.drops())

        while not lost():
            self.node.burst(FIRST, 0x2104, 10, 60000)
            self.assertGoesOut(other, SECOND)
            sent += 10
            self.assertLess(sent, 1000)
        for number in range(sent - lost()):
            self.assertEqual(message(0x2104, FIRST, 0, words(number % 10), length=60016)[12:], read(stream, 60016)[12:20])

    def test_bad_requests_get_their_status_and_leave_other_routes_alone(self):
        peer, id = self.udp(FIRST)
        good = Route(HERE, ("127.0.0.1", 4201), SECOND | 0xFFFF)
        for status, change in ((8, {"local_sic": 0}), (8, {"protocol": UDPCP}), (8, {"remote": ("127.0.0.1", 1, 3)}),
                               (8, {"retain": 0}), (8, {"protocol": TCP, "tail": b"abc"}), (3, {"protocol": 9}),
                               (14, {"remote": ("1.2.3", 1)}), (14, {"local": ("127.0.0.1", 65536)}), (14, {"local": ("fd00::9", 1)}),
                               (9, {"remote_sic": FIRST}), (3, {"local": self.peer().getsockname()}), (3, {"local": ("192.0.2.1", 1)})):
            with self.subTest(change):
                self.assertEqual((status, 0), self.node.register(dataclasses.replace(good, **change))[:2])
        lying = good.request()[:136] + words(0xFFFFFFF0, 0)
        for request, payload, size, at in ((REG_EXT, bytes(4), 156, 136), (REG_EXT, lying, 156, 136), (REG_LPM, b"", 160, 140),
                                           (AASYSCOM_GW_DEREG_REQ_MSG, b"", 8, 4), (LIST, bytes(4), 188, 8),
                                           (AASYSCOM_GW_ROUTE_SUPERVISION_REQ_MSG, bytes(8), 16, 12)):
            self.assertEqual(bytes(at) + words(8) + bytes(size - at - 4), self.node.ask(KERNEL_GATEWAY, request, payload))
        self.assertEqual((0x1234, 8), unpack(self.node.ask(KERNEL_GATEWAY, AASYSCOM_GW_DEREG_REQ_MSG, words(0x1234))))
        self.assertEqual(2, self.node.supervise(0xFFABCDEF))
        for payload in (b"", words(id)):
            self.node.send(KERNEL_GATEWAY, AASYSCOM_KERNELGW_RECONNECT_MSG, payload)
        self.assertEqual([id], [route.id for route in self.node.routes()])
        self.assertGoesOut(peer, FIRST)
        for reason in ("Invalid IP version 3", r"IP port \(65536\)"):  # the warnings must name this gateway
            self.assertTrue(wait_for(lambda: re.search(f"WRN/QOX/AaSysComKernelGw, .*{reason}", log())))

    def test_a_peer_out_of_reach_causes_one_warning(self):
        self.node.parameter(0x3F0041, 1)
        self.addCleanup(self.node.parameter, 0x3F0041, 0)
        self.node.add(Route(("0.0.0.0", 0), ("192.0.2.77", 1), FIRST | 0xFFFF, TCP, tail=tcp_tail(CLIENT)))
        attempts = lambda level: len(re.findall(rf" {level}/.*192.0.2.77.*Failed to connect", log()))
        self.assertTrue(wait_for(lambda: attempts("DBG") > 3))
        self.assertEqual(1, attempts("WRN"))

    def test_the_debug_log_follows_the_kernel(self):
        self.node.parameter(0x3F0041, 1)
        self.addCleanup(self.node.parameter, 0x3F0041, 0)
        self.node.remove(self.udp(THIRD)[1])
        for line in ("name=U10110000 oldname= flags=0", "0: Gateway bound", "Event: route added (0x80)", "Event: route removed (0x81)"):
            self.assertTrue(wait_for(lambda: line in log()), line)

    def test_damaged_events_are_dropped(self):
        peer, _ = self.udp(FIRST)
        self.node.parameter(0x3F0041, 1)
        self.addCleanup(self.node.parameter, 0x3F0041, 0)
        kernel = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
        self.addCleanup(kernel.close)
        kernel.connect(os.environ["QOX_SYSCOM_NET"] + "/1011.ff01")
        address = struct.pack("=H", socket.AF_INET6) + bytes(14)
        for type in (0x82, 0x83, 0x84, 0x85, AASYSCOM_KERNELGW_EXIT_MSG):
            for name in (b"U10110000", b"U10110000:_" + b"x" * 9, b"U", b"U10210000:O13010000"):
                event = struct.pack(">H18x20s", type, name)
                for data in (event[:2], event[:39], event, event + bytes(24), event + b"\xff\xff" + address, event + b"\xff\xff" + address * 3):
                    kernel.send(data)
        self.udp(SECOND)
        self.assertGoesOut(peer, FIRST)

    def test_a_long_list_comes_in_frames(self):
        ids = [self.node.add(Route(HERE, ("127.0.0.1", 5000 + n), 0x2000FFFF + (n << 16), prefix=16)) for n in range(301)]
        self.assertEqual([((7, 1, 0, 300, 0, 0), 188 + 164 * 300), ((7, 1, 0, 1, 0, 1), 188 + 164)],
                         [(unpack(frame[:24]), len(frame)) for frame in self.node.frames()])
        self.assertEqual(ids, [route.id for route in self.node.routes()])
        self.assertEqual(words(7, 0, 0, 301, 0, 1) + bytes(164), self.node.ask(KERNEL_GATEWAY, LIST, words(7, 0)))
        self.node.watch(ids[-1])
        self.assertEqual((0, []), (self.node.remove_all(), self.node.routes()))
        self.peer(*HERE)

    def test_shell_and_snapshot_show_both_views(self):
        peer, id = self.udp(FIRST)
        self.assertTrue(wait_for(lambda: "1301/16 U10110000:O13010000" in self.node.shell("aasyscomkernelgw -c")))
        name = "runtime_syscomSocketInfo.log.xz"
        for text in (self.node.shell("aasyscomkernelgw -r"), lzma.decompress(snapshot(name)[name]).decode()):
            self.assertIn(f"{id:#X}  0X1011FFFF  0X1301FFFF  127.0.0.1   4200   127.0.0.1   {peer.getsockname()[1]}  UDP       YES     0000", text)
            self.assertRegex(text, r"(?s)cat /proc/net/syscom\s+1011\..*cat /proc/net/syscom_gw\s+U10110000 UDP.*cat /proc/net/syscom_route")
        self.assertIn("Printed to the system log.", self.node.shell("aasyscomkernelgw -s"))
        self.assertTrue(wait_for(lambda: f"RouteId:{id:#X} LSic:0X1011FFFF" in log()))


if __name__ == "__main__":
    run(nodes=2, apart=True)
