"""Packet capture in a running node. tcpdump reads the captured files."""
import glob, io, lzma, os, re, signal, socket, struct, subprocess, threading, unittest, zipfile

from support.courier import Courier, Dialogue, LOCAL, unpack
from support.ids import *
from support.node import PATIENCE, run, text, wait_for
from support.shell import ask
from support.snapshot import Collector, snapshot

STARTED, ENDED, FAILED, NOT_INITIALISED, NO_DEVICE = 1, 2, 3, 4, 5
FOLDER = os.environ.get("QOX_NODE", "") + "/ram/aapacketcapture"
CONTROLLER = LOCAL + aaSysComPacketCaptureCpid
SIMPLE, COMPLEX = AAPACKETCAPTURE_START_SIMPLE_CAPTURE_REQ_MSG, AAPACKETCAPTURE_START_COMPLEX_CAPTURE_REQ_MSG
REPORT = AAPACKETCAPTURE_CALLBACK_TRIGGER_IND_MSG


def send(count, port, host="127.0.0.1", size=10):
    with socket.socket(type=socket.SOCK_DGRAM) as sender:
        for _ in range(count):
            sender.sendto(bytes(size), (host, port))


def packets(data):
    done = subprocess.run(["tcpdump", "-Z", "root", "-nr", "-"], input=data, capture_output=True, check=True)
    return done.stdout.decode().splitlines()


def file_of(port):
    path, = glob.glob(f"{FOLDER}/sniffer_lo_udp_{port}_*.pcap")
    assert os.stat(path).st_mode & 0o777 == 0o660  # other users may not read it
    with open(path, "rb") as file:
        return file.read()


def threads():
    return [text(path).strip() for path in glob.glob(f"/proc/{os.environ['QOX_CE_PID']}/task/*/comm")]


def status_in_shell(id):
    return re.search(rf"^ +{id} .*Status_(\w+)", ask("pcapCaptureStatus -l"), re.M)[1]


