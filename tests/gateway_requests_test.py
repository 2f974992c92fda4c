"""The IP gateway's requests and its shell command, also with bad input."""
import os, struct, time
from dataclasses import replace

from support.courier import unpack, words
from support.gateway_udp import *
from support.ids import *
from support.node import log, run, wait_for


class Requests(Case):
    def test_the_oldest_request_with_a_port_in_the_upper_half(self):
        def request(local_sic=0x1011FFFF, address=b"127.0.0.1", protocol=UDP):
            return struct.pack("=2I16sI16s5I", local_sic, FAR, address, 4055 << 16, b"127.0.0.1", 4056 << 16, protocol, 1, 0, 77)

        for status in (0, 7):
            self.assertEqual(request() + words(status, 1, 4055 << 16), self.node.ask(GATEWAY, AASYSCOM_GW_REG_REQ_MSG, request()))
        self.assertRaises(OSError, self.peer, HOST, 4055)
        for status, change in ((4, {"protocol": 9}), (8, {"local_sic": 0x10110000}), (6, {"address": b"1.2.3"}), (6, {"address": b"1" * 16})):
            self.assertEqual((status, 0, 4055), unpack(self.node.ask(GATEWAY, AASYSCOM_GW_REG_REQ_MSG, request(**change))[64:]))
        self.assertEqual(words(4, 0), self.node.ask(GATEWAY, AASYSCOM_GW_REG_TCP_REQ_MSG, request() + tcp_tail()[:20])[84:])

    def test_an_sctp_route_needs_a_kernel_that_has_it(self):
        status = self.node.register(Route(OWN, (HOST, 5000), FAR, SCTP))[0]
        self.assertEqual(0 if os.path.exists("/proc/net/sctp") else 5, status)
        self.node.add(Route(OWN, (HOST, 5000), 0x1302FFFF))

    def test_wrong_registrations_are_refused(self):
        first = Route(OWN, (HOST, 5000), FAR)
        self.node.add(first)
        other = replace(first, remote_sic=0x1302FFFF)
        for status, route in ((8, replace(other, remote=(HOST, 70000))), (17, replace(other, remote=(HOST, 1, 3))),
                              (8, replace(other, prefix=33)), (8, replace(other, retain=0)), (9, replace(first, remote=(HOST, 5001))),
                              (12, replace(other, protocol=UDPCP)), (5, replace(other, local=self.peer().getsockname())),
                              (8, replace(other, protocol=TCP, tail=bytes(4)))):
            with self.subTest(route):
                self.assertEqual((status, 0, route.local[1]), self.node.register(route))
        self.assertEqual(1, len(self.node.routes()))
        request = replace(other, tail=b"tail", prefix=16).request()
        self.assertEqual(request[:140] + words(0, 2, 4011) + request[140:], self.node.ask(GATEWAY, REG_LPM, request))
        self.assertEqual([2, 8, 2, 8], [self.node.supervise(9), self.node.supervise(0), self.node.supervise_default(OWN, 1),
                                        self.node.supervise_default(OWN, 1, protocol=UDP)])

    def test_a_repeated_request_for_any_local_port_returns_the_same_route(self):
        first = Route((HOST, 0), (HOST, 5000), FAR)
        id = self.node.add(first)
        for expected, route in (((7, id), first), ((9, 0), replace(first, remote=(HOST, 5001))),
                                ((9, 0), replace(first, local=("127.0.0.2", 0))), ((9, 0), replace(first, local=OWN))):
            with self.subTest(route):
                self.assertEqual(expected, self.node.register(route)[:2])

    def test_long_lists(self):
        node = self.node
        add = lambda i: self.assertEqual(0, node.register(Route(OWN, (HOST, 5000 + i), (0x2001 + i + i // 254 * 2) << 16 | 0xFFFF))[0])
        for i in range(399):
            add(i)
        node.add_default(("0.0.0.0", 4020), 1), node.add_default((HOST, 4021), 2)
        frames = [node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, words(0xF00F, 1)),
                  node.receive(AASYSCOM_GW_ROUTE_INFO_EXT_REPLY_MSG).payload]
        self.assertEqual([(0xF00F, 1, 0, 398, 0, 0), (0xF00F, 1, 0, 1, 2, 1)], [unpack(frame[:24]) for frame in frames])
        listed = node.routes()
        self.assertEqual(entries(frames[0]) + entries(frames[1]), listed)
        self.assertEqual([*range(1, 400), 0, 0], [entry.id for entry in listed])
        self.assertEqual([(HOST, 4021), ("0.0.0.0", 4020)], [entry.local for entry in listed[399:]])
        self.assertEqual(1, len({entry.fd for entry in listed[:399]}))
        self.assertEqual(words(5, 0, 0, 399, 2) + bytes(72), node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_REQ_MSG, words(5, 0)))
        self.assertEqual([HOST, ""], [node.caller.order("address", nid) for nid in (0x2002, 0x1999)])

        for i in range(399, 907):
            add(i)
        self.assertEqual(20 + 72 * 909, len(node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_REQ_MSG, words(5, 1))))
        add(907)
        self.assertEqual(words(5, 1, 15, 0, 0) + bytes(72), node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_REQ_MSG, words(5, 1)))
        began = time.monotonic()
        self.assertEqual(0, node.clear())
        self.assertGreaterEqual(time.monotonic() - began, 0.25)
        self.assertEqual(words(5, 1, 0, 0, 0, 1) + bytes(164), node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, words(5, 1)))

    def test_statistics(self):
        node, (peer, _) = self.node, self.route()
        count = lambda name: unpack(node.ask(GATEWAY, AASYSCOM_GW_STATS_GET_REQ_MSG, f"qox.aasyscom.gw.msg.{name}\0".encode()))[0]
        node.parameter(0x10074, 1)
        self.addCleanup(node.parameter, 0x10074, 0)
        node.send(GATEWAY, AASYSCOM_GW_STATS_REQ_MSG, words(1))
        node.hop(0x1302FFFF)
        for receiver in (FAR_USER, FAR_USER, 0x13020700):
            node.send(receiver, 1)
        self.assertEqual([2, 2, 1, 1], [count(name) for name in ("sentUDP", "output", "noRoute", "deliveryFailed")])
        self.assertNothingCameBefore(peer)
        self.assertEqual([1, 1, 0], [count(name) for name in ("receivedUDP", "input", "unknown")])
        name = b"qox.aasyscom.gw.api.registration\0"
        self.route(0x1303FFFF, (HOST, 4012))
        longest = lambda: struct.unpack("=4Q", node.ask(GATEWAY, AASYSCOM_GW_STATS_GETMEASUREMENTS_REQ_MSG, name))[2]
        self.assertGreater(longest(), 0)
        node.send(GATEWAY, AASYSCOM_GW_STATS_RESET_REQ_MSG, name)
        self.assertEqual(0, longest())
        node.send(GATEWAY, AASYSCOM_GW_STATS_REQ_MSG, words(0))
        self.assertEqual(0, count("sentUDP"))

    def test_the_shell_command(self):
        self.node.add(Route(OWN, ("192.168.100.200", 80), FAR, message_id=0x22))
        self.node.add_default((HOST, 4012), 0x33)
        fd, receiver = self.node.routes()[0].fd, self.node.address
        self.assertEqual(["ID   FD   LSIC        RSIC        LIP         LPORT  RIP              RPORT   PROTOCOL  RETAIN  MSGID ",
                          "---  ---  ----------  ----------  ----------  -----  ---------------  -----   --------  ------  ------",
                          f"1    {fd:<3}  0x1011FFFF  0x1301FFFF  127.0.0.1   04011  192.168.100.200  00080   UDP       YES     0x0022",
                          "PORT   DESTINATION SICAD  MSGID", "-----  -----------------  ------", f"4012   0x{receiver:<15X}  0x0033"],
                         self.node.shell("aasyscomgw -r").splitlines()[1:])
        self.assertEqual(["Printouts will be redirected to SysLog.", "Printed to the system log.", "Printouts will be redirected to console."],
                         [self.node.shell(f"aasyscomgw -{option}").strip() for option in "trt"])
        self.assertTrue(wait_for(lambda: f"Port:4012 DestinationSic:0x{receiver:X} MsgID:0x33" in log()))


