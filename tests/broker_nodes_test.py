"""The message broker's global zone between two whole nodes, one of which dies and comes back."""
import os, signal, subprocess, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import Application, run, wait_for

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]


class On(Application):
    def __init__(self, node, *words):
        self.process = subprocess.Popen([f"{node}/enter", "broker", *words], stdout=subprocess.PIPE,
                                        stdin=subprocess.DEVNULL, text=True)


def restart(test, node):
    daemon = int(subprocess.check_output(["pgrep", "-f", f"qoxd {node}/early.xml"]))
    os.kill(daemon, signal.SIGKILL)
    test.assertTrue(wait_for(lambda: not os.path.exists(f"/proc/{daemon}")))  # it holds the node's lock until then
    os.remove(f"{node}/ready")
    process = subprocess.Popen([f"{node}/enter", "qoxd", f"{node}/early.xml"], stdin=subprocess.DEVNULL,
                               stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
    test.addCleanup(process.wait, 15)
    test.addCleanup(process.terminate)
    test.assertTrue(wait_for(lambda: os.path.exists(f"{node}/ready"), 20))


class GlobalZone(unittest.TestCase):
    def test_what_a_node_holds_survives_the_restart_of_the_other(self):
        for restarted, survivor, id in ((NODES[1], NODES[0], 0x7100), (NODES[0], NODES[1], 0x7200)):
            # The first node has the broker server.
            holder = On(survivor, "online", "subscribe", hex(id + 1), "0", "15", "publish", hex(id), "1", "15", "kept",
                        "subscribe", hex(id), "2", "15", "receive", "2")
            self.assertEqual(("1 1", "kept"), (holder.line(), holder.line()))
            restart(self, restarted)
            other = On(restarted, "online", "subscribe", hex(id), "0", "15", "receive", "1", "publish", hex(id + 1),
                       "0", "15", "new")
            self.assertEqual((["1", "1", "kept"], 0), other.end())
            self.assertEqual((["new"], 0), holder.end())


run(nodes=2)
