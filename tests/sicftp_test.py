"""SicFtp between two whole nodes: the calls, the messages, and peers that send wrong data or end."""
import lzma, os, struct

from support.bulk import daemon, end_daemon, start_daemon
from support.ids import *
from support.node import run, wait_for
from support.shell import ask
from support.transfer import Caller, TransferCase, here, make, there

OWN, OTHER = 0x1011, 0x1021
GET = AAFILE_SICFTP_GET_REQ_MSG
PUT = AAFILE_SICFTP_PUT_REQ_MSG
REMOVE = AAFILE_SICFTP_REMOVE_REQ_MSG
LIST = AAFILE_SICFTP_LIST_REQ_MSG
COPY = AAFILE_SICFTP_COPY_REQ_MSG
EXISTS = AAFILE_SICFTP_EXISTS_REQ_MSG
BIG, LITTLE = 2, 3
ALICE, BOB = 0x0700, 0x0701


def record(name, *words, order=">"):
    return struct.pack(f"{order}240s{len(words)}I", name.encode(), *words)


class SicFtp(TransferCase):
    def setUp(self):
        super().setUp()
        self.await_other_node()

    def ask(self, id, payload, cpid=ALICE, format=BIG, words=1):
        """Returns the result words of the other node's answer, and the bytes behind them."""
        self.call.send(cpid, OTHER << 16 | AAFILE_SICFTP_CPID, id, payload, format)
        answer_id, _, answer = self.call.receive()
        self.assertEqual((id + 1, payload[:239]), (answer_id, answer[:239]))
        return *struct.unpack_from(f">{words}i", answer, 240), answer[240 + 4 * words:]

    def test_files_travel_both_ways(self):
        for size in (0, 1, 10240, 20480, 20481, 1_000_000):
            data = make(here(f"/ram/a{size}"), size)
            self.assertEqual(0, self.call("put", OTHER, f"/ram/a{size}", f"/ram/b{size}"))
            self.assertEqual([0, size], self.call("size", OTHER, f"/ram/b{size}"))
            self.assertEqual(0, self.call("get", OTHER, f"/ram/b{size}", f"/ram/c{size}"))
            self.assertEqual(0, self.call("getXz", OTHER, f"/ram/b{size}", f"/ram/d{size}"))
            self.assertEqual([data] * 3, [there(f"/ram/b{size}").read_bytes(), here(f"/ram/c{size}").read_bytes(),
                                          lzma.decompress(here(f"/ram/d{size}").read_bytes())])

    def test_any_block_and_chunk_size_works(self):
        data = make(here("/ram/sized"), 200_000)
        for number, (chunk, block) in enumerate(((1000, 5000), (7001, 999), (2**32 - 1, 2**32 - 1), (0, 0))):
            self.call("tag", "qox.service.aafile.sicftp.chunksize", chunk)
            self.call("tag", "qox.service.aafile.sicftp.blocksize", block)
            self.assertEqual(0, self.call("put", OTHER, "/ram/sized", f"/ram/sized{number}"))
            self.assertEqual(0, self.call("get", OWN, "/ram/sized", f"/ram/sized{number}"))
            self.assertEqual([data] * 2, [side(f"/ram/sized{number}").read_bytes() for side in (here, there)])

    def test_directories(self):
        self.assertEqual([0, -9], [self.call("createDir", OTHER, "/ram/dir") for _ in range(2)])
        self.assertEqual([0, 0], self.call("list", OTHER, "/ram/dir"))
        names = [f"f{number:02}" for number in range(12)]
        for name in names:
            make(there(f"/ram/dir/{name}"), 10)
        self.assertEqual(0, self.call("copyDir", OTHER, "/ram/dir", "/ffs/dir"))
        self.assertEqual(0, self.call("copy", OTHER, "/ram/dir/f00", "/ffs/dir/copy"))
        self.assertEqual(0, self.call("remove", OTHER, "/ffs/dir/f00"))
        for call, expected in (("list", ["copy"] + names[1:]),
                               ("listRecursive", [f"/ffs/dir/{name}" for name in ["copy"] + names[1:]])):
            result, count, *entries = self.call(call, OTHER, "/ffs/dir")
            self.assertEqual((0, 12, expected), (result, count, sorted(entries)))
        self.assertEqual([0, 120], self.call("size", OTHER, "/ffs/dir"))
        self.assertEqual([0, 1], self.call("exists", OTHER, "/ffs/dir/copy"))
        self.assertEqual(0, self.call("removeDir", OTHER, "/ffs/dir"))
        self.assertEqual([-4, 0], self.call("exists", OTHER, "/ffs/dir"))

    def test_refusals_leave_everything_as_it_was(self):
        for side in (here, there):
            side("/ram/kept").write_bytes(b"kept" * 20000)
            os.mkfifo(side("/ram/fifo"))
            self.small_volume(side("/ram/small"))
            with side("/ram/huge").open("w") as huge:
                huge.truncate(2**32 + 10)
        for expected, *call in (
                (-3, "put", OTHER, "/ram/kept", "/ram/kept"), (-3, "put", OWN, "/ram/kept", "/ram/kept"),
                (-3, "get", OTHER, "/ram/kept", "/ram/kept"), (-3, "copy", OTHER, "/ram/kept", "/ram//kept"),
                (-4, "put", OTHER, "/ram/none", "/ram/new"), (-4, "get", OTHER, "/ram/none", "/ram/new"),
                (-4, "put", OTHER, "/ram/fifo", "/ram/new"), (-4, "get", OTHER, "/ram/fifo", "/ram/new"),
                (-3, "put", OTHER, "/ram/kept", "/ram/fifo"), (-7, "copy", OTHER, "/ram/fifo", "/ram/new"),
                ([-4, 0], "size", OTHER, "/ram/fifo"), ([-4, 0], "exists", OTHER, "/ram/fifo"),
                (-5, "get", OTHER, "/ram/../early.xml", "/ram/new"), (-6, "put", OTHER, "/ram/kept", "/ram/../new"),
                (-8, "removeDir", OTHER, "/ram/.."), ([-8, 0], "list", OTHER, "/nowhere"),
                ([-4, 0], "size", OTHER, "/nowhere/x"), (-24, "copy", OTHER, "/ram/kept", "/nowhere/x"),
                (-23, "copy", OTHER, "/ram/kept", "/ram/a*b"), (-12, "put", OTHER, "/ram/kept", "/ram/" + "x" * 230),
                (-16, "put", OTHER, "/ram/kept", "/ram/small"), (-16, "get", OTHER, "/ram/kept", "/ram/small"),
                (-14, "put", OTHER, "/ram/kept", "/ram/small/new"), (-14, "get", OWN, "/ram/kept", "/ram/small/new"),
                (-21, "put", OTHER, "/ram/huge", "/ram/new"), (-21, "get", OTHER, "/ram/huge", "/ram/new"),
                (-4, "get", OTHER, "NULL", "/ram/new"), (-18, "remove", 0, "/ram/kept"),
                ([-24, 0], "size", 0xFFFE, "/ram/kept")):
            with self.subTest(call):
                self.assertEqual(expected, self.call(*call))
        for side in (here, there):
            self.assertEqual(b"kept" * 20000, side("/ram/kept").read_bytes())
            self.assertEqual([], [*side("/ram").glob("new*"), *side("/ram").glob("*.part"), *side("/ram/small").iterdir()])

    def test_one_writer_for_each_name(self):
        make(here("/ram/other"), 1)
        data = make(there("/ram/source"), 500_000)
        slow = Caller(self)
        slow("tag16", "qox.service.aafile.sicftp.client.get.delay", 100)
        slow.begin("get", OTHER, "/ram/source", "/ram/once")
        self.assertTrue(wait_for(here("/ram/once.part").exists))
        self.assertEqual([-2] * 3, [self.call("get", OTHER, "/ram/source", "/ram/once"),
                                    self.call("getXz", OTHER, "/ram/source", "/ram/once"),
                                    self.call("put", OWN, "/ram/other", "/ram/once")])
        self.assertEqual(-6, self.call("copy", OWN, "/ram/other", "/ram/once.part"))
        self.assertEqual((0, data), (slow.result(), here("/ram/once").read_bytes()))

    def test_messages_of_a_download(self):
        data = make(there("/ram/wire"), 25000)
        self.assertEqual((0, 25000, 0, 0, 10240, data[:10240] + bytes(4)), self.ask(GET, record("/ram/wire", 0), words=5))
        self.assertEqual((0, 25000, 20480, 1, 4520, data[20480:] + bytes(4)),
                         self.ask(GET, record("/ram/wire", 20480, order="<"), BOB, LITTLE, words=5))
        self.assertEqual(-6, self.call("remove", OTHER, "/ram/./wire"))
        # Refused, because a download is reading this file.
        self.assertEqual(-6, self.ask(PUT, record("/ram/wire", 0, 0, 1, 0))[0])
        os.truncate(there("/ram/wire"), 20000)
        self.assertEqual((0, 25000, 19000, 1, 1000), self.ask(GET, record("/ram/wire", 19000), words=5)[:5])
        self.assertEqual(0, self.call("remove", OTHER, "/ram/wire"))

    def test_messages_of_an_upload(self):
        self.assertEqual((-20, bytes(12)), self.ask(PUT, record("/ram/up", 4, 2, 1, 2) + b"cd"))
        self.assertEqual(-21, self.ask(PUT, record("/ram/up", 4, 0, 1, 60000) + b"ab")[0])
        for start in (b"xxxxxxxx", b"ab"):
            self.assertEqual(0, self.ask(PUT, record("/ram/up", 4, 0, 0, len(start)) + start)[0])
        self.assertEqual(-6, self.ask(PUT, record("/ram/up", 0, 0, 1, 0), BOB)[0])
        self.assertFalse(there("/ram/up").exists())
        self.assertEqual((0, 2, 1, 2, b""), self.ask(PUT, record("/ram/up", 4, 2, 1, 2) + b"cd", words=4))
        self.assertEqual(b"abcd", there("/ram/up").read_bytes())

        self.assertEqual(0, self.ask(PUT, record("/ram/late", 1, 0, 0, 0))[0])
        there("/ram/late").write_text("first")
        self.assertEqual(-3, self.ask(PUT, record("/ram/late", 1, 0, 1, 1) + b"x")[0])
        self.assertEqual(("first", []), (there("/ram/late").read_text(), [*there("/ram").glob("late.*")]))

    def test_short_messages_and_greedy_listings(self):
        for id in (GET, PUT, LIST, COPY, REMOVE, AAFILE_SICFTP_WORKER_RESULT_MSG, AAFILE_SICFTP_GC_TIMER_MSG, 0x7777):
            self.call.send(ALICE, OTHER << 16 | AAFILE_SICFTP_CPID, id, b"/ram/x", BIG)
        self.assertEqual(-4, self.ask(EXISTS, b"/ram/" + b"x" * 235)[0])
        there("/ram/many").mkdir()
        for number in range(1200):
            there(f"/ram/many/{number:060}").touch()
        result, total, _, first, text = self.ask(LIST, record("/ram/many/", 0, 100000), words=4)
        self.assertEqual((0, 1200, first), (result, total, text.count(b"\n")))
        self.assertEqual(-21, self.ask(LIST, record("/ram/many/", 1201, 5))[0])
        self.assertEqual(-10, self.call("removeDir", OTHER, "/ram/many/"))
        self.assertEqual((0, 1200, first, 1200 - first), self.ask(LIST, record("/ram/many/", first, 1200), words=4)[:4])
        self.assertEqual(0, self.call("removeDir", OTHER, "/ram/many/"))

    def test_unfinished_transfers_are_bounded(self):
        there("/ram/flood").mkdir()
        names = [f"/ram/flood/{number}" for number in range(260)]
        self.assertEqual([0] * 256 + [-12] * 4, [self.ask(PUT, record(name, 1, 0, 0, 0))[0] for name in names])
        self.assertEqual([0] * 256, [self.ask(PUT, record(name, 0, 0, 1, 0))[0] for name in names[:256]])
        self.assertEqual(0, self.call("get", OTHER, names[0], "/ram/after"))

    def test_shell_command(self):
        make(here("/ram/told"), 100)
        there("/ram/shown").mkdir()
        for line, answer in (("-p 0x1021 /ram/told /ram/shown/a", "Ok"), ("-l 4129 /ram/shown", "1. 'a' "),
                             ("-g 0x1021 /ram/shown/a /ram/told", "Destination file already exists"),
                             ("-r 0x11021 /ram/shown/a", "Ok"), ("-r 0x1021 /ram/shown/a", "Source file not found"),
                             ("-g 0x1021", "QOX SICFTP Service Command")):
            self.assertIn(answer + "\r\n", ask("sicftp " + line))

    def test_a_node_and_then_a_client_die_in_mid_transfer(self):
        data = make(here("/ram/long"), 3_000_000)
        there("/ram/long").write_bytes(data)
        slow = Caller(self)
        slow("timeout", 1_000_000)
        slow("tag16", "qox.service.aafile.sicftp.client.get.delay", 50)
        slow.begin("get", OTHER, "/ram/long", "/ram/cut")
        self.assertTrue(wait_for(lambda: here("/ram/cut.part").exists() and here("/ram/cut.part").stat().st_size, 20))
        end_daemon(2)
        self.assertEqual(-1, slow.result())
        self.assertEqual([], list(here("/ram").glob("cut*")))

        there("/early.xml").write_text(there("/early.xml").read_text().replace(
            "</config>", '<tag name="qox.service.aafile.sicftp.server.timeout" type="u32">2</tag></config>'))
        start_daemon(2)
        self.await_other_node()
        pid = daemon(2)
        slow("timeout", 60_000_000)
        slow("tag16", "qox.service.aafile.sicftp.client.put.delay", 60_000)
        os.truncate(here("/ram/long"), 25_000)
        self.small_volume(there("/ram/small"))  # too small for this file and the first block of another upload
        slow.begin("put", OTHER, "/ram/long", "/ram/small/cut")
        self.assertTrue(wait_for(there("/ram/small/cut.part").exists, 20))
        slow.process.kill()
        self.assertTrue(wait_for(there("/ram/small/cut.part.outdated").exists, 20))
        self.assertEqual(0, self.call("put", OTHER, "/ram/long", "/ram/small/cut"))
        self.assertEqual((data[:25_000], pid), (there("/ram/small/cut").read_bytes(), daemon(2)))
        self.assertEqual(["cut"], os.listdir(there("/ram/small")))


run(nodes=2)
