"""Message traces, the log collector's files and the recorder."""
import contextlib, datetime, lzma, os, random, re, struct, subprocess, time, unittest

from support.courier import LOCAL, Courier, Dialogue, dialogue, unpack, words
from support.ids import *
from support.node import log, run, text, wait_for
from support.snapshot import Collector, snapshot
from support.transfer import NODES, here

CONTROLLER, COLLECTOR = LOCAL + AATRACE_CONTROLLER_CPID, LOCAL + AALOG_COLLECTOR_CPID
STREAMER, DRAIN = 0x1011 << 16 | AATRACE_LOG_COLLECTOR_CPID, 0x1011 << 16 | AASYSCOM_CONTROL_DRAIN_CPID
CONFIGURE = AATRACE_MON_CTRL_REQ_MSG
CONFIGURED = AATRACE_MON_CTRL_RESP_MSG
INDICATION = AATRACE_MON_IND_MSG
AGGREGATE = AATRACE_AGG_MON_IND_MSG
STOP_ALL = AATRACE_STOP_ALL_INSTANCES_REQ_MSG
STATUS = AATRACE_STATUS_REQ_MSG
START, STOP = AALOG_COLLECTOR_START_RAMDISK_REQ_MSG, AALOG_COLLECTOR_STOP_RAMDISK_REQ_MSG
ID, ELSEWHERE = 0x2345, 0x12010700
os.environ["QOX_SETTINGS"] = "qox.service.aatrace.maxfilesize=1 0x10097=0x8000 0x100A4=100 0x1002A=1 0x1002B=0x7777"


def request(target, ids=(ID,), ranges=(), heavy=(), mode=1, type=1, format=0, order=">"):
    def padded(values, count):
        return [*values, *[0] * count][:count]

    return struct.pack(f"{order}130I64s16IBBHI", mode, type, *padded([*sum(ranges, ()), *ids], 128), b"\1" * len(ranges),
                       *padded([id for id, _ in heavy], 8), *padded([divider for _, divider in heavy], 8),
                       target >> 24, target >> 16 & 0xFF, target & 0xFFFF, format)


def records(data):
    """Returns sender, receiver, id and payload of each record."""
    found = []
    while data:
        head = re.match(b"\0\0\5\0nmap\0\x16\0(.{21})\0\x16\0(.{21})\0\4\0N/A\0\7\0(.{6})\0\0{8}[{].{11}(.{4})", data, re.S)
        end = 96 + int.from_bytes(head[4], "little")
        assert end <= len(data) and int.from_bytes(data[84:88], "little") < 1e6
        found.append((head[1].decode(), head[2].decode(), int(head[3], 16), data[112:end]))
        data = data[end:]
    return found


class Case(unittest.TestCase):
    def setUp(self):
        self.client = dialogue(self, Courier)
        self.addCleanup(self.client.ask, CONTROLLER, STOP_ALL)

    def configure(self, client=None, target=None, **options):
        client = client or self.client
        payload = request(client.address if target is None else target, **options)
        return unpack(client.ask(CONTROLLER, CONFIGURE, payload, CONFIGURED, apf=2))[0]

    def indications(self):
        """Returns direction, sequence number and payload of the indications that have arrived."""
        found = []
        while message := self.client.receive(INDICATION, 0):
            found.append((*struct.unpack(">II", message.payload[4:12]), message.payload[48:]))
        return found


