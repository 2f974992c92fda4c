"""The kernel gateway when a daemon is stopped or killed. Its routes come from a file, so the next daemon adds them again."""
import signal, unittest

from support.bulk import Bulk, end_daemon, root, start_daemon
from support.gateway import CLIENT, LOST, TCP, UP, Route, tcp_tail
from support.kernelgateway import KernelNode
from support.node import log, run

SERVER_ROUTE = """<syscom version="1.0"><unit nid="0x1021">
  <route lsic="0x1021FFFF" rsic="0x1011FFFF" lip="10.0.0.2:4100" rip="10.0.0.1:4100" proto="3" gwCpid="0x658"/>
</unit></syscom>"""


class Restart(unittest.TestCase):
    def test_the_peer_notices_the_end_and_the_route_comes_back(self):
        with open(f"{root(2)}/ram/SysComRoute-kernel.xml", "w") as file:
            file.write(SERVER_ROUTE)
        end_daemon(2, signal.SIGTERM)
        start_daemon(2)
        with KernelNode() as node, Bulk() as sender:
            id = node.watch(node.add(Route(("10.0.0.1", 4100), ("10.0.0.2", 4100), 0x1021FFFF, TCP, tail=tcp_tail(CLIENT))))
            for how in (signal.SIGKILL, signal.SIGTERM):
                end_daemon(2, how)
                self.assertEqual((id, LOST), node.link_event())
                start_daemon(2)
                self.assertEqual((id, UP), node.link_event())
                self.assertEqual(1, node.echo(0x1021))
                with Bulk(2) as receiver:
                    sender.send(receiver.address, 1 << 20)
                    self.assertEqual(1 << 20, receiver.receive()[2])
        self.assertNotRegex(log(root(2)), "Failed to (remove|unregister|handle)")


run(nodes=2, apart=True)
