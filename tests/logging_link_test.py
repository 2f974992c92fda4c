"""Log output by SysCom in a node whose link has a sending EU: its complaints are made in another thread."""
import os, struct, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
os.environ["QOX_SETTINGS"] = "qox.service.aasyscom.socketlink.sending_in_eu_context=0"
from node import Application, run, text, wait_for

CONTROLS_SET, SYSCOM, NOWHERE = "0x85B", 3, 0x77770601


class Output(unittest.TestCase):
    def test_output_to_an_absent_node_does_not_feed_itself(self):
        def log():
            return text(f"{os.environ['QOX_NODE']}/ram/startup_DEFAULT.log")

        settings = struct.pack("III4sII", 1, 1, SYSCOM, bytes(4), 0, NOWHERE).hex()
        Application("printing", "send", CONTROLS_SET, settings, "many", "lost", "1", "30", "20000").end(30)
        self.assertTrue(wait_for(lambda: "lost t0 n30" in log() and "dropping message" in log(), 20))
        self.assertLess(log().count("dropping message, msgId=0x976"), 3)


run()
