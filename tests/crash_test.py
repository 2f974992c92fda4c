"""The sample crash handler, called as the kernel calls it, and the daemon that listens to it."""
import ctypes, fcntl, lzma, os, re, shutil, signal, socket, struct, subprocess, sys, threading, unittest

from support.ids import *
from support.node import PATIENCE, TOP, run, text, wait_for

NODE = os.environ.get("QOX_NODE", "")
CLONE_NEWNET = 0x40000000
HANDLER = f"{TOP}/board/crashHandler.sh"
ADDRESS = "\0core_notifier_aaerror".ljust(108, "\0")


class CrashHandler(unittest.TestCase):
    def setUp(self):
        self.records = []
        self.assertEqual(0, ctypes.CDLL(None).unshare(CLONE_NEWNET))  # in the node's network, the daemon already uses the address
        self.listener = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
        self.listener.bind(ADDRESS)
        self.listener.listen()
        threading.Thread(target=self.collect, daemon=True).start()

    def collect(self):
        while True:
            connection, _ = self.listener.accept()
            with connection:
                self.records.append(connection.recv(600, socket.MSG_WAITALL))

    def handle(self, limit, core, folder=f"{NODE}/ram/cores"):
        words = [HANDLER, "0x1011", "!usr!bin!my_program", "567", "11", "1700000000", limit,
                 "2", folder, "0", "5"]
        self.code = subprocess.run(words, input=core, stderr=subprocess.DEVNULL,
                                   timeout=10 * PATIENCE).returncode
        return folder

    def test_core_and_notifications(self):
        """Works although another local user holds a lock on the folder."""
        os.mkdir(f"{NODE}/ram/cores")
        stranger = os.open(f"{NODE}/ram/cores", os.O_RDONLY)
        self.addCleanup(os.close, stranger)
        fcntl.flock(stranger, fcntl.LOCK_EX)
        core = os.urandom(3000)
        folder = self.handle("18446744073709551615", core)
        self.assertEqual(0, self.code)
        self.assertEqual(["1011_my-program_567_11_1700000000core.xz"], os.listdir(folder))
        self.assertEqual(0o600, os.stat(f"{folder}/{os.listdir(folder)[0]}").st_mode & 0o777)
        with lzma.open(f"{folder}/{os.listdir(folder)[0]}") as file:
            self.assertEqual(core[:2048], file.read())
        wait_for(lambda: len(self.records) == 2)
        self.assertEqual([536, 536], [len(record) for record in self.records])
        for number, record in zip((AAERROR_CORE_DUMP_STARTED_IND_MSG, AAERROR_CORE_DUMP_COMPLETED_IND_MSG), self.records):
            got = struct.unpack("=H2xI256sIII256sI", record)
            self.assertEqual((number, 0x1011, b"my-program", 567, 11, 1700000000, folder.encode(), 1),
                             tuple(part.rstrip(b"\0") if isinstance(part, bytes) else part for part in got))
        self.records.clear()
        self.handle("13", core)
        self.assertEqual((0, []), (self.code, self.records))

        small = f"{NODE}/ram/small"
        os.mkdir(small)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "nr_blocks=1", "small", small], check=True)
        self.addCleanup(subprocess.run, ["umount", small])
        with open(f"{small}/other", "w") as file:
            file.write("x" * 4096)
        self.handle("-1", core, small)
        self.assertNotEqual(0, self.code)
        self.assertEqual(["other"], os.listdir(small), "on a full disk, the incomplete core has to be removed")