class Trace(Case):
    def test_an_indication(self):
        native = request(0x10110001, order="=")  # the controller replaces the CPID by the requester's
        self.assertEqual(words(0), self.client.ask(CONTROLLER, CONFIGURE, native, CONFIGURED))
        self.client.send(self.client.address, ID, b"ABCD")
        message = self.client.receive(INDICATION)
        *head, moment, _, zero, length, id, receiver, payload = struct.unpack(">3IQ3I2xHI8x4s", message.payload)
        self.assertEqual((2, [1, 2, 1], 0, 20, ID, self.client.address, b"ABCD"), (message.apf, head, zero, length, id, receiver, payload))
        self.assertAlmostEqual(time.time(), moment / 1e6, delta=30)
        self.assertTrue(self.client.receive(ID))
        self.assertEqual([], self.indications())

    def test_passwords_are_not_traced(self):
        change_password = AANET_USER_CHANGE_PASSWD_REQ_MSG
        for format in (0, 2):  # 0: as an indication, 2: in the log
            self.assertEqual(0, self.configure(ids=(change_password,), format=format))
            self.client.send(self.client.address, change_password, b"\x5a" * 32)
            self.assertEqual(b"\x5a" * 32, self.client.receive(change_password).payload)
        self.assertEqual([bytes(32)], [payload for *_, payload in self.indications()])
        self.assertTrue(wait_for(lambda: "Trace id:0x10e4" in log() and "HEX dump" in log()))
        self.assertNotRegex(log(), "(?i)(5a.?){4}")

    def test_large_messages(self):
        bulk, copied = dialogue(self, Dialogue, "bulk"), 65392 - 48
        for size, length in ((100_000, 0xFFFF), (5000, 5000)):
            self.assertEqual(0, self.configure())
            self.assertEqual("1", bulk.order("send", bulk.greeting, ID, size))
            payload = self.client.receive(INDICATION).payload
            self.assertEqual((min(size, copied) + 16, length), struct.unpack(">28xI12xH2x", payload[:48]))
            self.assertEqual(bytes(i % 251 for i in range(min(size, copied))), payload[48:])
        self.assertEqual(0, self.configure(format=2))
        bulk.order("send", bulk.greeting, ID, 100_000)
        self.assertTrue(wait_for(lambda: all(line in log() for line in (
            "seqNumber:1, len:100000", "AaTrace Large Message BCN", "AaTrace Large Message Payload HEX dump"))))

    def test_directions_and_heavy_load(self):
        other = dialogue(self, Dialogue, "troubled")
        for options, twice, expected in (({}, True, [(2, 1, b"0"), (3, 2, b"0")]), ({"mode": 2}, True, [(2, 1, b"0")]),
                                         ({"mode": 3}, False, [(3, 1, b"0")]), ({"mode": 0, "type": 0}, False, []),
                                         ({"heavy": [(ID, 3)]}, False, [(2, 1, b"0"), (2, 2, b"3")])):
            self.assertEqual(0, self.configure(**options))
            if twice:
                other.order("twice")
            for number in range(5 if "heavy" in options else 1):
                self.client.send(self.client.address, ID, b"%d" % number)
                self.assertTrue(self.client.receive(ID))
            self.assertEqual(expected, self.indications(), options)

    def test_requests_and_status(self):
        for options, status in (({"type": 2}, 5), ({"type": 0}, 18), ({"mode": 4}, 19), ({"format": 3}, 19), ({"target": 0x10000001}, 17),
                                ({"ids": ()}, 19), ({"ranges": [(0, 5)]}, 19), ({"ranges": [(6, 5)]}, 19), ({"heavy": [(ID, 1)]}, 19)):
            self.assertEqual(status, self.configure(**options), options)
        self.assertEqual(words(19), self.client.ask(CONTROLLER, CONFIGURE, bytes(8), CONFIGURED))
        self.client.send(CONTROLLER, AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG)  # only the daemon may end the service
        self.assertEqual(0, self.configure(ranges=[(0x7100, 0x71FF), (0, 0), (0x7180, 0x72FF), (5, 6)], ids=(0x7200, ID, ID), heavy=[(9, 2), (ID, 2), (ID, 4)]))
        status = self.client.ask(CONTROLLER, STATUS)
        self.assertEqual(struct.pack(">II", 0, 2) + request(self.client.address, ranges=[(0x7100, 0x72FF), (5, 6)], heavy=[(ID, 4)]) +
                         struct.pack(">II", self.client.address, 0) + request(0xFFFEFFFE, [0x7777], format=2) + struct.pack(">II", 0xFFFEFFFE, 0), status)
        others = [dialogue(self, Courier) for _ in range(4)]
        self.assertEqual([0, 0, 0, 20], [self.configure(other) for other in others])
        others[3].ask(CONTROLLER, STOP_ALL)
        self.assertTrue(others[0].receive(STOP_ALL + 1))
        self.assertEqual(8 + 664, len(self.client.ask(CONTROLLER, STATUS)))
        self.assertEqual(words(105, 7), self.client.ask(CONTROLLER, API_OM_TEST_MSG, words(105, 7), API_OM_TEST_RESP_MSG))

    def test_the_client_of_the_parameter_file_prints(self):
        self.client.send(DRAIN, 0x7777, b"ABCD")
        self.assertTrue(wait_for(lambda: "Outgoing Message Trace id:0x7777, rcv:0x10110612" in log()))

    def test_aggregation(self):
        self.assertEqual(0, self.configure(format=1))
        sizes = [952] * 4 + [4, 5000, 4]
        for size in sizes:
            self.client.send(DRAIN, ID, bytes(size))
        found = []
        while len(found) < len(sizes):
            message = self.client.receive()
            data = message.payload
            if message.id == AGGREGATE:
                self.assertEqual(len(data) - 8, int.from_bytes(data[4:8], "big"))
                data = data[8:]
            while data:
                *head, length = struct.unpack(">3I16xI", data[:32])
                found.append((message.id, *head, length - 16))
                data = data[32 + length:]
        self.assertEqual([(AGGREGATE if size < 4000 else INDICATION, 1, 2, i + 1, size) for i, size in enumerate(sizes)], found)

    def test_what_waits_for_its_aggregate_is_sent_when_the_trace_changes_or_ends(self):
        tags, timeout = dialogue(self, Dialogue, "troubled"), "qox.service.aatrace.aggregated.timeout"
        tags.order("tag", timeout, 20_000)
        self.addCleanup(tags.order, "tag", timeout, 0)
        for next in {"format": 0}, {"mode": 0, "type": 0}:
            self.assertEqual(0, self.configure(format=1))
            self.client.send(DRAIN, ID, b"last")
            self.assertEqual(0, self.configure(**next))
            self.assertTrue(self.client.receive(AGGREGATE, 0), next)

    def test_a_trace_ends_with_its_target_and_not_with_its_requester(self):
        requester, killed = dialogue(self, Courier), dialogue(self, Courier)
        self.assertEqual([0, 0], [self.configure(requester, target=self.client.address), self.configure(killed)])
        requester.end()
        killed.kill()
        self.assertTrue(wait_for(lambda: len(self.client.ask(CONTROLLER, STATUS)) == 8 + 2 * 664, 10))
        self.client.send(DRAIN, ID, b"ABCD")
        self.assertEqual([(2, 1, b"ABCD")], self.indications())

    def test_requesters_that_have_ended_make_room(self):
        for requester in [dialogue(self, Courier) for _ in range(4)]:
            # With format 2, the client is the log, which never ends.
            self.assertEqual(0, self.configure(requester, format=2))
            requester.end()
        self.assertEqual(0, self.configure())
        self.assertEqual(8 + 5 * 664, len(self.client.ask(CONTROLLER, STATUS)))

    def test_clients_that_vanished_on_another_node_make_room(self):
        controller = 0x1011 << 16 | AATRACE_CONTROLLER_CPID
        for format in 0, 2:  # to themselves, into the log
            self.client.ask(CONTROLLER, STOP_ALL)
            clients = [dialogue(self, Courier, f"{NODES[1]}/enter") for _ in range(4)]
            for client in clients:

                def configure():  # once the nodes have found each other
                    client.send(controller, CONFIGURE, request(client.address, format=format), 2)
                    return client.receive(CONFIGURED, 2)

                self.assertEqual(words(0), wait_for(configure).payload)
            self.assertEqual(20, self.configure())
            client.ask(client.address & 0xFFFF0000 | AASYSCOM_CONTROL_CPID, AASYSCOM_USER_LIST_REQ_MSG)  # the controller has its answer
            for client in clients:
                client.kill()
            self.assertTrue(wait_for(lambda: self.configure() == 0), format)

    def test_throttle(self):
        tags, window = dialogue(self, Dialogue, "troubled"), "qox.service.aatrace.timewindowsize"
        tags.order("tag", window, 600_000_000)
        self.addCleanup(tags.order, "tag", window, 0)
        self.assertTrue(wait_for(lambda: self.configure() == 0 and "timewindow: 600000000000 ticks" in log()))
        for _ in range(12):
            self.client.send(DRAIN, ID)
        self.assertEqual(10, len(self.indications()))

    def test_killed_senders_and_clients_that_do_not_read_block_no_others(self):
        deaf = dialogue(self, Courier)
        self.assertEqual([0, 0], [self.configure(deaf, ids=[ID + 1]), self.configure()])
        for _ in range(8):
            sender = dialogue(self, Dialogue, "troubled")
            print("send", ID + 1, 30_000, file=sender.process.stdin)
            time.sleep(random.uniform(0.01, 0.1))
            sender.kill()
        deaf.end()
        self.assertTrue(wait_for(lambda: self.client.send(DRAIN, ID, b"last") or b"last" in [each[2] for each in self.indications()]))
        records(snapshot("trace_msg.bin")["trace_msg.bin"])


