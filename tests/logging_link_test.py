"""Log output by SysCom to a node that is not there. The link and the gateway complain of it in threads of their own."""
import os, struct, sys

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
os.environ["QOX_SETTINGS"] = "qox.service.aasyscom.socketlink.sending_in_eu_context=0"
from gateway import UDPCP, GatewayCase, Route
from node import Application, run, text, wait_for

CONTROLS_SET, DUMP, SYSCOM, NOWHERE = "0x85B", 0x976, 3, 0x77770601


class Output(GatewayCase):
    def assertDoesNotFeedItself(self, name, complaint):
        def log():
            return text(f"{os.environ['QOX_NODE']}/ram/startup_DEFAULT.log")

        settings = struct.pack("III4sII", 1, 1, SYSCOM, bytes(4), 0, NOWHERE).hex()
        Application("printing", "send", CONTROLS_SET, settings, "many", name, "1", "30", "20000").end(30)
        self.assertTrue(wait_for(lambda: f"{name} t0 n30" in log() and DUMP in [drop.id for drop in self.node.drops()], 20))
        self.assertLess(log().count(complaint), 3)

    def test_over_the_link(self):
        self.assertDoesNotFeedItself("link", "dropping message, msgId=0x976")

    def test_over_a_gateway(self):
        self.node.add(Route(("127.0.0.1", 4021), ("127.0.0.1", 9), NOWHERE, UDPCP))
        self.assertDoesNotFeedItself("gateway", "Resending message")


run()
