"""Test ports as a tool with a plain socket sees them."""
import os, random, resource, select, socket, struct, time, unittest

from support.courier import LOCAL, Courier, unpack, words
from support.gateway import read
from support.ids import *
from support.node import PATIENCE, log, run, wait_for
from support.shell import receive
from support.snapshot import snapshot
from support.testing import ENTER_NODE2, NODE1, Testing

PORT, ECHO, CONTROLLER = NODE1 << 16 | 0x6A0, NODE1 << 16 | AASYSCOM_CONTROL_ECHO_CPID, LOCAL | AATESTPORT_CONTROLLER_CPID


def message(payload=b"", id=0x2001, receiver=ECHO, sender=0, flags=0, length=None):
    return struct.pack(">HHIIHH", 0, id, receiver, sender, length or 16 + len(payload), flags) + payload


def echo(payload):
    return message(payload, receiver=PORT, sender=ECHO)


def connect():
    tool = socket.create_connection(("127.0.0.1", 16000), timeout=20 * PATIENCE)
    tool.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    return tool


class Server(unittest.TestCase):
    def setUp(self):
        self.app = self.enterContext(Testing())
        self.assertEqual(["0", "0"], [self.app.ask("call server"), self.app.ask("call start")])

    def assertEchoes(self, tool, before=b""):
        tool.sendall(before + message(b"ABCD"))
        self.assertEqual(echo(b"ABCD"), read(tool, 20))

    def test_messages_split_and_joined_at_any_byte(self):
        with connect() as tool:
            stream = message(b"ABCD") + message() + message(b"x")
            for cut in range(len(stream)):
                tool.sendall(stream[:cut])
                time.sleep(0.001)
                tool.sendall(stream[cut:])
                self.assertEqual(echo(b"ABCD") + echo(b"") + echo(b"x"), read(tool, len(stream)))
            for size in (65392, *random.Random(1).sample(range(65392), 40)):
                payload = os.urandom(size)
                tool.sendall(message(payload))
                self.assertTrue(echo(payload) == read(tool, 16 + size))
            with connect() as second:
                self.assertEqual(b"", receive(second))
            with Courier(ENTER_NODE2) as far:
                far.send(PORT, 0x2002, b"far!")
                self.assertEqual(message(b"far!", 0x2002, PORT, far.address), read(tool, 20))
            self.assertRegex(self.app.ask("tpserver -c"), r"\|6a0 .*\|YES \|YES +\|16000 +\|128000 +\|0 +\|tp ")
            self.assertEqual(0, self.app.end())

    def test_a_hostile_tool(self):
        with connect() as tool:
            for refused in (message(bytes(280), flags=1), message(b"1234", flags=3), message(bytes(65519)),
                            message(id=AASYSCOM_EU_SHUTDOWN_MSG, receiver=PORT)):
                self.assertEchoes(tool, refused)
            self.assertEchoes(tool, message(id=TCPCONNECT_TERMINATE_IND_MSG, receiver=PORT))
            with Courier() as stranger:
                stranger.send(PORT, TCPCONNECT_TERMINATE_IND_MSG)
            self.assertTrue(wait_for(lambda: f"sender {stranger.address:#x} is not expected" in log()))
            self.assertEchoes(tool)
        for rubbish in (message(length=15), message(id=0), message(length=9999), random.Random(2).randbytes(200000)):
            with connect() as tool:
                tool.sendall(rubbish)
                tool.shutdown(socket.SHUT_WR)
                receive(tool)
        with connect() as tool:
            self.assertEchoes(tool)

    def test_a_dump_of_the_stream_shows_no_password(self):
        self.app.ask("rad -w 0x10024 2")
        # The words are repeated, so that four of their letters stand in one line of the dump, wherever the line begins.
        secret, shown = b"password" * 4, b"readable" * 4
        with connect() as tool:
            stream = message(secret, id=AANET_FTP_CFG_ADDUSER_REQ_MSG) + message(shown)
            for cut in (0, 7, 18, 30):
                tool.sendall(stream[:cut])
                time.sleep(0.01)
                tool.sendall(stream[cut:])
                self.assertEqual(len(stream), len(read(tool, len(stream))))
            dumped = lambda text: sum(log().count(text[at:at + 4].hex().upper()) for at in range(8))
            self.assertTrue(wait_for(lambda: dumped(shown) > 40))
            self.assertEqual(0, dumped(secret))

    def test_a_tool_that_does_not_read_loses_whole_messages(self):
        with connect() as tool:
            payload = bytes(range(250)) * 20
            tool.sendall(message(payload) * 10000)
            self.assertRegex(self.app.ask("tpserver -c"), r"\|128000 +\|[1-9]")
            while (header := read(tool, 16)) == echo(payload)[:16]:
                self.assertEqual(payload, read(tool, len(payload)))
                tool.sendall(message())
            self.assertEqual(echo(b""), header)

    def test_resets_leave_nothing_behind(self):
        def held():
            return [len(os.listdir(f"/proc/{self.app.pid}/{what}")) for what in ("fd", "task")]

        def reset():  # returns nothing if the server has not seen the last reset yet, and refuses a second tool
            with connect() as tool:
                tool.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
                tool.sendall(message(b"ABCD"))
                answer = read(tool, 20)
            self.assertIn(answer, (b"", echo(b"ABCD")))
            return answer

        before = held()
        self.assertTrue(all(wait_for(reset) for _ in range(200)))
        # Other services may open a descriptor or start a thread meanwhile, but not 200.
        self.assertTrue(wait_for(lambda: all(now < then + 10 for now, then in zip(held(), before))), (before, held()))

    def test_a_tool_waits_while_there_are_no_descriptors(self):
        most = resource.prlimit(self.app.pid, resource.RLIMIT_NOFILE)
        resource.prlimit(self.app.pid, resource.RLIMIT_NOFILE, (3, most[1]))
        with connect() as tool:
            self.assertTrue(wait_for(lambda: "accept, errno=24" in log()))
            resource.prlimit(self.app.pid, resource.RLIMIT_NOFILE, most)
            self.assertEchoes(tool)

    def test_a_parser_of_the_tools_own(self):
        self.assertEqual("0", self.app.ask("call brackets"))
        with connect() as tool:
            tool.sendall(b"word")
            self.assertEqual(b"[word]", read(tool, 6))

    def test_settings_statistics_and_halt(self):
        greeting, kept_senders, statistics, buffer_size = 0x3F002E, 0x3F0063, 0x3F001C, 0x3F003B
        for key, value in ((greeting, 1), (kept_senders, 16000), (statistics, 1), (buffer_size, 0x600000)):
            self.app.ask(f"rad -w {key:#x} {value}")
        self.app.ask("call halt")
        with connect() as tool, Courier() as courier:
            self.assertEqual([], select.select([tool], [], [], 0.1)[0])
            self.app.ask("call start")
            self.assertEqual(message(id=AATESTPORT_SERVER_CONN_IND_MSG, receiver=PORT), read(tool, 16))
            tool.sendall(message(receiver=courier.address, sender=0x10111234))
            self.assertEqual(0x10111234, courier.receive().sender)
            for _ in range(101):
                self.assertEchoes(tool)
            self.assertIn("|5242880 ", self.app.ask("tpserver -c"))
            self.assertRegex(self.app.ask("tpserver -d"), r"\|6a0 +\|20 +\|20 +(\|\d+ +){2}\|16 +\|20 ")

    def test_the_name_is_free_after_deletion_and_after_death(self):
        with Testing() as other, connect() as tool:
            self.assertEchoes(tool)
            self.assertEqual(["1", "0"], [other.ask("call server"), self.app.ask("call delete")])
            self.assertEqual(b"", receive(tool))
            self.assertTrue(wait_for(lambda: other.ask("call server") == "0"))
            other.process.kill()
        self.assertEqual("0", self.app.ask("call server"))


