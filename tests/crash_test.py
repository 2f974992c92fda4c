"""The sample crash handler, called as the kernel calls it."""
import lzma, os, socket, struct, subprocess, sys, threading, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import TOP, run, wait_for

ADDRESS = "\0core_notifier_aaerror".ljust(108, "\0")


class CrashHandler(unittest.TestCase):
    def setUp(self):
        self.records = []
        self.listener = socket.socket(socket.AF_UNIX, socket.SOCK_STREAM)
        self.listener.bind(ADDRESS)
        self.listener.listen()
        threading.Thread(target=self.collect, daemon=True).start()

    def collect(self):
        while True:
            connection, _ = self.listener.accept()
            with connection:
                self.records.append(connection.recv(600, socket.MSG_WAITALL))

    def handle(self, limit, core):
        folder = os.environ["QOX_NODE"] + "/ram/cores"
        words = [f"{TOP}/board/crashHandler.sh", "0x1011", "!usr!bin!my_program", "567", "11", "1700000000", limit,
                 "2", folder, "0", "5"]
        self.assertEqual(0, subprocess.run(words, input=core, timeout=10).returncode)
        return folder

    def test_core_and_notifications(self):
        core = os.urandom(3000)
        folder = self.handle("18446744073709551615", core)
        self.assertEqual(["1011_my-program_567_11_1700000000core.xz"], os.listdir(folder))
        with lzma.open(f"{folder}/{os.listdir(folder)[0]}") as file:
            self.assertEqual(core[:2048], file.read())
        wait_for(lambda: len(self.records) == 2)
        self.assertEqual([536, 536], [len(record) for record in self.records])
        for number, record in zip((0x1197, 0x1198), self.records):
            got = struct.unpack("=H2xI256sIII256sI", record)
            self.assertEqual((number, 0x1011, b"my-program", 567, 11, 1700000000, folder.encode(), 1),
                             tuple(part.rstrip(b"\0") if isinstance(part, bytes) else part for part in got))
        self.records.clear()
        self.handle("13", core)
        self.assertEqual([], self.records)


run()