class Daemon(unittest.TestCase):
    """A daemon on a machine with a crash handler."""

    def start(self, early=lambda text: text, network=("unshare", "--net")):
        subprocess.run(["mount", "-t", "tmpfs", "opt", "/opt"], check=True)
        self.addCleanup(subprocess.run, ["umount", "/opt"])
        os.mkdir("/opt/QOX")
        shutil.copy(HANDLER, "/opt/QOX/crashHandler.sh")
        self.root = "/opt/node"  # a short path, because the kernel limits the length of the pattern
        for volume in re.findall(f"{NODE}/(\\w+)/<", text(f"{NODE}/early.xml")):
            os.makedirs(f"{self.root}/{volume}")
        for name in ("swconfig.txt", "swconfig_local.txt"):
            open(f"{self.root}/rom/{name}", "w").close()
        with open(f"{self.root}/early.xml", "w") as file:
            file.write(early(re.sub(".*core_path.*", "", text(f"{NODE}/early.xml")).replace(NODE, self.root)))
        environment = {**os.environ, "QOX_CE_NAME": "crash", "QOX_READY_FILE": f"{self.root}/ready"}
        self.daemon = subprocess.Popen([*network, "qoxd", f"{self.root}/early.xml"], env=environment,
                                       stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, start_new_session=True)
        self.addCleanup(self.daemon.wait, 15)
        self.addCleanup(self.daemon.send_signal, signal.SIGTERM)
        self.assertTrue(wait_for(lambda: os.path.exists(f"{self.root}/ready"), 20))

    def shell(self, command):
        subprocess.run(["nsenter", "-t", str(self.daemon.pid), "-n", "sh", "-ec",
                        "ip link set lo up; nc -q1 127.0.0.1 15007"], stdout=subprocess.DEVNULL, check=True,
                       input=command.encode() + b"\r\n")

    def hears_of_a_core(self):
        subprocess.run(["nsenter", "-t", str(self.daemon.pid), "-n", HANDLER, "0x1011", "!bin!thing", "99", "6",
                        "1700000000", "-1", "1", f"{self.root}/cores", "1", "5"], stdin=subprocess.DEVNULL, check=True)
        log = f"{self.root}/rpram/aasyslog/runtime_DEFAULT.bin"
        self.assertTrue(wait_for(lambda: "CORE_DUMP_STARTED_IND_MSG received" in text(log)))
        for number in (1197, 1198):
            self.assertTrue(wait_for(lambda: f"message({number}) successfully published" in text(log)), number)

    def pattern(self):
        return text("/proc/sys/kernel/core_pattern").split()

    def test_the_node_gets_its_id_late(self):
        self.start(lambda text: re.sub(".*startup.ownnid.*\n", "", text))
        self.assertEqual("0x0000", self.pattern()[1])
        self.hears_of_a_core()
        self.shell("tag -1ps qox.service.aasyscom.ownnid 0x1011")
        self.assertTrue(wait_for(lambda: self.pattern()[1] == "0x1011"), self.pattern())
        self.shell("rad -w 0x10079 5000")
        self.assertTrue(wait_for(lambda: self.pattern()[7] == "5"), self.pattern())
        log = f"{self.root}/rpram/aasyslog/runtime_DEFAULT.bin"
        self.assertTrue(wait_for(lambda: "publishMessage: msgId=0x1535" in text(log)))
        self.assertNotIn("Service initialization failed", text(log))
        for line in ("isMasterNode set to 1, ownNid = 0x1011",
                     "registerSystemLog: Successully registered to AaSysLog System Feature Buffer"):
            self.assertTrue(wait_for(lambda: line in text(log)), line)

    def test_it_gets_its_addresses_after_the_start(self):
        """At the start, another process uses the ports, and the board does not have the IP address yet."""
        ports = [("tcp", 15007), ("udp", 69), ("udp", 4000), ("udp", 15010)]
        code = f"""import os, socket
os.system("ip link set lo up")
notifier = socket.socket(socket.AF_UNIX)
notifier.bind({ADDRESS!r})
shell = socket.create_server(("", 15007))
others = [socket.socket(type=socket.SOCK_DGRAM) for _ in {ports[1:]}]
for held, (_, port) in zip(others, {ports[1:]}):
    held.bind(("", port))
print(flush=True)
input()"""
        first = subprocess.Popen(["unshare", "--net", sys.executable, "-c", code], stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(first.communicate)
        first.stdout.readline()
        local = '<tag name="qox.service.aafile.tftp.server.ipaddress" type="string">10.0.0.1</tag></config>'
        self.start(lambda text: text.replace("</config>", local), ("nsenter", "-t", str(first.pid), "-n"))
        network = f"/proc/{self.daemon.pid}/net/"
        first.communicate(b"\n")
        subprocess.run(["nsenter", "-t", str(self.daemon.pid), "-n", "ip", "addr", "add", "10.0.0.1", "dev", "lo"], check=True)
        self.assertTrue(wait_for(lambda: "@core_notifier" in text(network + "unix")))
        for protocol, port in ports:
            self.assertTrue(wait_for(lambda: f":{port:04X} " in text(network + protocol) + text(f"{network}{protocol}6")), port)
        self.assertEqual(["|/opt/QOX/crashHandler.sh", "0x1011", "%E", "%p", "%s", "%t", "%c"], self.pattern()[:7])
        self.hears_of_a_core()


run()
