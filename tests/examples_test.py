"""The applications of examples/ on two nodes. care_test.py has worker.cpp, route_files_test.py the route file."""
import os, re, subprocess, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import PATIENCE, log, run, wait_for
from shell import ask
from snapshot import snapshot

OTHER = f"{os.environ.get('QOX_NODE')}/../node2/enter"


def output(*words):
    return subprocess.check_output(words, text=True, timeout=60 * PATIENCE)


class Examples(unittest.TestCase):
    def start(self, *words):
        process = subprocess.Popen(words)
        self.addCleanup(process.wait)
        self.addCleanup(process.terminate)

    def test_readings_reach_the_other_node(self):
        self.start(OTHER, "sensor")
        lines = output("reader")
        first = int(re.match(r"reading (\d+)", lines)[1])
        self.assertEqual([f"reading {n}: {21000 + n} mC from node 0x1021" for n in range(first, first + 5)], lines.splitlines())

    def test_the_counter_serves_both_nodes_and_shows_itself(self):
        self.start("counter")
        self.assertTrue(wait_for(lambda: "0 requests" in ask("counter@counter")))
        ask("rad -nw DEMO/Counter 1@counter")
        self.assertEqual(["1 requests\n", "2 requests\n"], [output("client"), output(OTHER, "client", "0x1011")])
        self.assertEqual("2 requests\r\n", ask("counter@counter"))
        self.assertEqual({"counter.txt": b"2 requests\n"}, snapshot("counter.txt"))
        self.assertTrue(wait_for(lambda: "DBG/DEMO/Counter, request 2" in log()))


run(nodes=2)
