"""The output of all processes' prints from a real node: standard output, files, UDP."""
import collections, concurrent.futures, os, random, re, select, signal, socket, struct, subprocess, threading, time, unittest

from support.bulk import end_daemon, start_daemon
from support.logs import STARTUP, Since, log
from support.ids import *
from support.node import OTHER_ORDER, PATIENCE, Application, await_output, run, text, wait_for
from support.shell import ask

CONTROLS_SET, CONTROLS_GET = str(AASYSLOG_CONTROLS_SET_REQ_MSG), str(AASYSLOG_CONTROLS_GET_REQ_MSG)
FREEZE, UNFREEZE = AASYSLOG_RUNTIME_FREEZE_REQ_MSG, AASYSLOG_RUNTIME_UNFREEZE_REQ_MSG
DEFAULT, UDP, CONSOLE, CONSUMER_RATE = 1, 2, 4, "0x100A4"
LINE = re.compile(r"^([0-9a-f]{2}) node1-(.)-(\w*) <\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{6}Z> [0-9A-F]+ (.*)\r\n$", re.S)


class Client:
    """An application that runs the given commands."""

    def __init__(self, *where):
        self.process = subprocess.Popen([*where, "printing"], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.do()

    def do(self, *words):
        """Runs the commands, and returns the lines that the application wrote."""
        print(*words, sep="\t", file=self.process.stdin, flush=True)
        return list(iter(lambda: self.process.stdout.readline().strip(), "."))

    def kill(self):
        self.process.kill()
        self.process.communicate()


def controls(level, mode, port=0):
    """Sets the levels and the output. Returns the status of the answer."""
    payload = struct.pack("III4sII", level, level, mode, bytes([127, 0, 0, 1]) if port else bytes(4), port, 0)
    return struct.unpack("I", bytes.fromhex(client.do("send", CONTROLS_SET, payload.hex())[0])[:4])[0]


def send(port, *datagrams):
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as sender:
        for datagram in datagrams:
            sender.sendto(datagram, ("127.0.0.1", port))


class Receiver:
    """Gets the node's prints by UDP inside a with block."""

    def __enter__(self):
        self.socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 8 << 20)
        self.socket.bind(("127.0.0.1", 0))
        self.port = self.socket.getsockname()[1]
        self.lines, self.packets = [], []
        self.thread = threading.Thread(target=self.receive, daemon=True)
        self.thread.start()
        assert controls(1, UDP, self.port) == 0
        return self

    def __exit__(self, *_):
        controls(1, CONSOLE)
        while self.thread.is_alive():  # after a flood, the socket may have no room for the end mark
            send(self.port, b"")
            self.thread.join(0.05)
        self.socket.close()

    def receive(self):
        while data := self.socket.recv(65536):
            self.packets.append(data)
            self.lines += data.decode(errors="replace").split("\0")[:-1]

    def has(self, text):
        return any(text in line for line in list(self.lines))


def setUpModule():
    global client
    await_output()
    client = Client()


def tearDownModule():
    client.kill()


