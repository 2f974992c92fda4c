"""Time zones. A zone made for this test has a real daylight-saving change."""
import glob, itertools, os, subprocess, time, unittest

from support import node
from support.clocks import Clocks
from support.courier import dialogue, unpack
from support.node import wait_for


def date(form):
    return subprocess.check_output(["env", "-u", "TZ", "date", "+" + form], text=True).strip()


def block():
    with open(glob.glob("/dev/shm/*AASYSTIME_TIMEZONE_INFO*node1")[0], "rb") as file:
        return file.read()


class Zones(unittest.TestCase):
    def setUp(self):
        self.clocks = dialogue(self, Clocks)

    def test_an_offset_holds_for_every_program(self):
        other = dialogue(self, Clocks)
        for offset, shown in ((-720, "-1200"), (840, "+1400"), (-90, "-0130"), (0, "+0000"), (330, "+0530")):
            self.assertEqual(0, self.clocks("offset", offset))
            self.assertEqual((shown, [offset, 0]), (date("%z"), other("zone")[:2]))
        self.assertEqual([2, 2], [self.clocks("offset", offset) for offset in (-721, 841)])
        self.assertTrue(wait_for(lambda: other("local") == list(map(int, date("%Y %m %d %H %M").split()))))

    def test_a_name_must_be_that_of_a_zone(self):
        self.assertEqual(0, self.clocks("name", "Asia/Kolkata"))
        for name in ("UTC;touch${IFS}/run/hit", "../../../etc/passwd", "/etc/passwd", "-V", "localtime", "", "No/Where", "Europe"):
            self.assertEqual(1, self.clocks("name", name), name)
        self.assertEqual(("+0530", [330, 0, 0]), (date("%z"), self.clocks("zone")))
        self.assertEqual(1, self.clocks("name", "A" * 100))

    def test_an_application_with_a_zone_of_its_own_leaves_the_nodes_alone(self):
        self.assertEqual(0, self.clocks("offset", 90))
        self.assertEqual([90, 90], [clocks("zone")[0] for clocks in (dialogue(self, Clocks, "env", "TZ=EST5"), self.clocks)])

    def test_the_offset_of_summer_time_is_that_of_the_nodes_zone(self):
        former, other = self.clocks, dialogue(self, Clocks, "env", "TZ=EST5")
        self.assertEqual((0, 0), (former("offset", 330), other("zone")[1]))
        subprocess.run(["/usr/sbin/zic", "-d", "/usr/share/zoneinfo", "-"], text=True, check=True,
                       input="Rule ES 2000 max - Jan 1 0:00 0:30 D\nRule ES 2000 max - Dec 31 24:00 0 S\nZone Ever 1:30 ES T%sT\n")
        setter = dialogue(self, Clocks)
        self.assertEqual(0, setter("name", "Ever"))
        self.assertEqual([[120, 30]] * 3, [clocks("zone")[:2] for clocks in (former, other, setter)])

    def set_zone_that_changes_soon(self):
        """Returns the time of the change. Tries again if a loaded machine set the zone too late."""
        rule = lambda at, save: time.strftime(f"Rule TS %Y only - %b %d %H:%M:%Su {save}\n", time.gmtime(at))
        for attempt in itertools.count(1):
            begin, name = int(time.time()) + 3 * attempt, f"Soon{attempt}"
            source = "Rule TS 2000 only - Jan 1 0:00 0 S\n" + rule(begin, "1:00 D") + rule(begin + 86400, "0 S")
            subprocess.run(["/usr/sbin/zic", "-d", "/usr/share/zoneinfo", "-"], text=True, check=True,
                           input=source + f"Zone {name} 1:00 TS T%sT\n")
            seen = (self.clocks("name", name), self.clocks("zone"), date("%z"))
            if time.time() < begin:
                self.assertEqual((0, [60, 0, 0], "+0100"), seen)
                return begin

    def test_summer_time_comes_and_its_end_is_awaited(self):
        begin = self.set_zone_that_changes_soon()
        time.sleep(max(0, begin - time.time() - 1))
        self.assertTrue(wait_for(lambda: self.clocks("zone") == [120, 60, 1]))
        self.assertEqual((True, "+0200"), (time.time() >= begin, date("%z")))
        self.assertTrue(wait_for(lambda: unpack(block()[:24]) == time.gmtime(begin + 86399)[:6]))

    def test_an_offset_ends_the_wait_for_the_next_change(self):
        self.assertEqual(0, self.clocks("name", "Europe/Helsinki"))
        self.assertTrue(wait_for(lambda: unpack(block()[32:36]) == (1,)))
        self.assertEqual(0, dialogue(self, Clocks)("offset", 90))
        self.assertEqual((0, 2), unpack(block()[28:36]))

    def test_the_node_follows_etc_localtime_when_another_program_sets_it(self):
        other = dialogue(self, Clocks)
        self.set_zone_that_changes_soon()
        self.clocks.kill()
        self.assertTrue(wait_for(lambda: other("zone")[0] == 120, 30))
        os.symlink("/usr/share/zoneinfo/Asia/Kolkata", "/etc/new")
        os.rename("/etc/new", "/etc/localtime")
        self.assertTrue(wait_for(lambda: other("zone")[0] == 330, 30))


if __name__ == "__main__":
    node.run()
