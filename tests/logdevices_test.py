"""Prints in LZ4 packets, prints for a remote syslog server, and the search for a text in the prints."""
import ctypes, glob, os, random, re, socket, struct, subprocess, threading, unittest

from support.courier import LOCAL, Courier, unpack, words
from support.ids import *
from support.logs import kill, start
from support.node import OTHER_ORDER, await_output, log, peer, run, text, wait_for
from support.shell import ask

NODE = os.environ.get("QOX_NODE")
SERVICE = LOCAL + AASYSLOG_CPID
CONTROLS_SET = AASYSLOG_CONTROLS_SET_REQ_MSG
LZ4_DUMP = AASYSLOG_PRINT_LZ4_DUMP_IND_MSG
REMOTE_START = AASYSLOG_REMOTE_SYSLOG_STREAMING_START_REQ
REMOTE_STOP = AASYSLOG_REMOTE_SYSLOG_STREAMING_STOP_REQ_MSG
SEARCH = AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG
END_SEARCH = AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG
SEARCH_ANSWER = AASYSLOG_SUBSTRING_SEARCH_RESP_MSG
FOUND = AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG
UDP, CONSOLE, TO_MASTER, COMPRESSED = 2, 4, 5, 7


def printing(*words, node=NODE):
    subprocess.run([f"{node}/enter", "printing", *map(str, words)], stdin=subprocess.DEVNULL,
                   stdout=subprocess.DEVNULL, check=True)


def output(mode, port=0, other=False):
    settings = struct.pack(f"{OTHER_ORDER if other else '='}III4sII", 1, 1, mode, bytes([127, 0, 0, 1]), port, 0)
    if other:
        printing("send", CONTROLS_SET, settings.hex(), node=f"{NODE}/../node2")
    else:
        assert unpack(courier.ask(SERVICE, CONTROLS_SET, settings))[0] == 0


def listen():
    """Returns a port, and a list that grows with the datagrams that arrive there."""
    receiver, datagrams = socket.socket(socket.AF_INET, socket.SOCK_DGRAM), []
    receiver.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 8 << 20)
    receiver.bind(("127.0.0.1", 0))

    def receive():
        while True:
            datagrams.append(receiver.recv(65536))

    threading.Thread(target=receive, daemon=True).start()
    return receiver.getsockname()[1], datagrams


def hostile_lines():
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as sender:
        for datagram in b"A" * 60000, b"x", random.Random(2).randbytes(3000):
            sender.sendto(datagram, ("127.0.0.1", 4000))


def setUpModule():
    global courier
    for node in NODE, f"{NODE}/../node2":
        await_output(node)
    courier = Courier()


def tearDownModule():
    courier.end()


class Udp(unittest.TestCase):
    def test_the_address_to_send_from_may_come_later(self):
        port, datagrams = listen()
        self.addCleanup(output, CONSOLE)
        self.addCleanup(ask, "rad -w 0x3F000A 0")
        ask(f"rad -w 0x3F000A {0x0A010101}")
        output(UDP, port)
        subprocess.run(["ip", "address", "add", "10.1.1.1", "dev", "lo"], check=True)
        self.assertTrue(wait_for(lambda: printing("print", 4, "at last") or any(b"at last" in datagram for datagram in list(datagrams))))


class Lz4(unittest.TestCase):
    def lines(self, datagrams):
        library, lines = ctypes.CDLL("liblz4.so.1"), b""
        for datagram in list(datagrams):
            id, size, packed = struct.unpack_from(">III", datagram)
            block = ctypes.create_string_buffer(size)
            self.assertEqual((LZ4_DUMP, packed + 15), (id, len(datagram)))
            self.assertEqual(size, library.LZ4_decompress_safe(datagram[12:], block, packed, size))
            lines += block.raw
        return lines

    def test_packets_of_both_nodes(self):
        port, datagrams = listen()
        self.addCleanup(output, CONSOLE, other=True)
        self.addCleanup(output, CONSOLE)
        output(COMPRESSED, port)
        output(COMPRESSED, other=True)
        for name, node in ("own", NODE), ("other", f"{NODE}/../node2"):
            printing("many", name, 1, 1000, 0, node=node)
            self.assertTrue(wait_for(lambda: f"{name} t0 n1000".encode() in self.lines(datagrams)))
            self.assertEqual(list(range(1, 1001)), [int(n) for n in re.findall(f"{name} t0 n(\\d+)\r\n\0".encode(), self.lines(datagrams))])
        self.assertLessEqual(max(map(len, datagrams)), 1472)
        self.assertLess(2 * sum(map(len, datagrams)), len(self.lines(datagrams)))

        hostile_lines()
        self.assertTrue(wait_for(lambda: b"A" * 1000 in self.lines(datagrams)))
        printing("print", 4, "still here")
        self.assertTrue(wait_for(lambda: b"still here" in self.lines(datagrams)))

    def test_sizes_that_are_wrong(self):
        for size, packed, block in (0xFFFFFFFF, 0xFFFFFFF8, b"abc"), (0xFFFFFFFF, 2, b"\xf0\xff"), (2, 6, b"\x50hello"):
            courier.send(SERVICE, LZ4_DUMP, struct.pack(">II", size, packed) + block + bytes(3), apf=2)
        courier.send(SERVICE, LZ4_DUMP, struct.pack(">II", 0xFFFFFFFF, 10) + b"\x90no end.\r\n" + bytes(3), apf=2)
        self.assertTrue(wait_for(lambda: "no end." in text(f"{NODE}/log")))


