"""Log output by SysCom to a missing node. Links and gateways log the loss; these lines must not cause more losses."""
import os, socket, struct, threading, time

os.environ["QOX_SETTINGS"] = "qox.service.aasyscom.socketlink.sending_in_eu_context=0"
from support.gateway import TCP, UDPCP, GatewayCase, Route, message
from support.ids import *
from support.node import Application, await_output, run, text, wait_for

CONTROLS_SET, DUMP = str(AASYSLOG_CONTROLS_SET_REQ_MSG), AASYSLOG_PRINT_DUMP_IND_MSG
SYSCOM, NOWHERE = 3, 0x77770601
OWN = ("127.0.0.1", 4021)


def log():
    return text(f"{os.environ['QOX_NODE']}/ram/startup_DEFAULT.log")


def setUpModule():
    await_output()


class Output(GatewayCase):
    def print_lines(self, name, *orders):
        Application("printing", *orders, "many", name, "1", "30", "20000").end(30)
        self.assertTrue(wait_for(lambda: f"{name} t0 n30" in log(), 20))

    def assertDoesNotFeedItself(self, name, complaint):
        settings = struct.pack("III4sII", 1, 1, SYSCOM, bytes(4), 0, NOWHERE).hex()
        self.print_lines(name, "send", CONTROLS_SET, settings)
        self.print_lines(f"{name}2")  # meanwhile, one complaint could cause many others
        self.assertLess(log().count(complaint), 3)

    def assertIsDropped(self, id):
        self.assertTrue(wait_for(lambda: id in [drop.id for drop in self.node.drops()], 20))

    def test_over_the_link(self):
        self.assertDoesNotFeedItself("link", "dropping message, msgId=0x976")
        self.assertIsDropped(DUMP)

    def test_over_the_link_to_a_slow_node(self):
        path = f"{os.environ['QOX_SYSCOM_NET']}/{NOWHERE >> 16:04x}.{NOWHERE & 0xFFFF:04x}"
        slow = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
        slow.bind(path)
        self.addCleanup(os.unlink, path)
        for _ in range(4):  # several senders, because one alone cannot fill the socket
            with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as sender, self.assertRaises(BlockingIOError):
                sender.setblocking(False)
                while True:
                    sender.sendto(b"x", path)

        def read():
            while slow.recv(70000):
                time.sleep(0.02)

        threading.Thread(target=read, daemon=True).start()
        self.assertDoesNotFeedItself("slow", "Finally sent a message")

    def test_over_a_gateway(self):
        self.node.add(Route(OWN, ("127.0.0.1", 9), NOWHERE, UDPCP))
        self.assertDoesNotFeedItself("gateway", "Resending message")
        self.assertIsDropped(DUMP)

    def test_over_a_gateway_whose_peer_does_not_connect(self):
        self.node.add(Route(OWN, ("127.0.0.1", 9), NOWHERE, TCP))
        self.assertDoesNotFeedItself("uncalled", "Peer is not connected")

    def test_two_gateways_that_route_to_each_other(self):
        other = self.peer()
        self.node.add(Route(OWN, other.getsockname(), 0xFFFFFFFF))
        self.node.hop(NOWHERE)
        for id in (*[DUMP] * 20, DUMP + 1):
            other.sendto(message(id, NOWHERE, 0x13010601), OWN)
        self.assertIsDropped(DUMP + 1)
        self.print_lines("refused")
        self.assertLess(log().count("would go back"), 3)


run()
