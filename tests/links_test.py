"""Two whole nodes that talk to each other."""
import os, signal, socket, unittest

from support.courier import Courier, LOCAL
from support.gateway import Node
from support.ids import AASYSCOM_CONTROL_DRAIN_CPID
from support.node import Application, await_output, daemon_of, log, run, text

OTHER = f"{os.environ.get('QOX_NODE')}/../node2"
NODE1, NODE2 = "0x1011", "0x1021"


def on_other_node(*words):
    return Application(f"{OTHER}/enter", *words, group=0)


class Links(unittest.TestCase):
    def test_applications_ping_the_other_node_both_ways_at_once(self):
        pings = [Application("ping", NODE2, "500", "65392"), on_other_node("ping", NODE1, "500", "65392")]
        for ping in pings:
            self.assertEqual("up", ping.line())
        for ping in pings:
            self.assertEqual((["500"], 0), ping.end())

    def test_the_death_of_a_node_does_not_matter_to_the_other(self):
        os.kill(daemon_of(".*/node2"), signal.SIGKILL)
        for node, count in ((NODE2, "0"), (NODE1, "1")):
            ping = Application("ping", node, "1", "1000")
            self.assertEqual((["up", count], 0), ping.end())

    @unittest.skipUnless("4294967295" in text("/proc/self/uid_map"), "only the machine's root may enlarge buffers")
    def test_a_node_that_does_not_read_cuts_its_senders_off_from_no_other(self):
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as halted, Node() as node:
            halted.bind(f"{os.environ['QOX_SYSCOM_NET']}/1301.fffe")
            node.burst(0x13010700, 0x3000, 200, 60000)
            self.assertEqual(1, node.echo(int(NODE2, 16)))

    def test_a_stream_from_the_own_nodes_alias_does_not_fill_the_log(self):
        with Courier() as courier:
            courier.order("pose", LOCAL + courier.address % 0x10000)
            for _ in range(500):
                courier.send((int(NODE2, 16) << 16) + AASYSCOM_CONTROL_DRAIN_CPID, 0x3000)
        await_output()
        self.assertIn(log().count("AASYSCOM_NODE_LOCAL alias as sender"), range(1, 50))


run(nodes=2)
