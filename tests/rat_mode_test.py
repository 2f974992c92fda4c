"""The time services of a node that shares its board: another node sets zone and CDMA mode, and this node applies them."""
import os, sys, unittest

from support import node
from support.clocks import Clocks
from support.courier import dialogue, words

os.environ["QOX_SETTINGS"] = "sys.qox.rat.mode.enabled=1"
MODE = "/run/AaCdmaTimeMode"


class RatMode(unittest.TestCase):
    def test_another_node_sets_zone_and_cdma_mode(self):
        clocks = dialogue(self, Clocks)
        for zone, offset in (("Asia/Kolkata", 330), ("Etc/GMT+2", -120)):
            os.symlink(f"/usr/share/zoneinfo/{zone}", "/etc/new")
            os.rename("/etc/new", "/etc/localtime")
            self.assertEqual(offset, clocks("zone")[0])
        self.assertEqual([0, 0], clocks("mode", 1))  # no file yet
        for mode, known in ((1, 1), (0, 0), (7, 0), (1, 1)):
            with open(MODE, "wb") as file:
                file.write(words(mode))
            self.assertEqual([0, known], clocks("mode", 0), mode)


if __name__ == "__main__":
    node.run()
