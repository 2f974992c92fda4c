"""The shell between two nodes, and test cases."""
import os, re, socket, struct, unittest

from support.courier import LOCAL, Courier, unpack, words
from support.ids import *
from support.node import log, run, text, wait_for
from support.shell import PROMPT, Operator, ask, receive
from support.testing import ENTER_NODE2, NODE1, NODE2, Testing

REQUEST, CHUNK, LAST_CHUNK, BIG_ENDIAN = AASHELL_CMD_EXEC_REQ_MSG, AASHELL_CMD_EXEC_IND_MSG, AASHELL_CMD_EXEC_RESP_MSG, 2
START = TBTS_START_TEST_REQ_MSG
STOP = TBTS_STOP_TEST_REQ_MSG
COMPLETE = TBTS_TEST_COMPLETE_IND_MSG
RESULT = TBTS_TEST_RESULT_IND_MSG


def patience(milliseconds):
    ask(f"rad -pw 0x3F0035 {milliseconds}")


def raw(line):
    with Operator() as operator:
        operator.connection.sendall(line.encode() + b"\n")
        return receive(operator.connection, PROMPT)


class Nodes(unittest.TestCase):
    def setUp(self):
        patience(20000)

    def test_output_arrives_whole_and_in_order(self):
        with Testing(remote=True) as far, Testing() as near, Courier() as courier:
            for count, width in ((0, 1), (3, 1), (30000, 20), (2, 70000)):
                self.assertTrue("".join(f"{i:0{width}}\n" for i in range(count)) == far.ask(f"lines {count} {width}"))
            self.assertTrue(raw("noise" + near.route) == raw("noise" + far.route))

            def chunks(compression):
                line = f"lines 10000 20@{far.pid}".encode()
                courier.send(NODE2 << 16 | AASHELL_SIC_CPID, REQUEST, struct.pack(">120sI", line, compression), BIG_ENDIAN)
                while True:
                    message = courier.receive()
                    yield *struct.unpack_from(">iII", message.payload), message.payload[12:]
                    if message.id == LAST_CHUNK:
                        return

            self.assertTrue("".join(f"{i:020}\n" for i in range(10000)).encode() == b"".join(c[3][:-1] for c in chunks(0)))
            frames = [c for c in chunks(1) if c[3]]  # an empty chunk means that a slow command is still running
            self.assertEqual((210000, {b"\x04\x22\x4d\x18"}), (sum(f[2] for f in frames), {f[3][:4] for f in frames}))

    def test_all_nodes_and_none(self):
        for target in ("0", "0x10000", "x", "12x"):
            self.assertEqual(f"Given node '{target}' is invalid\r\n", ask(f"help#{target}"))
        self.assertIn("at most 119", ask("x" * 120 + f"#{NODE2}"))
        self.assertIn("\r\nnodes\r\n", ask(f"node -s -c node#{NODE2}"))
        patience(500)
        self.assertEqual("Internal communication error\r\n", ask("help#0x1031"))
        blocks = lambda: sorted(re.findall(r"- node: (\w+) -+\r\n#+\r\nceName: \S+ ownNid: \1", ask("nodes")))
        self.assertTrue(wait_for(lambda: blocks() == ["0x1011", "0x1021"], 20))

    def test_a_node_that_runs_a_command_takes_another(self):
        self.assertIn("ownNid: 0x1021", ask("node#0x1021#0x1011#0x1021"))

    def test_a_late_answer_is_not_taken_for_the_next(self):
        with Testing(remote=True) as far:
            patience(200)
            self.assertEqual("Internal communication error\r\n", far.ask("slow 1"))
            patience(20000)
            self.assertEqual("0\n1\n", far.ask("lines 2 1"))

    def test_a_long_command_is_awaited(self):
        with Testing(remote=True) as far:
            patience(2000)
            self.assertEqual("late", far.ask("slow 4"))

    def test_a_script_that_has_closed_its_sending_side_reads_on(self):
        with Testing() as near, Operator() as script:
            script.connection.sendall(f"slow 7{near.route}\r\n".encode())
            script.connection.shutdown(socket.SHUT_WR)
            self.assertRegex(receive(script.connection), rb"^(\r\n)+late" + PROMPT)

    def test_a_command_without_end_is_stopped_when_its_operator_leaves(self):
        with Testing(remote=True) as far:
            with Operator() as operator:
                operator.connection.sendall(f"tbts -e demo single{far.route}\r\n".encode())
            self.assertTrue(wait_for(lambda: far.ask("lines 1 1") == "0\n", 40))

    def test_the_ninth_command_at_a_time_is_refused(self):
        with Testing(remote=True) as far, Courier() as courier:  # a requester that does not confirm that it is still waiting
            request = struct.pack(">120sI", f"tbts -e demo single@{far.pid}".encode(), 0)
            for _ in range(8):
                courier.send(NODE2 << 16 | AASHELL_SIC_CPID, REQUEST, request, BIG_ENDIAN)
            self.assertEqual("The node is busy with commands of other nodes\r\nExecution status: -4\r\n", ask(f"node#{NODE2}"))
        self.assertTrue(wait_for(lambda: "ownNid: 0x1021" in ask(f"node#{NODE2}")))

    def test_chunks_that_are_wrong(self):
        def answer_to(*fields):
            with Operator() as operator:
                operator.connection.sendall(b"x#0xFFFF\n")
                courier.send(courier.receive(REQUEST).sender, LAST_CHUNK, struct.pack(">iII4s", *fields), BIG_ENDIAN)
                return receive(operator.connection, PROMPT).decode().removesuffix("AaShell> ")

        with Courier() as courier:
            courier.subscribe(REQUEST, 1, 15)
            patience(1000)
            for fields, expected in (((0, 4, 0xFFFFFFFF, b"abcd"), "Data decompression failed, 4"),
                                     ((0, 5000, 10, b"abcd"), "Data decompression failed, 4"),
                                     ((0, 4, 10, b"\x04\x22\x4d\x18"), "Data decompression failed, 3"),
                                     ((0, 0, 0xFFFFFFFF, b"abcd"), "-\r\nabcd"), ((7, 0, 0, b""), "Execution status: 7")):
                self.assertIn(expected, answer_to(*fields))

    def test_an_output_into_a_file(self):
        with Testing() as near:
            path = os.environ["QOX_NODE"] + "/listing"
            self.assertEqual("", near.ask(f"into {path} node"))
            self.assertIn("ownNid: 0x1011", text(path))


