"""The message broker between applications of a real node."""
import os, signal, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import Application, log, run, wait_for


class Broker(unittest.TestCase):
    def comes_and_goes(self):
        application = Application("broker", "online")
        self.assertEqual((["1", "1"], 0), application.end())
        return wait_for(lambda: f"Removed EE ( pid = {application.pid}" in log(), 5)

    def test_the_global_zone_works_on_a_single_node(self):
        # On a busy machine one may have ended before the daemon has taken note of it.
        self.assertTrue(any(self.comes_and_goes() for _ in range(10)))
        self.assertNotIn("doesn't exist", log())  # its threads were expected to end

    def test_publications_reach_other_applications_in_both_zones(self):
        for zone in ("1", "15"):
            id = "0x70" + zone
            publisher = Application("broker", "online", "publish", id, "2", zone, "kept", "stay")
            self.assertEqual(("1 1", "ready"), (publisher.line(), publisher.line()))
            subscriber = Application("broker", "online", "subscribe", id, "0", zone, "receive", "2")
            self.assertEqual(("1 1", "kept"), (subscriber.line(), subscriber.line()))
            second = Application("broker", "online", "publish", id, "2", zone, "new")
            self.assertEqual((["new"], 0), subscriber.end())
            self.assertEqual(0, second.end()[1])
            os.kill(publisher.pid, signal.SIGTERM)
            publisher.end()


run()