class Output(unittest.TestCase):
    def test_the_daemons_output_is_the_log(self):
        starting = re.findall(r"AaStartupCeServiceStart: Starting (\w+)", log())
        self.assertEqual(["AaIPC", "AaConfig", "AaSysLog", "AaSysCom", "AaPro"],
                         [name for name in starting if name in ("AaIPC", "AaConfig", "AaSysLog", "AaSysCom", "AaPro")])
        files = Since(), Since(STARTUP)
        client.do("print", 4, "hello node")
        for file in files:
            self.assertTrue(wait_for(lambda: file.has("ERR/EXTLOG/ClimateControl, hello node")), file.path)

    def test_output_to_nowhere_does_not_feed_itself(self):
        self.addCleanup(controls, 1, CONSOLE)
        complaints = []  # lost packets are logged once a minute
        for target in 0x10110777, 0x10120777, 0x77770601:
            since = Since(STARTUP)
            payload = struct.pack("III4sII", 1, 1, 3, bytes(4), 0, target)
            client.do("send", CONTROLS_SET, payload.hex(), "many", f"to{target:x}", 1, 30, 20000)
            self.assertTrue(wait_for(lambda: since.has(f"to{target:x} t0 n30\r")))
            controls(1, CONSOLE)
            complaints.append(len(re.findall("0x0?976", since.read())))
            self.assertLess(complaints[-1], 5, since.text)
        self.assertTrue(any(complaints))

    def test_output_to_the_own_receiver_is_refused(self):
        since = Since(STARTUP)
        self.assertEqual(0, controls(1, UDP, 4000))
        client.do("many", "echo", 1, 20, 20000)
        self.assertEqual(0, controls(1, CONSOLE))
        client.do("print", 4, "quiet again")
        self.assertTrue(wait_for(lambda: since.has("quiet again")))
        self.assertEqual(20, since.text.count("echo t0"))

    def test_lines_that_return_through_a_ring_of_nodes_are_dropped(self):
        since = Since(STARTUP)
        with Receiver() as receiver:
            client.do("print", 4, "round")
            self.assertTrue(wait_for(lambda: receiver.has("round")))
            packet = next(packet for packet in receiver.packets if b"round" in packet)
            send(4000, packet, packet.replace(b"round", b"other"))
            self.assertTrue(wait_for(lambda: receiver.has("other")))
            self.assertEqual(1, sum("round" in line for line in receiver.lines))
        self.assertEqual(1, since.read().count("round"))

    def test_every_print_arrives_once_and_in_order(self):
        processes, threads, count = 4, 4, 120
        with Receiver() as receiver:
            applications = [Application("printing", "many", f"p{p}", str(threads), str(count), "10000")
                            for p in range(processes)]
            wanted = processes * threads * count
            wait_for(lambda: sum("/ClimateControl, p" in line for line in list(receiver.lines)) >= wanted)
            for application in applications:
                self.assertEqual(0, application.end()[1])
            found = collections.defaultdict(list)
            previous = None
            for line in receiver.lines:
                fields = LINE.match(line)
                self.assertIsNotNone(fields, line)
                number = int(fields[1], 16)
                self.assertIn(previous, (None, number - 1 if number > 1 else 255), line)
                previous = number
                if match := re.match(r"ERR/EXTLOG/ClimateControl, (p\d t\d) n(\d+)$", fields[4]):
                    self.assertEqual("printin", fields[3])
                    found[match[1]].append(int(match[2]))
            self.assertEqual(processes * threads, len(found))
            for name, numbers in found.items():
                self.assertEqual(list(range(1, count + 1)), numbers, name)
            self.assertLessEqual(max(map(len, receiver.packets)), 1472)


class Filters(unittest.TestCase):
    def test_levels_act_in_every_process(self):
        with Receiver() as receiver:
            client.do("print", 1, "dbg off", "rad", 0x23000A, 1, "print", 1, "dbg on", "print", 3, "wrn all")
            self.assertTrue(wait_for(lambda: receiver.has("wrn all")))
            self.assertTrue(receiver.has("dbg on"))
            self.assertFalse(receiver.has("dbg off"))

            self.assertEqual(0, controls(4, UDP, receiver.port))
            self.assertEqual(2, controls(4, 9, receiver.port))
            self.assertEqual(2, controls(7, UDP, receiver.port))
            current = bytes.fromhex(client.do("send", CONTROLS_GET, "")[0])
            self.assertEqual(struct.pack("IIII4sI", 0, 4, 4, UDP, bytes([127, 0, 0, 1]), receiver.port), current[:24])
            client.do("print", 3, "wrn low", "print", 4, "err high")
            self.assertTrue(wait_for(lambda: receiver.has("err high")))
            self.assertFalse(receiver.has("wrn low"))

            client.do("post", FREEZE, "00000000")
            self.assertEqual(0, controls(3, UDP, receiver.port))  # ends the freeze; the next freeze must still work
            read = client.do("post", FREEZE, "00000000", "send", CONTROLS_GET, "")[0]
            # Writing the same settings again must not end the freeze.
            client.do("send", CONTROLS_SET, read[8:], "print", 5, "vip frozen")
            # Nor may writing them after the freeze switch the log off.
            client.do("post", UNFREEZE, "00000000", "send", CONTROLS_SET, read[8:], "print", 5, "vip again")
            self.assertTrue(wait_for(lambda: receiver.has("vip again")))
            self.assertFalse(receiver.has("vip frozen"))

            client.do("post", FREEZE, "00000000")
            self.assertEqual(0, controls(6, UDP, receiver.port))  # off, also after the freeze
            read = client.do("post", UNFREEZE, "00000000", "send", CONTROLS_GET, "")[0]
            self.assertEqual(struct.pack("I", 6).hex(), read[8:16])