class BadInput(Case):
    def test_short_requests_and_wrong_tail_lengths(self):
        for id, size, status_at in ((AASYSCOM_GW_REG_REQ_MSG, 76, 64), (AASYSCOM_GW_REG_TCP_REQ_MSG, 92, 84),
                                    (AASYSCOM_GW_REG_EXT_REQ_MSG, 156, 136), (AASYSCOM_GW_REG_LPM_REQ_MSG, 160, 140),
                                    (AASYSCOM_GW_REG_DEF_ROUTE_REQ_MSG, 40, 32),
                                    (AASYSCOM_GW_REG_DEF_ROUTE_EXT_REQ_MSG, 84, 68), (AASYSCOM_GW_ROUTE_INFO_REQ_MSG, 92, 8),
                                    (AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, 188, 8),
                                    (AASYSCOM_GW_ROUTE_SUPERVISION_REQ_MSG, 16, 12),
                                    (AASYSCOM_GW_DEF_ROUTE_SUPERVISION_REQ_MSG, 8, 4), (AASYSCOM_GW_DEREG_REQ_MSG, 8, 4)):
            with self.subTest(hex(id)):
                self.assertEqual((bytes(status_at) + words(8)).ljust(size, b"\0"), self.node.ask(GATEWAY, id, b"\1\1\1"))
        for tail in (5, 0xFFFFFFF0):
            request = Route(OWN, OWN, FAR).request()[:136] + words(tail, 0)
            self.assertEqual(bytes(136) + words(8) + bytes(16), self.node.ask(GATEWAY, REG_EXT, request))
        self.assertEqual(bytes(4), self.node.ask(GATEWAY, AASYSCOM_GW_STATS_GET_REQ_MSG, b"endless"))

    def test_datagrams_that_are_no_messages(self):
        (peer, _), to = self.route(), self.node.address
        for data in (b"", b"half", message(1, to, FAR_USER, b"x", length=100), message(1, to, FAR_USER, b"x", length=16),
                     message(1, to, FAR_USER, bytes(64), flags=1),
                     message(AASYSCOM_EU_SHUTDOWN_MSG, NODE1_GATEWAY, 0x1011 << 16 | AASYSCOM_EU_SHUTDOWN_CPID)):
            self.assertDrops(MALFORMED, lambda: peer.sendto(data, OWN))
        self.assertDrops(TOO_LONG, lambda: peer.sendto(message(1, to, FAR_USER, bytes(65507 - 16)), OWN))
        self.peer().sendto(message(1, to, FAR_USER), OWN)  # a sender without a route
        for id in (UDPCP_DELIVERY_ERROR_IND, UDPCP_MSG, 0x0514, 0x0BBB, 0x1163, 0x12F4, 0x1F21, 0x7E05, AASYSCOM_GW_CREATE_MSG):
            peer.sendto(message(id, NODE1_GATEWAY, FAR_USER, b"\x10" * 136), OWN)
        self.assertNothingCameBefore(peer)
        self.assertEqual(1, len(self.node.routes()))

    def test_a_route_cannot_create_the_order_that_ends_a_thread(self):
        peer, _ = self.route(FAR_USER, retain=0, local_sic=self.node.address, message_id=AASYSCOM_EU_SHUTDOWN_MSG)
        self.assertDrops(MALFORMED, lambda: peer.sendto(b"", OWN))

    def test_floods_leave_room_in_the_pool(self):
        node, (peer, _) = self.node, self.route()
        for i in range(200):
            node.register(Route(OWN, (HOST, 5000 + i), (0x2001 + i) << 16 | 0xFFFF))
        before = node.holdings()
        with Courier() as deaf:
            for _ in range(1000):  # short requests with long answers
                peer.sendto(message(AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG, NODE1_GATEWAY, deaf.address, words(0, 1)), OWN)
                if _ % 20 == 0:
                    node.ask(GATEWAY, AASYSCOM_GW_ROUTE_INFO_REQ_MSG, words(0, 0))
            for _ in range(300):
                peer.sendto(message(1, deaf.address, FAR_USER, bytes(60000)), OWN)
                node.call("pool")
            self.assertTrue(60 < node.call("pool") < 90, node.call("pool"))
        self.assertHoldsNoMoreThan(before)
        self.assertNothingCameBefore(peer)


run()
