"""CDMA time, the frame clock between two nodes, and frame timers."""
import calendar, glob, os, signal, struct, subprocess, time, unittest

from support import node, shell
from support.clocks import Clocks, own_sbin
from support.courier import LOCAL, Courier, dialogue, unpack, words
from support.ids import *
from support.node import log, text, wait_for

BCN_TASK, SYNC_TASK = LOCAL | AASYSTIME_BCN_CPID, LOCAL | AASYSTIME_BTS_SYNC_CPID
UTC = (2028, 2, 29, 23, 59, 59, 990)


def block_file(number=1):
    return glob.glob(f"/dev/shm/*AASYSTIME_BTS_TIME_SYNC_BCN*node{number}")[0]


def block(number=1):
    with open(block_file(number), "rb") as file:
        return file.read()


class Seal(unittest.TestCase):
    def test_nothing_in_a_node_may_set_the_clock(self):
        for enter in ([], ["/run/node2/enter"]):
            bounds = subprocess.check_output([*enter, "grep", "CapBnd", "/proc/self/status"]).split()[1]
            self.assertFalse(int(bounds, 16) >> 25 & 1)


class Frames(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        """A master counts as receiving frames only if it has never been synchronised itself. So it has to set and
        poll another node before the tests synchronise it."""
        node2 = "/run/node2/enter"
        with Clocks() as clocks, Courier() as courier, Clocks(node2) as other:
            clocks("task", "sync")
            assert wait_for(lambda: courier.number("eu", AASYSTIME_BTS_SYNC_CPID), 20)
            status = lambda sync=0, nid=0x1011: unpack(courier.ask(SYNC_TASK, SYSTEM_TIME_SYNC_REQ_MSG, words(sync, 7, nid)))[0]
            assert status() == 2
            clocks("task", "master")
            assert wait_for(lambda: status() == 0)
            other("task", "bcn"), other("task", "slave")
            assert wait_for(lambda: status(1, 0x1021) == status(0, 0x1021) == 0 and other("bcn")[1], 20)
            assert clocks.end() == other.end() == 0

    def setUp(self):
        self.clocks = dialogue(self, Clocks)

    def start_task(self, clocks, name):
        cpid = {"bcn": BCN_TASK, "sync": SYNC_TASK}[name] & 0xFFFF
        self.assertEqual(0, clocks("task", name))
        with Courier(*clocks.process.args[:-1]) as courier:
            self.assertTrue(wait_for(lambda: courier.number("eu", cpid), 20))

    @staticmethod
    def order(sync, frame, position=0, utc=UTC, zone=0):
        bcn = frame << 24 | position
        return words(sync, bcn >> 32, bcn & 0xFFFFFFFF, *utc, 9, zone) + struct.pack("=Q3I", 77, 0, 1, 5)

    def test_a_node_takes_over_only_valid_times(self):
        courier = dialogue(self, Courier)
        self.start_task(self.clocks, "bcn")
        status = lambda request: unpack(courier.ask(BCN_TASK, SYNC_NODE_REQ_MSG, request))[5]
        self.assertEqual((10**9, 0, 0, 9), unpack(courier.ask(BCN_TASK, SYNC_NODE_REQ_MSG, self.order(0, 0)))[4:])
        for expected, request in ((1, self.order(0, 5, 0xBB8001)), (1, self.order(1, 0)), (1, self.order(2, 5)),
                                  (1, self.order(0, 5)[:64]), (2, self.order(0, 5, utc=(2027, 2, 29, 0, 0, 0, 0))),
                                  (2, self.order(0, 5, utc=(2027, 2, 0, 0, 0, 0, 0)))):
            self.assertEqual(expected, status(request), request.hex())
        self.assertEqual(UTC, unpack(block()[100:128]))

        frame = 5 * 4096 - 100
        with open(block_file(), "r+b") as file:  # as if the last frame task had ended long ago
            file.seek(16)
            file.write(struct.pack("=Q", 1))
        self.assertEqual(0, status(self.order(1, frame)))
        self.assertEqual(0, self.clocks("task", "master"))
        self.assertTrue(wait_for(lambda: frame + 110 < (both := self.clocks("bcn"))[0] == both[1] < frame + 4096, 10))
        self.assertEqual((2028, 3, 1), unpack(block()[100:112]))
        for _ in range(20):  # polls may arrive at a frame's start; they must not change the reference
            self.assertEqual(0, status(self.order(0, 0)))
            self.assertGreater(self.clocks("bcn")[1], frame)
        begin, later = time.monotonic(), self.clocks("bcn")[1] + 700
        # The new frame number must not change the time that was sent with it.
        self.assertEqual(0, status(self.order(1, later)))
        self.assertTrue(wait_for(lambda: later + 2 < self.clocks("bcn")[1] < later + 4096))
        shown = calendar.timegm(unpack(block()[100:124])) - calendar.timegm(UTC)
        self.assertLess(shown, time.monotonic() - begin + 1)
        self.assertEqual(time.gmtime().tm_year,
                         struct.unpack_from("=H", courier.ask(BCN_TASK, AASYSTIME_SLAVE_UTC_GET_REQ_MSG))[0])
        self.assertGreater(int(shell.ask("systime -b"), 16) >> 24, frame)

    def test_the_bcn_follows_the_frame_clock_after_a_stall_and_backwards(self):
        courier, wrap = dialogue(self, Courier), 3 * 4096
        self.start_task(self.clocks, "bcn")
        frame = lambda: struct.unpack("=Q", block()[:8])[0] >> 24
        for task in ("slave", "master"):
            with self.subTest(task), Clocks() as clocks:
                last_frame = block()[16:24]
                self.assertEqual(0, clocks("task", task))
                self.assertTrue(wait_for(lambda: block()[16:24] != last_frame))  # its first frame may set the clock
                courier.ask(BCN_TASK, SYNC_NODE_REQ_MSG, self.order(1, wrap - 100))
                clocks.process.send_signal(signal.SIGSTOP)
                time.sleep(1.3)  # frames continue, and their number wraps around
                clocks.process.send_signal(signal.SIGCONT)
                self.assertTrue(wait_for(lambda: wrap < frame() < wrap + 4096, 10))
                before = frame()
                self.assertEqual(1, clocks("back", 3))  # as after a correction of the clock
                self.assertTrue(wait_for(lambda: frame() > before + 10))
                self.assertLess(frame(), before + 4000)

    def test_a_node_answers_before_it_sets_its_zone(self):
        courier = dialogue(self, Courier)
        self.start_task(self.clocks, "bcn")
        os.mkfifo("/run/zic")
        own_sbin()
        os.unlink("/run/sbin/zic")
        with open("/run/sbin/zic", "w") as file:
            print('#!/bin/sh\ncat /run/zic\nexec /run/sbin.machine/zic "$@"', file=file)
        os.chmod("/run/sbin/zic", 0o755)
        courier.send(BCN_TASK, SYNC_NODE_REQ_MSG, self.order(0, 0, zone=90))
        answer = courier.receive(SYNC_NODE_REQ_MSG + 1, 10)
        with open("/run/zic", "w"):  # lets the zone compiler continue
            os.unlink("/run/zic")
        self.assertTrue(answer)
        self.assertTrue(wait_for(lambda: subprocess.check_output(["date", "+%z"]) == b"+0130\n"))

    def test_the_master_sets_another_nodes_frame_clock(self):
        courier, other = dialogue(self, Courier), dialogue(self, Clocks, "/run/node2/enter")
        ask = lambda nid: unpack(courier.ask(SYNC_TASK, SYSTEM_TIME_SYNC_REQ_MSG, words(1, 7, nid)))
        self.start_task(self.clocks, "sync")
        self.start_task(self.clocks, "bcn")
        courier.ask(BCN_TASK, SYNC_NODE_REQ_MSG, self.order(1, 3 * 4096 + 1000))
        self.clocks("task", "master")
        self.assertTrue(wait_for(lambda: self.clocks("bcn")[1] > 3 * 4096 + 1000, 20))
        self.assertEqual((0, [0, 1], [1, 1]), (self.clocks("cdma", 25), self.clocks("mode", 1), self.clocks("mode", 2)))
        self.assertEqual(words(1).decode(), text("/run/AaCdmaTimeMode"))
        self.assertEqual((3, 1, 7, 0x1021), ask(0x1021))
        self.start_task(other, "bcn")

        def is_in_step():
            status = ask(0x1021)[0]
            ours, theirs, later = (clocks("bcn")[0] for clocks in (self.clocks, other, self.clocks))
            return status == 0 and ours == theirs == later

        self.assertTrue(wait_for(is_in_step, 20))
        self.assertIn(block(2)[136:148], [struct.pack(order + "QI", 100, 0) for order in "<>"])

    def test_the_pps_task_gets_the_second(self):
        self.assertEqual(0, self.clocks("task", "pps"))  # it reports that the function is not supported
        complaint = "AaSysTimeSyncCb: Function is not supported"
        self.assertTrue(wait_for(lambda: complaint in log().partition("owner of 'pps'")[2]))

    def test_a_frame_timer_misses_no_frame_across_the_wrap(self):
        courier = dialogue(self, Courier)
        self.assertEqual([3, 0], self.clocks("frame"))
        self.start_task(self.clocks, "bcn")
        self.assertEqual(0, self.clocks("wcdma", 1))
        courier.ask(BCN_TASK, SYNC_NODE_REQ_MSG, self.order(1, 4096 - 150))
        self.assertEqual([2, 0], self.clocks("timer", courier.address, 0, 4096, 0))
        result, timer = self.clocks("timer", courier.address, 2, 0, 1)
        first = courier.receive(AAWCDMATIME_TIMEOUT_IND_MSG)
        courier.send(first.sender, AAWCDMATIME_TIMER_START_IND_MSG, struct.pack("=QQ", 0x1000, 1))
        courier.send(first.sender, AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG)
        for step in range(1, 200):
            self.assertEqual((0, (unpack(first.payload)[1] + step) % 4096, 0, 0, 0, timer),
                             unpack(courier.receive(AAWCDMATIME_TIMEOUT_IND_MSG).payload))
        self.assertEqual([0, 1], [self.clocks("delete", timer) for _ in range(2)])
        self.assertEqual([0, 3, 0], [self.clocks("wcdma", on) for on in (0, 0, 1)])
        self.assertEqual(0, self.clocks.end())


if __name__ == "__main__":
    node.run(nodes=2)
