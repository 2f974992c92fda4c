"""Large messages between two nodes."""
import concurrent.futures, os, signal, struct, time, unittest

from support.bulk import Bulk, daemon, end_daemon, payload_objects, start_daemon
from support.courier import unpack
from support.gateway import Node
from support.ids import *
from support.node import log, run, wait_for
from support.wire import BoardWire

GATEWAY = 0x1011 << 16 | AASYSCOM_LMSGGW_CPID


class TwoNodes(unittest.TestCase):
    def setUp(self):
        self.one, self.two = Bulk(1), Bulk(2)
        self.addCleanup(lambda: (self.one.end(), self.two.end()))

    def assertCrossBothWaysAtOnce(self, *sizes):
        ways = ((self.one, self.two), (self.two, self.one))
        for size in sizes:
            for sender, receiver in ways:
                sender.send(receiver.address, size)
        for sender, receiver in ways:
            self.assertEqual([(0x2004, sender.address, size) for size in sizes], [receiver.receive() for _ in sizes])

    def test_every_size_crosses_in_its_order(self):
        self.assertCrossBothWaysAtOnce(5 << 20, 0, 1, 65360, 65361, 100000, 100001, 7, 1 << 20)
        self.assertTrue(wait_for(lambda: not payload_objects(1) + payload_objects(2)))

    def test_a_first_burst_that_has_room_arrives_whole(self):
        os.kill(pid := daemon(1), signal.SIGSTOP)  # then the gateway gets all messages at once
        # Senders give up a node that takes nothing for three quarters of a second after its first message. On a busy
        # machine, filling big messages can take longer, so only the first one is big.
        sizes = 12 << 20, 100000, 100001, 100002
        for size in sizes:
            self.one.send(self.two.address, size)
        os.kill(pid, signal.SIGCONT)
        self.assertEqual([*sizes], [self.two.receive()[2] for _ in sizes])

    def test_a_halted_node_gets_half_of_the_memory_later(self):
        self.assertCrossBothWaysAtOnce(100000)
        os.kill(pid := daemon(2), signal.SIGSTOP)
        self.one.send(self.two.address, 3000000)
        time.sleep(1.1)  # now the node seems to hang
        self.one.send(self.two.address, 3000000)
        os.kill(pid, signal.SIGCONT)
        self.assertEqual([3000000] * 2, [self.two.receive()[2] for _ in range(2)])

    def test_a_flood_over_a_link_with_delay_arrives_whole(self):
        sizes = [5 << 20] * 4  # more than the memory for large messages holds
        with BoardWire(0x1021) as wire, concurrent.futures.ThreadPoolExecutor() as thread:
            wire.set(delay_ms=5)
            arrived = thread.submit(lambda: [self.two.receive()[2] for _ in sizes])
            for size in sizes:
                self.one.send(self.two.address, size)
            self.assertEqual(sizes, arrived.result())

    def test_a_steady_sender_holds_up_no_other(self):
        other = Bulk(1)
        self.addCleanup(other.end)
        with BoardWire(0x1021) as wire, concurrent.futures.ThreadPoolExecutor() as thread:
            wire.set(delay_ms=5)
            arrived = thread.submit(lambda: [self.two.receive()[2] for _ in range(43)])
            flood = thread.submit(lambda: [self.one.send(self.two.address, 1000000) for _ in range(40)])
            self.assertTrue(wait_for(lambda: len(payload_objects(1)) > 4))  # further ones wait for memory
            for _ in range(3):
                other.send(self.two.address, 100000)
            self.assertFalse(flood.done())
            self.assertEqual([100000] * 3 + [1000000] * 40, sorted(arrived.result()))

    def test_nothing_is_lost_after_a_node_was_killed_or_stopped(self):
        self.assertCrossBothWaysAtOnce(100000)
        for how in (signal.SIGKILL, signal.SIGTERM):
            self.two.end()
            end_daemon(2, how)
            start_daemon(2)
            self.two = Bulk(2)
            self.one.send(self.two.address, 200000)
            self.assertEqual(200000, self.two.receive()[2])
            for _ in range(3):
                self.assertCrossBothWaysAtOnce(1 << 20, 5)
        self.assertIn("received shutdown notification from peer 0x10210646", log())

    def test_a_node_killed_in_mid_transfer_leaves_nothing_behind(self):
        size, pid = 4 << 20, daemon(2)
        for _ in range(20):  # until node 2 is halted while both messages are being transferred
            for sender, receiver in ((self.one, self.two), (self.two, self.one)):
                print("send", receiver.address, 0x2004, size, file=sender.process.stdin)
            if is_stopped := wait_for(lambda: len(payload_objects(1)) == 2, 2):
                os.kill(pid, signal.SIGSTOP)
            self.assertEqual(["1\n"] * 2, [side.process.stdout.readline() for side in (self.one, self.two)])
            arrived = self.one.receive(0.1)
            if is_stopped and not arrived and len(payload_objects(1)) == 2:
                break
            os.kill(pid, signal.SIGCONT)
            self.assertTrue((arrived or self.one.receive()) and self.two.receive())
        self.assertEqual(2, len(payload_objects(1)))
        self.two.kill()
        end_daemon(2)
        start_daemon(2)
        self.two = Bulk(2)
        self.assertEqual([], payload_objects(2))
        self.assertTrue(wait_for(lambda: not payload_objects(1), 30))
        self.assertCrossBothWaysAtOnce(100000, 5)

    def test_rerouting(self):
        nodes = Node(1), Node(2)
        self.addCleanup(lambda: [(node.parameter(0x3F002C, 0), node.end()) for node in nodes])
        alias = 0x10110000 | self.two.address & 0xFFFF

        def ask(id, address, target=0x1021):
            return unpack(nodes[0].ask(GATEWAY, id, struct.pack("=IH2x", address, target), id + 0x100))[2]

        others = [0x10112000 + i for i in range(126)]
        add, remove = AASYSCOM_LMSGW_ADD_REROUTING_REQ_MSG, AASYSCOM_LMSGW_REMOVE_REROUTING_REQ_MSG
        self.assertEqual([0] * 127, [ask(add, address) for address in (*others, alias)])
        self.assertEqual([3, 5, 4, 4], [ask(add, alias), ask(add, 0x10113000), ask(add, 0x10110000), ask(add, alias, 0xFFFF)])
        self.assertEqual([0] * 126 + [2], [ask(remove, address) for address in (*others, others[0])])
        for node in nodes:
            node.parameter(0x3F002C, 1)

        def is_rerouted():  # applications get the new value a moment later
            self.one.send(alias, 70000)
            return self.two.receive(0.5)
        self.assertEqual((0x2004, self.one.address, 70000), wait_for(is_rerouted, 20))
        self.assertEqual(0, ask(remove, alias))

    def test_when_a_node_is_halted_a_burst_to_it_leaves_the_others_room(self):
        """Its name makes it the last test, because afterwards fewer messages may wait for that node for a while."""
        self.assertCrossBothWaysAtOnce(100000)
        os.kill(pid := daemon(2), signal.SIGSTOP)
        self.addCleanup(os.kill, pid, signal.SIGCONT)
        for _ in range(200):  # more than the pool holds
            self.one.order("send", self.two.address, 0x2004, 100000)
        self.assertTrue(wait_for(lambda: self.one.call("send", self.one.address, 0x2004, 1 << 20) == (1,), 1))


run(nodes=2)