class Capture(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.app = Dialogue("capture")
        cls.addClassCleanup(cls.app.end)
        [counter] = wait_for(lambda: glob.glob("/dev/shm/*AaPacketCapture*"))
        os.rename(counter, f"{counter}.off")  # this object is missing while the service is off
        assert cls.app.order("simple lo 1 1 0 0") == f"{NOT_INITIALISED} 0"
        assert "tag -2ps qox.service.aapacketcapture.service_enabled 1" in ask("pcapFileCaptureStart -s lo udp 1 1 0 0")
        os.rename(f"{counter}.off", counter)

    def start(self, line):
        status, id = map(int, self.app.order(line).split())
        self.assertEqual(0, status)
        return id

    def expect(self, id, status):
        got = list(map(int, self.app.order("next").split()))
        self.assertEqual([id, status], got[:2])
        return got[2]

    def test_limits_end_a_capture(self):
        for port, limits, sent, kept in ((23423, "5 0 0", 9, 5), (23424, "0 200 0", 9, 3), (23425, "0 0 1", 0, 0)):
            with self.subTest(limits):
                id = self.start(f"simple lo {port} {limits}")
                self.expect(id, STARTED)
                send(5, 9)
                send(sent, port)
                received = self.expect(id, ENDED)
                self.assertEqual(kept, len(packets(file_of(port))))
                self.assertEqual(limits == "5 0 0", received >= 5)

    def test_a_stop_right_after_the_start_is_not_lost(self):
        for _ in range(10):
            id = self.start("brief lo 7 0 0 100000")
            self.expect(id, STARTED)
            self.expect(id, ENDED)

    def test_unlimited_captures_end_with_their_requesters(self):
        other = Dialogue("capture")
        other.order("simple lo 23431 0 0 0")
        self.assertTrue(wait_for(lambda: "PcapThread" in threads()))
        other.kill()
        self.assertTrue(wait_for(lambda: "PcapThread" not in threads(), 20))

    def test_bad_requests(self):
        self.expect(self.start("simple nope 7 0 0 0"), NO_DEVICE)
        self.assertEqual(f"{NOT_INITIALISED} 0", self.app.order("simple", "x" * 20, "7 0 0 0"))
        id = re.search(r"captureId: (\d+)", ask('pcapFileCaptureStart -c lo "no such filter" 0 0 0'))[1]
        self.assertEqual("ApplyFilterFailed", status_in_shell(id))
        with Courier() as courier:
            for message in (SIMPLE, COMPLEX, AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG, AAPACKETCAPTURE_START_LIVE_CAPTURE_REQ_MSG):
                courier.send(CONTROLLER, message, b"ab")
            self.assertEqual(NO_DEVICE, unpack(courier.ask(CONTROLLER, COMPLEX, b"x" * 208, REPORT))[1])
            request = struct.pack("=20s20sIHxxIIII", b"lo", b"/../../an EU:1", 9000, 23430, 2, 1, 0, 1)
            courier.order("pose", 0x10210700)  # requests of other nodes are ignored
            courier.send(CONTROLLER, SIMPLE, request)
            courier.order("pose", courier.address)
            self.assertEqual(STARTED, unpack(courier.ask(CONTROLLER, SIMPLE, request, REPORT))[1])
            self.assertEqual(ENDED, unpack(courier.receive(REPORT).payload)[1])
            self.assertEqual([], packets(file_of(23430)))

    def test_a_snapshot_removes_only_the_files_that_it_took_whole(self):
        first, second = (re.search(r"Ok, captureId: (\d+)", ask(f"pcapFileCaptureStart {words} 0 0"))[1]
                         for words in ('-c lo "udp and port 23426" 2', "-s lo udp 23427 0"))
        send(2, 23426)
        send(3, 23427, size=3000)
        self.assertTrue(wait_for(lambda: status_in_shell(first) == "CaptureSuccess", 20))
        self.assertTrue(wait_for(lambda: len(file_of(23427)) > 3000, 20))
        with Collector() as collector:
            server = next(s for s in collector.servers() if "aapacketcapture.zip" in collector.names(s))
            collector.select(server, ["aapacketcapture.zip"])
            archive = zipfile.ZipFile(io.BytesIO(collector.fetch(server)["aapacketcapture.zip"]))
            self.assertEqual(0o660, os.stat(f"{FOLDER}.zip").st_mode & 0o777)
            ask(f"pcapCaptureStop {second}")
            self.assertEqual("CaptureSuccess", status_in_shell(second))
            collector.stop(server)
        self.assertEqual([2, 3], sorted(len(packets(lzma.decompress(archive.read(name)))) for name in archive.namelist()))
        self.assertEqual(["23427"], [name.split("_")[3] for name in os.listdir(FOLDER)])
        self.assertTrue(snapshot("aapacketcapture.zip"))
        self.assertEqual([], os.listdir(FOLDER))

    def test_on_a_full_volume_a_capture_leaves_room_for_a_snapshot(self):
        ram = os.path.dirname(FOLDER)
        resize = lambda size: subprocess.run(["mount", "-o", f"remount,size={size}", ram], check=True)
        self.addCleanup(snapshot, "aapacketcapture.zip")  # the snapshot removes the file
        self.addCleanup(resize, "1g")
        resize(f"{int(subprocess.check_output(['du', '-sk', ram]).split()[0]) + 8000}k")
        id = self.start("simple lo 23432 0 0 100000")
        self.expect(id, STARTED)
        self.assertTrue(wait_for(lambda: send(10, 23432, size=60_000) or "PcapThread" not in threads()))
        self.expect(id, FAILED)
        self.assertIn("startup.zip", snapshot("startup.zip"))

    def halt_worker(self):
        """Stops the daemon for a moment while the capture's thread waits for the receiver."""
        daemon = int(os.environ["QOX_CE_PID"])
        worker, = (path for path in glob.glob(f"/proc/{daemon}/task/*") if text(f"{path}/comm") == "PcapThread\n")
        waits = lambda state: wait_for(lambda: f"\nState:\t{state}" in text(f"{worker}/status"))
        self.assertTrue(waits("S"))
        os.kill(daemon, signal.SIGSTOP)
        self.assertTrue(waits("T"))
        os.kill(daemon, signal.SIGCONT)

    def test_a_live_stream_captures_all_but_itself(self):
        ask("pcapLiveCaptureReceiver 127.0.0.1 3445")
        with socket.create_server(("127.0.0.1", 3445)) as listener:
            id = re.search(r"StartSuccess, captureId: (\d+)", ask("pcapLiveCaptureStart lo"))[1]
            connection, (_, own) = listener.accept()
            with connection, connection.makefile("rb") as stream, socket.create_connection(("127.0.0.1", 3445)) as other:
                _, others = other.getsockname()
                send(20, 9, size=1000)
                data = stream.read(10_000)
                threading.Thread(target=ask, args=[f"pcapCaptureStop {id}"]).start()
                data += stream.read()
                ports = {port for packet in packets(data) for port in re.findall(r" 127.0.0.1\.(\d+)", packet)}
        self.assertEqual((True, False), (str(others) in ports, str(own) in ports))

    def test_a_live_stream_has_no_holes_and_ends_with_its_receiver(self):
        subprocess.run("ip link add near type veth peer name far; ip addr add 10.9.0.1/24 dev near; ip link set near up;"
                       "ip link set far up; ip neigh add 10.9.0.2 lladdr 02:00:00:00:00:02 dev near",
                       shell=True, check=True)
        ask("pcapLiveCaptureReceiver 127.0.0.1 3444")
        self.assertIn("(-1) EAaPacketCaptureStatus_ConnectionFailed", ask("pcapLiveCaptureStart near"))
        with socket.create_server(("127.0.0.1", 3444)) as listener:
            listener.settimeout(20 * PATIENCE)

            def start():
                answer = re.fullmatch(r".*ConnectionInProgress, .*\n.*StartSuccess, captureId: (\d+)\r\nOK\r\n",
                                    ask("pcapLiveCaptureStart near"))
                return answer[1], listener.accept()[0]

            id, connection = start()
            send(20000, 9, "10.9.0.2", 1400)  # more than fits into the connection before the receiver reads
            for _ in range(3):  # like a signal, a halt interrupts a system call that waits
                self.halt_worker()
            with connection, connection.makefile("rb") as stream:
                data = stream.read(100000)
                self.assertEqual("StartSuccess", status_in_shell(id))
                stopping = threading.Thread(target=ask, args=[f"pcapCaptureStop {id}"])
                stopping.start()
                self.assertGreater(len(packets(data + stream.read())), 60)
                stopping.join()

            id, connection = start()
            connection.close()
            self.assertTrue(wait_for(lambda: send(50, 9, "10.9.0.2", 1400) or status_in_shell(id) == "CaptureFailure", 20))


if __name__ == "__main__":
    run()