class RemoteSyslog(unittest.TestCase):
    def start(self, port, format=2, dscp=46):
        return unpack(courier.ask(SERVICE, REMOTE_START, struct.pack("I48sIII48s", format, b"127.0.0.1", port, 12, dscp, b"192.0.2.1")))[0]

    def stop(self):
        return unpack(courier.ask(SERVICE, REMOTE_STOP))[0]

    def test_a_real_server_reads_the_lines(self):
        with open(f"{NODE}/server.conf", "w") as file:
            file.write('module(load="imudp")\ninput(type="imudp" address="127.0.0.1" port="5514")\n'
                       'template(name="fields" type="string" string="%protocol-version%|%pri%|%hostname%|%app-name%|%procid%|%msgid%|%msg%\\n")\n'
                       f'action(type="omfile" file="{NODE}/server.log" template="fields")\n')
        command = peer("usr/sbin/rsyslogd")
        modules = os.path.dirname(*glob.glob(f"{os.path.dirname(command[-1])}/../lib/*/rsyslog/imudp.so"))
        server = subprocess.Popen([*command, "-n", "-iNONE", "-M", modules, "-f", f"{NODE}/server.conf"])
        self.addCleanup(lambda: (server.kill(), server.wait()))
        # The service accepts the address of a server that is not running yet.
        self.assertEqual([1, 0, 2], [self.start(65535), self.start(5514), self.start(5514)])
        self.assertTrue(wait_for(lambda: ask("print -n hello") is None or "hello" in text(f"{NODE}/server.log")))
        hostile_lines()
        printing("print", 4, "an error", "print", 5, "important")
        self.assertTrue(wait_for(lambda: "important" in text(f"{NODE}/server.log") and "|UNKNOWN|" in text(f"{NODE}/server.log")))
        for pattern in (r"1\|11\|192.0.2.1\|KORVA-12\|printin\|BTSSYSLOG\|\w\w node1-0-printin .*, an error", r"1\|8\|.*, important",
                        r"1\|12\|192.0.2.1\|KORVA-12\|UNKNOWN\|BTSSYSLOG\|AAAA"):
            self.assertRegex(text(f"{NODE}/server.log"), pattern)
        self.assertEqual([0, 1], [self.stop(), self.stop()])

    def test_records_share_datagrams_without_a_traffic_class(self):
        port, datagrams = listen()
        self.assertEqual(0, self.start(port, dscp=0))
        self.addCleanup(self.stop)
        hostile_lines()
        printing("many", "framed", 1, 100, 0)
        self.assertTrue(wait_for(lambda: any(b"framed t0 n100\r" in datagram for datagram in list(datagrams))))
        records = []
        for rest in list(datagrams):
            self.assertLessEqual(len(rest), 2048)
            while rest:
                length, rest = rest.split(b" ", 1)
                self.assertRegex(rest, rb"^<\d+>1 \d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z 192")
                records.append(rest[:int(length)])
                rest = rest[int(length):]
        self.assertEqual(100, sum(b"framed" in record for record in records))
        self.assertLess(sum(b"framed" in datagram for datagram in datagrams), 50)


class Search(unittest.TestCase):
    def test_other_nodes_send_their_prints_during_a_search(self):
        other = f"{NODE}/../node2"
        ask("rad -w 0x100B8 1")
        self.assertEqual((0, 1), unpack(courier.ask(SERVICE, SEARCH, b"fan has stopped\0", answer=SEARCH_ANSWER)))
        self.assertTrue(wait_for(lambda: printing("print", 4, "fan has stopped", node=other) or courier.receive(FOUND, 0.1)))
        self.assertEqual((0, 1), unpack(courier.ask(SERVICE, END_SEARCH, words(1), answer=SEARCH_ANSWER)))
        self.assertTrue(wait_for(lambda: printing("print", 4, "home again", node=other) or "home again" in text(f"{other}/log")))

    def test_without_its_client_or_master_a_search_ends_on_the_other_nodes_too(self):
        global courier
        other = f"{NODE}/../node2"

        def settings():
            answer = subprocess.check_output([f"{other}/enter", "printing", "send", str(AASYSLOG_CONTROLS_GET_REQ_MSG), ""],
                                             stdin=subprocess.DEVNULL, text=True)
            return struct.unpack(f"{OTHER_ORDER}4I4s2I", bytes.fromhex(answer))[1:]

        def search(client):
            service = 0x1011 << 16 | AASYSLOG_CPID
            self.assertEqual((0, 1), unpack(client.ask(service, SEARCH, b"fan has stopped\0", answer=SEARCH_ANSWER)))
            self.assertTrue(wait_for(lambda: settings()[2] == TO_MASTER))

        own = (2, 3, UDP, bytes([127, 0, 0, 1]), 9, 0)
        printing("send", CONTROLS_SET, struct.pack(f"{OTHER_ORDER}3I4s2I", *own).hex(), node=other)
        ask(f"rad -w {0x100B8} 1")
        for client in courier, Courier(f"{other}/enter"):
            search(client)
            client.ask(client.address & 0xFFFF0000 | AASYSCOM_CONTROL_CPID, AASYSCOM_USER_LIST_REQ_MSG)  # the service has its answer
            client.kill()
            self.assertTrue(wait_for(lambda: settings() == own), settings())
        courier = Courier()
        search(courier)
        kill()
        courier.end()
        self.assertTrue(wait_for(lambda: printing("system", 1, "alarm", node=other) or "alarm" in log(other)))
        start()
        self.assertTrue(wait_for(lambda: os.path.exists(f"{NODE}/ready"), 20))
        courier = Courier()
        self.assertTrue(wait_for(lambda: settings() == own), settings())


run(nodes=2)