class Others(unittest.TestCase):
    def test_the_limits_of_the_controller(self):
        with Courier() as courier:
            reserve = lambda name, type=0: unpack(
                courier.ask(CONTROLLER, AATESTPORT_INSTANCE_REQ_MSG, struct.pack("=32sI104x", name, type)))[0]
            self.assertEqual([0, 3, 0, 2], [reserve(b"a"), reserve(b"a"), reserve(b"a", 1), reserve(b"")])
            self.assertEqual([0] * 19 + [3], [reserve(b"%032d" % (10 * i)) for i in range(20)])
            courier.send(CONTROLLER, AATESTPORT_INSTANCE_IND_MSG, struct.pack("=32sI", b"a", 0))
            self.assertEqual(words(0, 19), courier.ask(CONTROLLER, AATESTPORT_INSTCOUNT_REQ_MSG, words(0)))

    def test_the_parser_for_a_programs_own_socket(self):
        with Testing() as app, Courier() as courier:
            good = message(b"ABCD", receiver=courier.address, sender=ECHO)
            self.assertEqual("0", app.ask(f"call parse 0x6A0 {(good + good[:18]).hex()}"))
            self.assertEqual((0x2001, 0, PORT, b"ABCD"), courier.receive())
            self.assertEqual(str(2**32 - 1), app.ask(f"call parse 0x6A0 {message(length=15).hex()}"))

    def test_a_client_streams_payloads_and_comes_back(self):
        def await_status(wanted):
            while (report := struct.unpack("=32s48sII", courier.receive(AATESTPORT_CLIENT_STATUS_IND_MSG).payload))[3] != wanted:
                pass
            self.assertEqual((b"tr", ip.encode(), 17002), (report[0].rstrip(b"\0"), report[1].rstrip(b"\0"), report[2]))

        for version, family, ip in ((1, socket.AF_INET, "127.0.0.1"), (2, socket.AF_INET6, "::1")):
            with Testing() as app, Courier() as courier:
                self.assertEqual("2", app.ask(f"call client 3 {ip} 0"))
                client = LOCAL | int(app.ask(f"call client {version} {ip} {courier.address}"))
                await_status(0)
                app.ask("call startclient")
                with socket.create_server((ip, 17002), family=family) as listener:
                    listener.settimeout(20 * PATIENCE)
                    for last in (False, True):
                        with listener.accept()[0] as collector:
                            await_status(1)
                            collector.sendall(b"ignored")
                            for payload in (b"one", b"", b"two"):
                                courier.send(client, 0x2001, payload)
                            self.assertEqual(b"onetwo", read(collector, 6))
                            if last:
                                app.ask("call deleteclient")
                                self.assertEqual(b"", receive(collector))
                        await_status(0)
                self.assertTrue(wait_for(lambda: app.ask("call count 1") == "0"))
        history = snapshot("AaTestPortClientHistory.log")["AaTestPortClientHistory.log"]
        self.assertRegex(history, rb"(?s)127\.0\.0\.1.*17002 created.*17002 deleted")


run(nodes=2)
