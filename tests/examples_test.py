"""The applications of examples/ on two nodes. care_test.py tests worker.cpp, route_files_test.py the route file."""
import os, re, subprocess, unittest
from pathlib import Path

from support.node import PATIENCE, log, run, wait_for
from support.shell import ask
from support.snapshot import snapshot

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
        # A program in another container, whose threads may have the ids of the node's threads, is refused.
        refused = subprocess.run(["unshare", "--pid", "--fork", "--kill-child", "--mount-proc", "client"],
                                 capture_output=True, text=True, timeout=60 * PATIENCE)
        self.assertEqual((1, ""), (refused.returncode, refused.stdout))
        self.assertIn("another container", refused.stderr)
        self.assertEqual("3 requests\n", output("client"))

    def test_the_pool_adds_up_every_job(self):
        self.assertEqual([f"sum {n}000000" for n in range(1, 10)], sorted(output("pool").splitlines()))

    def test_only_a_signed_package_is_unpacked(self):
        page = (Path(__file__).parent.parent / "lib/files/AaFileVerification/README.md").read_text()
        ram, packages = Path(os.environ["QOX_NODE"], "ram"), Path(OTHER).parent / "ram"
        (packages / "hello").write_text("hello")
        os.makedirs("/etc/keys.d", exist_ok=True)
        output("tar", "czf", "/etc/keys.d/release.tgz", "-C", packages, "hello")
        output("sh", "-ec", "\n".join(re.findall("^    (.*)", page[page.index("    mkdir"):], re.M)) + f"\ncp release.* {packages}")
        self.assertEqual("/ram/release.tgz is unpacked\n", output("fetch", "0x1021", "/ram/release.tgz"))
        self.assertEqual("hello", (ram / "package/hello").read_text())
        with open(packages / "release.tgz", "ab") as package:
            package.write(b"more")
        self.assertEqual("/ram/release.tgz has no valid signature\n", output("fetch", "0x1021", "/ram/release.tgz"))


run(nodes=2)