class Trouble(unittest.TestCase):
    def setUp(self):
        self.since = Since()

    def client(self):
        client = Client()
        self.addCleanup(client.kill)
        return client

    def is_printed(self, text):
        return wait_for(lambda: self.since.has(text))

    def test_overload_is_reported_in_steps_until_it_ends(self):
        flooding = self.client()
        self.assertEqual(["0 0"], flooding.do("domain", 5, "SMALL", 60000))
        self.addCleanup(ask, f"rad -w {CONSUMER_RATE} 1")
        ask(f"rad -w {CONSUMER_RATE} {-100 & 0xFFFFFFFF}")  # the consumer reads once a second
        flooding.do("many", "flood", 2, 4000, 0)
        ask(f"rad -w {CONSUMER_RATE} 1")
        self.assertTrue(self.is_printed("(SMALL) dropped to LoadLevel1"))
        notices = re.findall(r"AaSyslog buffer 5 \(SMALL\) (?:is (full)|reached (\w+)|(dropped to \w+))", self.since.text)
        steps = ["".join(notice) for notice in notices]
        self.assertEqual(["LoadLevel2", "LoadLevel3", "full"], steps[:3])
        self.assertEqual("dropped to LoadLevel1", steps[-1])
        flooding.do("print", 2, "inf afterwards")
        self.assertTrue(self.is_printed("inf afterwards"))

    def test_killed_printers_disturb_no_others(self):
        steady = Application("printing", "many", "steady", "1", "1200", "1000")
        moments = random.Random(1)

        def live_and_die(_):
            killed = Client()
            print("many\tkilled\t2\t1000000\t1", file=killed.process.stdin, flush=True)
            time.sleep(0.002 * moments.random())
            killed.kill()

        with concurrent.futures.ThreadPoolExecutor(10) as lives:
            self.assertEqual(50, len(list(lives.map(live_and_die, range(50)))))
        self.assertTrue(self.is_printed("steady t0 n1200\r"))
        self.assertEqual(list(range(1, 1201)), [int(n) for n in re.findall(r"steady t0 n(\d+)", self.since.text)])
        self.assertEqual(0, steady.end()[1])

    def test_signal_handlers_print_through_messages(self):
        self.client().do("signals", 300, "print", 4, "went on")
        self.assertTrue(self.is_printed("went on"))
        self.assertTrue(self.is_printed("/signal "))

    def test_killed_interrupt_printers_release_their_places(self):
        daemon = os.environ["QOX_CE_PID"]
        path = next(line.split()[5] for line in text(f"/proc/{daemon}/maps").splitlines() if "AASYSLOG_SHM" in line)
        with open(path, "r+b", buffering=0) as shared:
            os.pwrite(shared.fileno(), struct.pack("I", 100), 2060)  # as if 100 threads had been killed inside the call
        self.assertTrue(wait_for(lambda: client.do("interrupt", "from a handler") == [] and self.since.has("/from a handler")))

    def test_system_prints_leave_room_in_the_message_pool(self):
        """Prints more than the pool holds while the service does not read."""
        daemon, words = int(os.environ["QOX_CE_PID"]), "alarm " * 70
        flooding = self.client()
        os.kill(daemon, signal.SIGSTOP)
        print("system", 4500, words, sep="\t", file=flooding.process.stdin, flush=True)
        select.select([flooding.process.stdout], [], [], 3)  # not longer, because the halted daemon may hold a lock
        os.kill(daemon, signal.SIGCONT)
        self.assertEqual(".\n", flooding.process.stdout.readline())
        self.assertTrue(self.is_printed(f"SYSTEM_ERR/EXTLOG/ClimateControl, {words}"))
        self.assertTrue(self.is_printed(f" ERR/EXTLOG/ClimateControl, {words}"))
        self.assertTrue(wait_for(lambda: flooding.do("print", 2, "calm") == [] and self.since.has("calm")))

    def test_threads_print_through_the_stop(self):
        applications = [Application("stopping", "busy") for _ in range(10)]
        self.assertEqual([(["stopped"], 3)] * 10, [application.end() for application in applications])
        self.assertTrue(wait_for(lambda: client.do("print", 2, "calm") == [] and self.since.has("calm")))

    def test_hostile_input(self):
        send(4000, b"A" * 60000, b"x", random.Random(2).randbytes(3000), b"\0" * 1000, b"\xff" * 1472)
        far = struct.pack("I", 99)
        name = b"../../evil".ljust(64, b"\0")
        messages = [(AASYSLOG_PRINT_LZ4_DUMP_IND_MSG, b"\xff" * 7 + b"\xf8"), (AASYSLOG_PRINT_LZ4_DUMP_IND_MSG, b"\xff"),
                    (AASYSLOG_PRINT_IND_MSG, bytes(32) + far + b"\4" * 8),
                    (STARTUP_LOG_TIMEOUT_IND_MSG, far + b"/ram/startup_DEFAULT.log".ljust(240, b"\0")),
                    (STARTUP_LOG_TIMEOUT_IND_MSG, far + b"n" * 240),
                    (AASYSLOG_PRINT_DUMP_IND_MSG, b"no end"), (AASYSLOG_PRINT_DUMP_IND_MSG, b""),
                    (AASYSLOG_SYSTEM_PRINT_IND_MSG, b"1234"), (AASYSLOG_SYSTEM_PRINT_IND_MSG, b"n" * 9),
                    (CONTROLS_SET, b"1"), (AASYSLOG_DEVICE_READY_IND_MSG, b""), (0x7777, b"?")]
        client.do(*(word for id, payload in messages for word in ("post", id, payload.hex())))
        evil = bytes(12) + struct.pack("I", 1) + name + bytes(176)
        self.assertEqual([struct.pack("I", 2).hex()],
                         client.do("send", AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_REQ_MSG, evil.hex(), "print", 4, "still here"))
        self.assertTrue(self.is_printed("still here"))