class TestCases(unittest.TestCase):
    def test_from_the_shell(self):
        with Testing() as near:
            Testing().end()  # the test service's fixed address ends with this application
            self.assertRegex(near.ask("tbts -s"), r"\n2 +demo +Shows how\r\n$")
            self.assertRegex(near.ask("tbts -t demo"), r"\n4 +singleton +not defined!\r\n5 ")
            for line, end in (("-e demo add (u8)1 (u32)2", "test finished successfully"),
                              ("-e demo add (i8)4 (i32)-1", "test finished successfully"),
                              ("-e demo add (u8)1 (u32)3", "test failed"), ("-e demo add (u8)1", "_ValidateFailed"),
                              ("-e demo none", "_NotRegistered"), ("-e demo chain (u32)0", "test finished successfully"),
                              ("-n 50 demo add (u8)0x1 (u32)02", "called 50 times, succeeded 50 times")):
                self.assertRegex(near.ask("tbts " + line), end + "\r\n$")
            with Testing(remote=True):
                self.assertRegex(near.ask(f"tbts -e demo chain (u32){NODE2 << 16 | 0x632}"), "successfully\r\n$")
                self.assertRegex(near.ask("tbts -e demo remote"), "successfully\r\n$")
                self.assertTrue(wait_for(lambda: "testcase=single, result=SUCCESS" in log(ENTER_NODE2.removesuffix("/enter")), 20))
            self.assertEqual(0, near.end())

    def test_test_cases_that_end_their_thread_or_process(self):
        with Testing() as app:
            for line, end in (("endthread", "test failed"), ("endearly", "_ValidateFailed")):
                for _ in range(2):
                    self.assertRegex(app.ask("tbts -e demo " + line), end + "\r\n$")
            self.assertRegex(app.ask("tbts -e demo endprocess"), "The process has ended\r\n$")
        with Courier(ENTER_NODE2) as far:  # every new process takes over these addresses, and the daemon gets them back
            for address in AATBTS_CPID, AATBTS_CPID_DEPRECATED:
                request = NODE1 << 16 | address, TBTS_SUBSYSTEM_LIST_REQ_MSG, words(1)
                answer = wait_for(lambda: far.send(*request) or far.receive(TBTS_SUBSYSTEM_LIST_RESP_MSG, 1))
                self.assertEqual(words(1, 1), answer.payload)

    def test_a_plug_in(self):
        with Courier() as courier, Testing() as app:
            for ask_one in (ask, app.ask):
                self.assertRegex(ask_one("tbts -e plugin passes"), "test finished successfully\r\n$")
                self.assertRegex(ask_one("tbts -e plugin fails"), "test failed\r\n$")
            courier.ask(LOCAL | AATBTS_CPID, START, struct.pack("=48s48sI", b"plugin", b"endless", 0), COMPLETE)
            self.assertEqual(0, app.end())  # the stop closes the plug-in while the test is running

    def test_by_message(self):
        service = LOCAL | AATBTS_CPID

        def start(name, parameters=b"", order="=", apf=0):
            request = struct.pack(order + "48s48sI", b"demo", name, len(parameters)) + parameters
            return unpack(courier.ask(service, START, request, apf=apf)[96:])

        with Courier() as courier, Testing() as last:
            courier.send(service, START, struct.pack("=48s48sI", b"demo", b"add", 0xFFFFFFFF))
            status, test = start(b"add", b"\1\0\0\0" + words(2), ">", BIG_ENDIAN)
            self.assertEqual((0, words(test, 100)), (status, courier.receive(COMPLETE).payload))
            self.assertEqual(words(test, 1, 8) + b"\1\0\0\0" + words(2), courier.receive(RESULT).payload)

            status, test = start(b"singleton", b"12345678")
            self.assertEqual([(2, 0), (0, test)], [start(b"singleton", new) for new in (b"1", b"abcdefgh")])
            courier.send(service, RESULT, words(test, 0, 0))  # the service accepts a result only from the test itself
            self.assertEqual(words(test, 0), courier.ask(service, STOP, words(test)))
            self.assertEqual(words(test, 1, 12, 8) + b"abcdefgh", courier.receive(RESULT).payload)
            self.assertEqual(words(test, 1), courier.ask(service, STOP, words(test)))

            courier.send(LOCAL | AATBTS_CPID_DEPRECATED, START, struct.pack("=48s48sI", b"demo", b"none", 0))
            self.assertEqual(service := NODE1 << 16 | AATBTS_CPID_DEPRECATED, courier.receive(START + 1).sender)
            self.assertEqual([0, 3], [start(b"single")[0] for _ in range(2)])
            self.assertEqual(0, last.end())  # the process stops while the test is running


os.environ["QOX_SETTINGS"] = "qox.daemon.startup.testport.port=1"  # every process loads the plug-in
run(nodes=2)
