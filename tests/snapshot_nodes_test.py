"""Snapshots of two nodes: the command "log", and collectors and processes that have ended."""
import os, signal, struct, subprocess, threading, zipfile

from support.courier import Courier, Dialogue, dialogue, unpack, words
from support.ids import *
from support.node import daemon_of, run, text, wait_for
from support.shell import PROMPT, Operator, ask, receive
from support.snapshot import FROZEN, OFFERED, PREPARE, PREPARED, STOP, STORE, STORED, SnapshotCase
from support.transfer import NODES, here, there


class SnapshotNodes(SnapshotCase):
    def await_answer(self, collector):
        """Waits until the server has got the list of users from its collector's node. It asks for the list at once, so
        it gets its answer before this request does."""
        collector.ask(collector.address & 0xFFFF0000 | AASYSCOM_CONTROL_CPID, AASYSCOM_USER_LIST_REQ_MSG)

    def test_all_nodes_into_one_archive_despite_a_dead_process_and_a_vanished_collector(self):
        self.offer("own.txt", priority=2)
        self.connect()
        self.assertEqual((FROZEN, 1), self.freeze(2))
        for name in ("dead.txt", "far.txt"):
            other = dialogue(self, Dialogue, *([f"{NODES[1]}/enter"] if name == "far.txt" else []), "troubled")
            other.order("register", name, 0)
            if name == "dead.txt":
                self.collector.servers()
                other.kill()
        here("/ram/1021_far.txt").write_text("of an earlier run")

        def collect():
            self.output = ask("log -a -r -c full -z /ram/all.zip")
            return "/ram/1021_far.txt" in self.output  # works as soon as the nodes have found each other

        self.assertTrue(wait_for(collect, 30), self.output)
        size = here("/ram/all.zip").stat().st_size
        self.assertTrue(self.output.endswith(f"AaSysComUserDeregister succeed!\r\nArchive '/ram/all.zip' has {size} bytes\r\n"))
        subprocess.run(["unzip", "-tqq", here("/ram/all.zip")], check=True)
        with zipfile.ZipFile(here("/ram/all.zip")) as archive:
            self.assertEqual([b"own.txt", b"far.txt"], [archive.read(name) for name in ("1011_own.txt", "1021_far.txt")])
            self.assertLessEqual({"1011_board_events.log", "1021_board_events.log"}, set(archive.namelist()))
        self.assertTrue(wait_for(lambda: not [*here("/ram").glob("*[nr].txt"), *there("/ram").glob("far.txt")]))

    def test_a_process_of_another_node_that_was_killed_just_now_costs_no_long_wait(self):
        far = dialogue(self, Dialogue, f"{NODES[1]}/enter", "troubled")
        far.order("register", "far.txt", 0)
        self.assertTrue(wait_for(lambda: "far.txt" in ask("log -n 0x1021 -c minor"), 30))
        far.kill()
        self.assertIn("Successfully collected node 0x1021 logs.", ask("log -n 0x1021 -c minor"))

    def test_an_address_that_has_passed_from_a_killed_server_to_another_process_costs_no_long_wait(self):
        far, address = dialogue(self, Courier, f"{NODES[1]}/enter"), 0x10211741
        far.order("own", address & 0xFFFF)
        far.publish(AATRBL_CLIENT_REGISTER_REQ_MSG, words(address).decode(), mode=2, zone=15)
        self.assertTrue(wait_for(lambda: "Successfully collected node 0x1021" in ask("log -n 0x1021 -c minor"), 30))

    def test_a_collector_that_was_killed_on_another_node_holds_no_files(self):
        self.offer("a")
        self.connect()
        collector = dialogue(self, Courier, f"{NODES[1]}/enter")

        def freeze():  # works as soon as the nodes have found each other
            collector.send(self.server, PREPARE, words(2))
            return collector.receive(PREPARED, 2)

        self.assertTrue(wait_for(freeze))
        self.await_answer(collector)
        collector.kill()
        self.assertTrue(wait_for(lambda: "delete:a" in self.calls()))

    def test_a_node_that_dies_costs_no_long_wait(self):
        """A collector on this node gives it up soon, and the files that it was collecting here are released."""
        self.offer("a", "b")
        self.connect()
        far = dialogue(self, Dialogue, f"{NODES[1]}/enter", "troubled")
        self.addCleanup(far.kill)
        self.assertTrue(wait_for(lambda: "client node 0x1021" in ask("log -n 0x1021 -c minor"), 30))
        far.order("register", "preparehang", 0)
        collector = dialogue(self, Courier, f"{NODES[1]}/enter")
        self.assertEqual((FROZEN, 2), unpack(collector.ask(self.server, PREPARE, words(2))))
        self.await_answer(collector)
        collector.ask(self.server, STORE, words(1), STORED)
        with Operator() as operator:
            operator.connection.sendall(b"log -n 0x1021 -c minor\r\n")
            self.assertTrue(wait_for(lambda: "prepare:preparehang" in far.order("calls")))
            daemon = daemon_of(NODES[1])
            os.kill(daemon, signal.SIGSTOP)
            self.addCleanup(os.kill, daemon, signal.SIGCONT)
            self.assertIn("is gone!", receive(operator.connection, PROMPT).decode())
        self.assertTrue(wait_for(lambda: "delete:b" in self.calls(), 120))

    def test_a_node_without_broker_that_offers_its_files_by_tftp(self):
        there("/ram/static.txt").write_text("static")
        for number, node in enumerate(NODES, 1):  # the TFTP server answers only addresses of the station
            subprocess.run([f"{node}/enter", "ip", "addr", "add", f"192.168.1.{number}/24", "dev", "lan"], check=True)
        far, output = dialogue(self, Courier, f"{NODES[1]}/enter"), []
        far.order("own", AATRBL_STATIC_SERVER_CPID)
        collecting = threading.Thread(target=lambda: output.append(ask("log -n 0x1021 -s -t 192.168.1.2")))
        collecting.start()
        far.send(far.receive(PREPARE).sender, PREPARED, words(FROZEN, 1))
        far.send(far.receive(STORE).sender, STORED, struct.pack("3I128x80s80sI", OFFERED, 1, 0, b"static.txt", b"/ram/static.txt", 6))
        self.assertTrue(far.receive(STOP))
        collecting.join()
        self.assertEqual("static", text(here("/ram/1021_static.txt")), output)


run(nodes=2)
