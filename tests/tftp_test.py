"""TFTP: the node's server and the client calls against real programs, and with peers that break the protocol."""
import os, select, socket, struct, subprocess, tarfile
from concurrent.futures import ThreadPoolExecutor

from support.filecalls import Caller as Files
from support.node import PATIENCE, log, peer, run, text, wait_for
from support.transfer import Caller, TransferCase, here, make, set_in_daemon

RRQ, WRQ, DATA, ACK, ERROR, OACK = range(1, 7)
OK, READ_ERROR, WRITE_ERROR, TIMEOUT, UNDEFINED = range(5)
SERVER = ("127.0.0.1", 69)
TAGS = "qox.service.aafile.tftp."


def packet(opcode, number, data=b""):
    return struct.pack(">HH", opcode, number) + data


def texts(opcode, *words):
    return struct.pack(">H", opcode) + b"".join(str(word).encode() + b"\0" for word in words)


def listens(port):
    return f":{port:04X} " in text("/proc/net/udp")


def tasks():
    daemon = f"/proc/{os.environ['QOX_CE_PID']}/task"
    try:
        return sum(text(f"{daemon}/{task}/comm").startswith("AaFileTftp") for task in os.listdir(daemon))
    except ProcessLookupError:
        return tasks()


class Peer:
    """A socket that sends its answers to the last sender."""

    def __init__(self, test, host="127.0.0.1"):
        self.socket = test.enterContext(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
        self.socket.bind((host, 0))
        self.socket.settimeout(20 * PATIENCE)
        self.address = self.socket.getsockname()

    def receive(self):
        data, self.other = self.socket.recvfrom(70000)
        return data

    def send(self, data, to=None):
        self.socket.sendto(data, to or self.other)

    def ask(self, data, to=None):
        self.send(data, to)
        return self.receive()


class Server(TransferCase):
    def setUp(self):
        super().setUp()
        self.assertTrue(wait_for(lambda: listens(69)))
        self.addCleanup(lambda: self.assertTrue(wait_for(lambda: tasks() == 0, 20)))

    def test_real_clients_several_at_once(self):
        def both_ways(size):
            data = make(here(f"/ram/s{size}"), size)
            copy = here(f"/ram/copy{size}")
            for words in (["curl", "-s", "-o", copy, f"tftp://127.0.0.1//ram/s{size}"],
                          ["curl", "-s", "--tftp-no-options", "-T", copy, f"tftp://127.0.0.1//ram/t{size}"],
                          [*peer("usr/bin/tftp"), "-m", "binary", "127.0.0.1", "-c", "get", f"/ram/t{size}", f"{copy}2"],
                          [*peer("usr/bin/tftp"), "-m", "binary", "127.0.0.1", "-c", "put", f"{copy}2", f"/ram/u{size}"]):
                subprocess.run(words, check=True)
            self.assertEqual(data, here(f"/ram/u{size}").read_bytes())

        with ThreadPoolExecutor(8) as pool:
            list(pool.map(both_ways, (0, 511, 512, 1024, 300_000)))

    def test_first_answers(self):
        data = make(here("/ram/first"), 600)
        os.mkfifo(here("/ram/fifo"))
        here("/ram/made").symlink_to(here("/"))
        here("/ram/from").mkdir()
        make(here("/ram/from/f"), 1)
        here("/kept").touch()
        here("/ram/outside").symlink_to(here("/kept"))
        with tarfile.open(here("/ram/t"), "w") as tar:
            tar.add(here("/ram/made"), "brought")
            for name in "to/f", "new.part":
                tar.add(here("/ram/outside"), name)
        files, early = Files(), Peer(self)
        self.assertEqual(packet(OACK, 0)[:2], early.ask(texts(RRQ, "/ram/brought/early.xml", "octet", "blksize", 1428), SERVER)[:2])
        self.assertEqual((0, 0), (files.AaFileTarExtract("/ram/t", "/ram"), files.end()))
        self.assertEqual(packet(ERROR, 1), early.ask(packet(ACK, 0))[:4])  # the link has come after the request
        for result, *words in ((-5, "get", "/ram/brought/early.xml", "/ram/other"), (-2, "put", "/ram/first", "/ram/new"),
                               (-11, "copyDir", "/ram/from", "/ram/to")):
            self.assertEqual((result, b""), (self.call(words[0], 0x1011, *words[1:]), here("/kept").read_bytes()))  # by SicFtp
        for request, expected in (
                (texts(RRQ, "/ram/first", "octet", "blksize", 1428), texts(OACK, "blksize", 1428)),
                *((texts(RRQ, "/ram/first", "octet", "blksize", size), packet(DATA, 1, data[:512]))
                  for size in (4294967295, 2**64 + 1024, 65465, 7, -1, "")),
                (b"\0\1/ram/first", packet(DATA, 1, data[:512])), (b"\0\1", packet(ERROR, 1)),
                (texts(RRQ, "/ram/none", "octet"), packet(ERROR, 1, b"File not found.\0")),
                (texts(RRQ, "/ram/fifo", "octet"), packet(ERROR, 1)), (texts(WRQ, "/ram/fifo", "octet"), packet(ERROR, 2)),
                (texts(RRQ, "/ram/../early.xml", "octet"), packet(ERROR, 2)),
                (texts(WRQ, "/ram/../new", "octet"), packet(ERROR, 2)),
                (texts(RRQ, "/ram/made/early.xml", "octet"), packet(DATA, 1)),
                (texts(RRQ, "/ram/brought/early.xml", "octet"), packet(ERROR, 2)),
                (texts(WRQ, "/ram/brought/new", "octet"), packet(ERROR, 2)),
                (texts(WRQ, "/ram/no/new", "octet"), packet(ERROR, 1)), (packet(ACK, 1), packet(ERROR, 4))):
            with self.subTest(request):
                client = Peer(self)
                self.assertEqual(expected, client.ask(request, SERVER)[:len(expected)])
                client.send(packet(ERROR, 8))
        self.assertTrue(here("/ram/fifo").is_fifo())

    def test_who_may_read_and_write(self):
        make(here("/ram/open"), 1)
        subprocess.run("ip addr add 192.168.1.2/32 dev lo && ip addr add 10.1.1.2/32 dev lo", shell=True, check=True)
        Peer(self, "10.1.1.2").send(texts(RRQ, "/ram/open", "octet"), SERVER)
        self.assertTrue(wait_for(lambda: "(not in bts internal subnet)" in log()))
        for whitelist, opcode, name, answer in (
                (None, RRQ, "/ram/open", packet(DATA, 1)), (None, RRQ, "/safe/x", packet(ERROR, 2)),
                (None, WRQ, "/ram/in", packet(ERROR, 2)), ("192.168.1.3", RRQ, "/ram/open", packet(ERROR, 2)),
                # "/safe/x" does not exist.
                ("192.168.1.3 any", RRQ, "/ram/open", packet(DATA, 1)), ("192.168.1.3 any", RRQ, "/safe/x", packet(ERROR, 1)),
                ("192.168.1.3 192.168.1.2", WRQ, "/ram/in", packet(ACK, 0))):
            if whitelist:
                self.call("tagText", f"{TAGS}server.{'get' if opcode == RRQ else 'put'}whitelist", whitelist)

            def is_answered():  # as soon as the daemon has the new tag
                client = Peer(self, "192.168.1.2")
                first = client.ask(texts(opcode, name, "octet"), ("192.168.1.2", 69))
                client.send(packet(ERROR, 0))
                return first.startswith(answer)

            self.assertTrue(wait_for(is_answered, 20), (whitelist, name))

    def test_a_download_ignores_doubled_packets_and_unknown_senders_until_it_is_cancelled(self):
        data = make(here("/ram/down"), 2000)
        client, request = Peer(self), texts(RRQ, "/ram/down", "octet")
        client.ask(request, SERVER)
        task = client.other
        client.send(request, SERVER)
        self.assertEqual(packet(ERROR, 0), client.ask(texts(RRQ, "/ram/other", "octet"), SERVER)[:4])
        for host, stray, code in (("127.0.0.1", packet(ACK, 1), 5), ("127.0.0.1", b"x", 0), ("127.0.0.2", packet(ACK, 1), 4)):
            stranger = Peer(self, host)
            stranger.send(packet(ERROR, 0, b"close\0" if host != "127.0.0.1" else b"\0"), task)
            self.assertEqual(packet(ERROR, code), stranger.ask(stray, task)[:4])
        self.assertEqual(packet(DATA, 2, data[512:1024]), client.ask(packet(ACK, 1), task))
        client.send(packet(ACK, 1))
        self.assertEqual(packet(DATA, 3, data[1024:1536]), client.ask(packet(ACK, 2)))
        client.send(packet(ERROR, 0), SERVER)

    def test_an_upload_is_whole_or_gone(self):
        self.small_volume(here("/ram/small"))
        for size in (32769, 100_000):  # one byte too much, and much more
            make(here("/ram/much"), size)
            self.assertEqual([WRITE_ERROR, 3, "Disk full."],
                             self.call("tftpPutExt3", "127.0.0.1", "/ram/much", "/ram/small/f", 512, 20, 0))
            self.assertEqual([WRITE_ERROR, 3], self.call("tftpGetExt3", "127.0.0.1", "/ram/much", "/ram/small/g", 512, 20, 0))
            self.assertTrue(wait_for(lambda: not list(here("/ram/small").iterdir()) and tasks() == 0))
        for last, answer in ((packet(DATA, 3, b"gap"), packet(ERROR, 0)), (packet(DATA, 2, bytes(513)), packet(ERROR, 4)),
                             (packet(DATA, 2, b"end"), packet(ACK, 2))):
            client = Peer(self)
            self.assertEqual(packet(ACK, 0), client.ask(texts(WRQ, "/ram/up", "octet"), SERVER))
            self.assertEqual([packet(ACK, 1)] * 2, [client.ask(packet(DATA, 1, bytes(512))) for _ in range(2)])
            self.assertEqual(answer, client.ask(last)[:4])
            self.assertTrue(wait_for(lambda: here("/ram/up").exists() == (answer[1] == ACK)))
        self.assertEqual(bytes(512) + b"end", here("/ram/up").read_bytes())

    def test_a_broken_upload_does_not_harm_its_repetition(self):
        data = make(here("/ram/source"), 100)
        old = Peer(self)
        old.ask(texts(WRQ, "/ram//again", "octet"), SERVER)
        old.ask(packet(DATA, 1, bytes(512)))
        self.assertEqual(OK, self.call("tftpPut", "127.0.0.1", "/ram/source", "/ram/again"))
        self.assertEqual(packet(ERROR, 2), old.ask(packet(DATA, 2, b"late"))[:4])
        self.assertTrue(wait_for(lambda: tasks() == 0))
        self.assertEqual(data, here("/ram/again").read_bytes())

    def test_a_silent_client_is_given_up(self):
        set_in_daemon(self, TAGS + "server.timeout", 1)
        self.addCleanup(set_in_daemon, self, TAGS + "server.timeout", 255)
        self.assertEqual(packet(ACK, 0), Peer(self).ask(texts(WRQ, "/ram/silent", "octet"), SERVER))
        self.assertTrue(wait_for(lambda: not here("/ram/silent").exists(), 20))

    def test_a_flood_of_requests_is_bounded(self):
        """The flood of one host also leaves transfers for other hosts."""
        make(here("/ram/wanted"), 1)
        subprocess.run("ip addr add 192.168.1.4/32 dev lo", shell=True, check=True)
        clients = [Peer(self) for _ in range(200)]
        answers = [client.ask(texts(RRQ, "/ram/wanted", "octet"), SERVER)[1] for client in clients]
        self.assertEqual([DATA] * 80 + [ERROR] * 120, answers)
        other = Peer(self, "192.168.1.4")
        self.assertEqual(DATA, other.ask(texts(RRQ, "/ram/wanted", "octet"), ("192.168.1.4", 69))[1])
        for client in (*clients[:80], other):
            client.send(packet(ACK, 1))
        self.assertTrue(wait_for(lambda: tasks() == 0))
        self.assertEqual(OK, self.call("tftpGet", "127.0.0.1", "/ram/wanted", "/ram/got"))


class Client(TransferCase):
    def use_port(self, port):
        self.call("tagOwn", TAGS + "client.port", port)

    def begin(self, *call):
        """Returns the request that the call sends, and a socket that answers it as the server's transfer."""
        listener, task = Peer(self), Peer(self)
        self.use_port(listener.address[1])
        self.call.begin(*call)
        request = listener.receive()
        task.other = listener.other
        return request, listener, task

    def test_a_real_server(self):
        root = here("/ram/root")
        root.mkdir()
        server = subprocess.Popen([*peer("usr/sbin/in.tftpd"), "-L", "-4", "-c", "-u", "root", "-a", ":6900", "-s", root])
        self.addCleanup(server.wait)
        self.addCleanup(server.kill)
        self.assertTrue(wait_for(lambda: listens(6900), 20))
        Peer(self).send(texts(RRQ, "none", "octet"), ("127.0.0.1", 6900))  # Debian 13's server ignores its first request
        self.use_port(6900)
        for size, block in ((0, 1428), (512, 512), (1428, 1428), (200_000, 65464)):
            data = make(here("/ram/a"), size)
            self.assertEqual([OK, 0], self.call("tftpPutExt3", "127.0.0.1", "/ram/a", f"f{size}", block, 20, 0))
            self.assertTrue(wait_for(lambda: (root / f"f{size}").read_bytes() == data))
            self.assertEqual([OK, 0], self.call("tftpGetExt3", "127.0.0.1", f"f{size}", "/ram/b", block, 20, 0))
            self.assertEqual(data, here("/ram/b").read_bytes())
        self.assertEqual([READ_ERROR, 1, "File not found"], self.call("tftpGetExt3", "127.0.0.1", "none", "/ram/b", 512, 20, 0))
        self.assertEqual(data, here("/ram/b").read_bytes())

    def test_block_numbers_wrap(self):
        data = make(here("/ram/long"), 8 * 66000)
        blocks = [packet(DATA, number % 2**16, data[8 * number - 8:8 * number]) for number in range(1, 66002)]
        acks = [packet(ACK, number % 2**16) for number in range(1, 66002)]
        accepted = texts(OACK, "blksize", 8)

        def swap(peer, own, others):
            """Exchanges 100 packets at a time, because one at a time would take too long on a busy machine."""
            for first in range(0, len(own), 100):
                for sent in own[first:first + 100]:
                    peer.send(sent)
                expected = others[first:first + 100]
                self.assertEqual(expected, [peer.receive() for _ in expected])

        for opcode, name, *packets in (RRQ, "/ram/long", acks, blocks), (WRQ, "/ram/up", blocks, acks):
            client = Peer(self)
            self.assertEqual(accepted, client.ask(texts(opcode, name, "octet", "blksize", 8), SERVER))
            if opcode == RRQ:
                client.send(packet(ACK, 0))
            swap(client, *packets)
        task = self.begin("tftpPutExt3", "127.0.0.1", "/ram/long", "f", 8, 20, 0)[2]
        task.send(accepted)
        swap(task, acks, blocks)
        self.assertEqual([OK, 0], self.call.result())
        task = self.begin("tftpGetExt3", "127.0.0.1", "f", "/ram/down", 8, 20, 0)[2]
        self.assertEqual(packet(ACK, 0), task.ask(accepted))
        swap(task, blocks, acks)
        self.assertEqual([OK, 0], self.call.result())
        self.assertEqual([data] * 2, [here(f"/ram/{copy}").read_bytes() for copy in ("up", "down")])

    def test_a_download_with_lost_and_doubled_packets(self):
        request, listener, task = self.begin("tftpGetExt3", "127.0.0.1", "f", "/ram/lossy", 8, 1, 20)
        self.assertEqual([texts(RRQ, "f", "octet", "blksize", 8)] * 2, [request, listener.receive()])
        self.assertEqual([packet(ACK, 0)] * 3, [task.ask(texts(OACK, "blksize", 8)) for _ in range(2)] + [task.receive()])
        self.assertEqual(packet(ERROR, 5), Peer(self).ask(texts(OACK, "blksize", 8), task.other)[:4])
        for piece in (packet(DATA, 1, b"12345678"), packet(DATA, 1, b"12345678"), packet(DATA, 2, b"9")):
            task.send(piece)
        self.assertEqual(([OK, 0], b"123456789"), (self.call.result(), here("/ram/lossy").read_bytes()))

    def test_one_transfer_at_a_time_writes_to_a_name(self):
        get = ("tftpGetExt3", "127.0.0.1", "f", "/ram/one", 512, 20, 0)
        _, _, task = self.begin(*get)
        self.assertEqual(packet(ACK, 1), task.ask(packet(DATA, 1, b"a" * 512)))
        first, self.call = self.call, Caller(self)
        self.begin(*get)[2].send(packet(DATA, 1, b"b"))
        self.assertEqual([WRITE_ERROR, 2], self.call.result())
        self.assertTrue(wait_for(lambda: listens(69)))
        self.assertEqual(packet(ERROR, 2), Peer(self).ask(texts(WRQ, "/ram/one", "octet"), SERVER)[:4])
        task.send(packet(DATA, 2, b"a"))
        self.assertEqual(([OK, 0], b"a" * 513), (first.result(), here("/ram/one").read_bytes()))

    def test_an_upload_repeats_its_blocks_unchanged(self):
        data = make(here("/ram/twice"), 1024)
        _, _, task = self.begin("tftpPutExt3", "127.0.0.1", "/ram/twice", "f", 1428, 1, 20)
        self.assertEqual(packet(DATA, 1, data[:512]), task.ask(packet(ACK, 0)))
        for block, content in ((2, data[512:]), (3, b"")):
            task.send(packet(ACK, block - 1))
            while (first := task.receive())[3] != block:
                pass
            self.assertEqual([packet(DATA, block, content)] * 2, [first, task.receive()])
        task.send(packet(ACK, 3))
        self.assertEqual([OK, 0], self.call.result())

    def test_a_lost_block_is_resent_to_a_peer_that_repeats_its_ack(self):
        data = make(here("/ram/lost"), 10)
        _, _, task = self.begin("tftpPutExt3", "127.0.0.1", "/ram/lost", "f", 512, 1, 20)
        task.ask(packet(ACK, 0))

        def is_resent():
            task.send(packet(ACK, 0))
            return select.select([task.socket], [], [], 0.1)[0]

        self.assertTrue(wait_for(is_resent, 15))
        self.assertEqual(packet(DATA, 1, data), task.receive())
        task.send(packet(ACK, 1))
        self.assertEqual([OK, 0], self.call.result())

    def test_bad_first_answers(self):
        here("/ram/bad").write_bytes(b"old")
        for answer, result in ((texts(OACK, "blksize", 9000), [UNDEFINED, 0]), (texts(OACK, "tsize", 1), [UNDEFINED, 8]),
                               (b"\0\6blksize\0001428", [UNDEFINED, 8]), (packet(DATA, 1, bytes(1428)), [UNDEFINED, 4]),
                               (packet(ERROR, 2, b"x" * 600), [READ_ERROR, 2, "x" * 23]), (b"\0", [UNDEFINED, 0])):
            with self.subTest(answer[:20]):
                self.begin("tftpGetExt3", "127.0.0.1", "f", "/ram/bad", 1428, 20, 0)[2].send(answer)
                self.assertEqual((result, b"old"), (self.call.result(), here("/ram/bad").read_bytes()))
        self.assertEqual(TIMEOUT, self.call("tftpGetWithPort", "127.0.0.1", Peer(self).address[1], "f", "/ram/bad"))
        self.assertEqual(b"old", here("/ram/bad").read_bytes())

    def test_packets_without_progress_do_not_prolong_a_transfer(self):
        make(here("/ram/up"), 1)
        stranger = Peer(self, "127.0.0.2")
        for call, source, destination, answer in (("tftpGetExt3", "f", "/ram/endless", packet(DATA, 1, bytes(512))),
                                                  ("tftpPutExt3", "/ram/up", "f", packet(ACK, 0))):
            for repeats, sender in (answer, None), (packet(DATA, 7), stranger):
                with self.subTest(call, stranger=bool(sender)):
                    task = self.begin(call, "127.0.0.1", source, destination, 512, 1, 0)[2]
                    task.send(answer)

                    def is_over():
                        (sender or task).send(repeats, task.other)
                        return select.select([self.call.process.stdout], [], [], 0.1)[0]

                    self.assertTrue(wait_for(is_over, 20))
                    self.assertEqual([TIMEOUT, 0], self.call.result())

    def test_refused_calls_touch_nothing(self):
        here("/ram/kept").write_bytes(b"kept")
        os.mkfifo(here("/ram/pipe"))
        for result, *call in ((UNDEFINED, "tftpGet", "0.0.0.0", "f", "/ram/kept"), (UNDEFINED, "tftpGet", "NULL", "f", "/ram/kept"),
                              (UNDEFINED, "tftpGet", "127.0.0.1", "f" * 495, "/ram/kept"),
                              ([UNDEFINED, 0], "tftpGetExt3", "127.0.0.1", "f", "/ram/kept", 2**32 - 1, 1, 0),
                              (READ_ERROR, "tftpPut", "127.0.0.1", "/ram/none", "/ram/kept"),
                              (READ_ERROR, "tftpPut", "127.0.0.1", "/ram/pipe", "/ram/kept"),
                              (WRITE_ERROR, "tftpPut", "127.0.0.1", "/ram/kept", "/ram/kept"),
                              (WRITE_ERROR, "tftpGet", "127.0.0.1", "/ram//kept", "/ram/kept"),
                              (WRITE_ERROR, "tftpGet", "127.0.0.1", "/ram/kept", "/ram/pipe"),
                              (WRITE_ERROR, "tftpGet", "127.0.0.1", "/ram/kept", "/ram/no name")):
            self.assertEqual(result, self.call(*call), call)
        self.assertEqual((b"kept", True, False), (here("/ram/kept").read_bytes(), here("/ram/pipe").is_fifo(), here("/ram/no name").exists()))


run()