class OtherNodes(unittest.TestCase):
    def test_their_prints_arrive(self):
        other, since = f"{os.environ['QOX_NODE']}/../node2", Since()

        def set_output(mode, address, port, sicad):
            payload = struct.pack(f"{OTHER_ORDER}III4sII", 1, 1, mode, address, port, sicad)
            return ["send", CONTROLS_SET, payload.hex()]

        for name, target in (("message", (3, bytes(4), 0, 0x1011 << 16 | AASYSLOG_CPID)),
                             ("datagram", (UDP, bytes([10, 0, 0, 1]), 4000, 0))):
            subprocess.run([f"{other}/enter", "printing", *set_output(*target), "print", "4", f"by {name}"], check=True,
                           stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL)
            self.assertTrue(wait_for(lambda: re.search(f"node2-0-printin .*, by {name}", since.read())), name)
        subprocess.run([f"{other}/enter", "printing", *set_output(CONSOLE, bytes(4), 0, 0)], check=True,
                       stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL)

    def test_a_program_chooses_the_output_while_the_node_starts(self):
        """Without its master, the other node holds its lines back. R&D parameters that it then gets count more."""
        other, master = f"{os.environ['QOX_NODE']}/../node2", int(os.environ["QOX_CE_PID"])
        receiver = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.addCleanup(receiver.close)
        receiver.bind(("10.0.0.1", 0))
        receiver.settimeout(60 * PATIENCE)
        port = receiver.getsockname()[1]

        def await_line(text):
            while text.encode() not in receiver.recv(65536):
                pass

        self.addCleanup(controls, 1, CONSOLE)
        self.addCleanup(ask, f"rad -mw 0x10041 {CONSOLE}")
        self.addCleanup(os.kill, master, signal.SIGCONT)
        for asked, parameters in (port, {}), (9, {0x10042: 0x0A000001, 0x10043: port, 0x10041: UDP}):
            for key, value in parameters.items():
                ask(f"rad -mw {key:#x} {value}")
            end_daemon(2, signal.SIGTERM)
            os.kill(master, signal.SIGSTOP)
            start_daemon(2)
            payload = struct.pack(f"{OTHER_ORDER}III4sII", 1, 1, UDP, bytes([10, 0, 0, 1]), asked, 0)
            subprocess.run([f"{other}/enter", "printing", "send", CONTROLS_SET, payload.hex(), "print", "4", f"early {asked}"],
                           check=True, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL)
            os.kill(master, signal.SIGCONT)
            await_line(f"early {asked}")
        self.assertEqual(0, controls(1, DEFAULT))  # without a target, so that the configured one stays
        client.do("print", 4, "by default")
        await_line("by default")

    def test_two_nodes_that_send_each_other_their_lines(self):
        other, since = f"{os.environ['QOX_NODE']}/../node2", Since(STARTUP)

        def set_outputs(mode, port=0, is_by_message=False):
            for number, order, command in ((1, "=", []), (2, OTHER_ORDER, [f"{other}/enter"])):
                target = (0x10310601 - (number << 20)) * is_by_message
                address = bytes([10, 0, 0, 3 - number] if port else 4)
                payload = struct.pack(f"{order}III4sII", 1, 1, mode, address, port, target)
                subprocess.run([*command, "printing", "send", CONTROLS_SET, payload.hex()], check=True,
                               stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL)

        self.addCleanup(set_outputs, CONSOLE)
        for name, *outputs in (("datagram", UDP, 4000), ("message", 3, 0, True)):
            set_outputs(*outputs)
            for line in (f"{name} there", f"{name} and back"):
                subprocess.run([f"{other}/enter", "printing", "print", "4", line], check=True, stdin=subprocess.DEVNULL,
                               stdout=subprocess.DEVNULL)
                self.assertTrue(wait_for(lambda: re.search(f"node2-0-printin .*, {line}", since.read())), line)
            self.assertEqual(1, len(re.findall(f"node2-0-printin .*, {name} there", since.text)))

    def test_what_was_printed_before_the_stop_is_in_the_log(self):
        other = f"{os.environ['QOX_NODE']}/../node2"
        subprocess.run([f"{other}/enter", "printing", "many", "last", "1", "200", "0"], stdin=subprocess.DEVNULL)
        self.addCleanup(start_daemon, 2)
        end_daemon(2, signal.SIGTERM)
        self.assertIn("last t0 n200", text(f"{other}/ram/startup_DEFAULT.log"))

    def test_logs_begin_when_there_is_room_for_them(self):
        other = os.path.normpath(f"{os.environ['QOX_NODE']}/../node2")
        end_daemon(2, signal.SIGTERM)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=100k", "full", f"{other}/rpram"], check=True)
        start_daemon(2)
        early = Client(f"{other}/enter")
        self.addCleanup(early.kill)
        early.do("print", 4, "no room")
        self.assertTrue(wait_for(lambda: "no room" in text(f"{other}/../syslog")))
        subprocess.run(["mount", "-o", "remount,size=1g", f"{other}/rpram"], check=True)
        log = f"{other}/ram/startup_DEFAULT.log"
        self.assertTrue(wait_for(lambda: early.do("print", 4, "room again") == [] and "room again" in text(log)))


class LinuxPrograms(unittest.TestCase):
    def test_lines_of_other_programs(self):
        since = Since()
        send(15010, b"x[e] disk failed", b"[d] a detail", b"no letter", b"[w never closed", b"[n] the end")
        self.assertTrue(wait_for(lambda: since.has("VIP/VYR/LinuxSyslog,  the end")))
        self.assertIn("ERR/VYR/LinuxSyslog,  disk failed", since.text)
        for missing in ("a detail", "no letter", "never closed"):
            self.assertNotIn(missing, since.text)


os.environ["QOX_SETTINGS"] = "qox.service.aasyslog.startuplogsize=1000000000"  # room for the prints of all cases
run(nodes=2)