class LogCollector(Case):
    def setUp(self):
        super().setUp()
        self.folder = here("/rpram/syslog")
        for path in self.folder.glob("*"):
            path.unlink()
        self.addCleanup(self.stop)

    def start(self, size, type):
        return unpack(self.client.ask(COLLECTOR, START, words(size, type)))[0]

    def stop(self):
        return unpack(self.client.ask(COLLECTOR, STOP))[0]

    def contents(self, extension):
        closed = r"log_\d{14}_\d{14}\.(log|bin)\.xz"
        self.assertTrue(wait_for(lambda: all(re.fullmatch(closed, name) for name in os.listdir(self.folder)), 20))
        return b"".join(lzma.decompress(path.read_bytes()) for path in sorted(self.folder.glob(f"*.{extension}.xz")))

    def test_lines_arrive_in_order_through_rotations_and_quick_restarts(self):
        self.assertEqual([2, 2, 2, 6], [self.start(81919, 0), self.start(163839, 2), self.start(1 << 20, 3), self.stop()])
        printer = dialogue(self, Dialogue, "troubled")
        for word, count in (("long", 1000), ("a", 1), ("b", 1), ("c", 1)):
            self.assertEqual([0, 5], [self.start(3 << 30, 0), self.start(3 << 30, 0)])
            printer.order("print", f"numbered-{word}", count)
            self.assertTrue(wait_for(lambda: f"numbered-{word} {count - 1} ".encode() in self.so_far(), 20))
            self.assertEqual(0, self.stop())
        self.assertEqual([*(b"long %d" % i for i in range(1000)), b"a 0", b"b 0", b"c 0"], re.findall(rb"numbered-(\w+ \d+)", self.contents("log")))

    def test_a_clock_that_restarts_does_not_lose_the_lines_before_a_crash(self):
        self.assertEqual([0, 0], [self.start(3 << 30, 0), self.stop()])
        first = datetime.datetime.strptime(os.listdir(self.folder)[0][4:18], "%Y%m%d%H%M%S")
        left = [self.folder / f"log_{first + datetime.timedelta(seconds=second):%Y%m%d%H%M%S}.log" for second in range(60)]
        for path in left:
            path.write_text("last words")
        self.assertEqual([0, 0], [self.start(3 << 30, 0), self.stop()])
        self.assertEqual({"last words"}, set(map(text, left)))

    def test_on_a_full_volume_the_newest_lines_are_kept(self):
        self.folder.mkdir(exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=256k", "full", self.folder], check=True)
        self.addCleanup(subprocess.run, ["umount", "-l", self.folder], check=True)
        for number in range(8):
            (self.folder / f"log_{number:014}_{number:014}.log").write_bytes(os.urandom(0x8000))
        printer = dialogue(self, Dialogue, "troubled")
        self.assertEqual(0, self.start(3 << 30, 0))

        def arrives(word):
            printer.order("print", f"numbered-{word}", 300)
            return wait_for(lambda: f"numbered-{word} 299 ".encode() in self.so_far(), 3)

        for word in ("first", "second"):
            # Lines get lost for a moment if others fill the volume again and again.
            self.assertTrue(wait_for(lambda: arrives(word)), os.listdir(self.folder))
            with contextlib.suppress(OSError):  # the collector may write at the same time
                (self.folder / "of_others").write_bytes(bytes(os.statvfs(self.folder).f_bavail * 4096))
        self.stop()

    def test_logs_from_before_the_clock_was_set_back_go_first(self):
        self.assertEqual([0, 0], [self.start(3 << 30, 0), self.stop()])
        now = datetime.datetime.strptime(os.listdir(self.folder)[0][4:18], "%Y%m%d%H%M%S")
        before, after = [self.folder / f"log_{now + datetime.timedelta(hours=hours):%Y%m%d%H%M%S}_.log.xz" for hours in (1, -1)]
        for seconds in 3600, 0:  # 0: summer time has ended, and only the local time was set back
            for path in before, after:
                path.write_bytes(bytes(60_000))
            os.utime(before, (time.time() + seconds,) * 2)
            self.assertEqual([0, 0], [self.start(100_000, 0), self.stop()])
            self.assertEqual([not seconds, bool(seconds)], [before.exists(), after.exists()])

    def test_files_of_other_programs_neither_count_nor_go(self):
        self.folder.mkdir(exist_ok=True)
        (self.folder / "log_00000000000000_00000000000000.log.xz").write_bytes(lzma.compress(b"oldest"))
        others = [self.folder / name for name in ("a.log", "log_of_others.bin")]
        for path in others:
            path.write_bytes(bytes(200_000))
        self.assertEqual([0, 0], [self.start(163840, 2), self.stop()])
        for path in others:
            path.unlink()
        self.assertIn(b"oldest", self.contents("log"))

    def so_far(self):
        try:
            return b"".join(lzma.decompress(path.read_bytes()) if path.suffix == ".xz" else path.read_bytes() for path in self.folder.glob("*"))
        except FileNotFoundError:
            return b""

    def test_traces_make_room_for_themselves(self):
        self.folder.mkdir(exist_ok=True)
        (self.folder / "log_00000000000000_00000000000000.log.xz").write_bytes(lzma.compress(b"of the other feed"))
        self.assertEqual([0, 0], [self.configure(target=STREAMER), self.start(100_000, 1)])
        self.client.send(STREAMER, INDICATION, bytes(28) + b"\xFF" * 4 + bytes(16))
        payloads = [os.urandom(10_000) for _ in range(40)]
        for payload in payloads:
            self.client.send(DRAIN, ID, payload)
        self.assertTrue(wait_for(lambda: payloads[-1][:100] in self.so_far(), 20))
        self.assertEqual(0, self.stop())
        kept = records(self.contents("bin"))
        sender = f"0x10/0x11/Task:0x{self.client.address & 0xFFFF:04X}"
        # Only those that were recorded, because messages of a burst may get lost.
        here = [payload for payload in payloads if payload in [record[-1] for record in kept]]
        self.assertEqual([(sender, "0x10/0x11/Task:0x0612", ID, payload) for payload in here], kept)
        self.assertEqual(payloads[-1], here[-1])
        self.assertLess(len(kept), 14)
        self.assertEqual(b"of the other feed", self.contents("log"))


class Recorder(Case):
    FTP_LOGIN = AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ

    def recorded(self):
        return [record[1:] for record in records(snapshot("trace_msg.bin")["trace_msg.bin"])
                if record[2] in (ID, ID + 1, self.FTP_LOGIN)]

    def test_it_keeps_what_leaves_the_node_also_after_a_collector_gave_up(self):
        self.recorded()
        for receiver in (ELSEWHERE, DRAIN, 0x22010700):
            self.client.send(receiver, ID, b"ABCD")
        self.client.send(ELSEWHERE, self.FTP_LOGIN, b"password")
        collector = dialogue(self, Collector)
        for server in collector.servers():
            collector.names(server)
            collector.select(server, ["trace_msg.bin"])
            collector.stop(server)
        dialogue(self, Collector).leave("trace_msg.bin")
        self.client.send(ELSEWHERE, ID + 1)
        self.assertEqual([("0x12/0x01/Task:0x0700", ID, b"ABCD"), ("0x12/0x01/Task:0x0700", ID + 1, b"")], self.recorded())
        self.assertEqual([], self.recorded())

    def test_the_oldest_make_room(self):
        for number in range(40):
            self.client.send(ELSEWHERE, ID, bytes([number]) * 50_000)
        kept = [record[2][0] for record in self.recorded()]
        self.assertEqual(list(range(40))[-len(kept):], kept)
        self.assertIn(len(kept), (19, 20))


run(nodes=2)
