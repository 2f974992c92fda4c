"""The FTP client against a real server, directly and through the proxy of a second node."""
import os, select, signal, socket, struct, subprocess

from support.ids import *
from support.node import OTHER_ORDER, log, run, text, wait_for
from support.transfer import FTP_ROOT as ROOT, NODES, PASSWORD, USER, Caller, TransferCase, here, make, serve_ftp, set_in_daemon, there

OWN, OTHER = 0x1011, 0x1021
PASSIVE, ACTIVE = 0, 1
PROXY_TAG, TIMEOUT_TAG = "qox.service.aafile.ftp.client.proxy.enable", "qox.service.aafile.ftpclient.timeout"
OPEN = AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ
RESPONSE = AAFILE_FTP_REMOTE_CLIENT_RESP
PUT = AAFILE_FTP_REMOTE_CLIENT_PUT_REQ
LAST_ERROR = AAFILE_FTP_REMOTE_CLIENT_GET_LAST_ERROR_REQ


def setUpModule():
    global server
    server = serve_ftp()
    (ROOT / "sub").mkdir()
    os.chown(ROOT / "sub", 4242, 4242)


def tearDownModule():
    server.kill()
    server.wait()


class FtpCase(TransferCase):
    def open(self, server="127.0.0.1", mode=PASSIVE, node=OWN):
        result, session = self.call("ftpOpen", node, server, 0, USER, PASSWORD, mode)
        self.assertEqual(0, result)
        return session


class Local(FtpCase):
    def test_files_travel_both_ways_and_the_password_stays_out_of_the_log(self):
        self.call("rad", 0x10072, 1)
        self.addCleanup(self.call, "rad", 0x10072, 0)
        for server, mode, size in (("127.0.0.1", PASSIVE, 3_000_000), ("0:0::1", PASSIVE, 0), ("127.0.0.1", ACTIVE, 131072)):
            data, session = make(here("/ram/a"), size), self.open(server, mode)
            self.assertEqual(0, self.call("ftpPut", session, "/ram/a", "a #?b;type=i"))
            self.assertEqual(0, self.call("ftpGet", session, f"{ROOT}/a #?b;type=i", "/ram/b", 0))
            self.assertEqual([data] * 2, [(ROOT / "a #?b;type=i").read_bytes(), here("/ram/b").read_bytes()])
            self.assertEqual(0, self.call("ftpClose", session))
        self.assertTrue(wait_for(lambda: "RETR" in log()))
        self.assertNotIn(PASSWORD, log())

    def test_a_text_keeps_its_lines(self):
        here("/ram/text").write_bytes(lines := b"one\ntwo\n\nlast")
        session = self.open()
        self.assertEqual([0, 0], [self.call("ftpPut", session, "/ram/text", "text", 1), self.call("ftpGet", session, "text", "/ram/back", 0, 1)])
        self.assertEqual([lines] * 2, [(ROOT / "text").read_bytes(), here("/ram/back").read_bytes()])

    def test_refused_opens_use_up_no_session(self):
        for result, node, server, user, password, mode in (
                (-20, 0, "127.0.0.1", USER, PASSWORD, 0), (-5, OWN, "localhost", USER, PASSWORD, 0),
                (-5, OWN, "[::1]", USER, PASSWORD, 0), (-10, OWN, "1" * 255, USER, PASSWORD, 0),
                (-19, OWN, "::1", USER, PASSWORD, 2), (-6, OWN, "::1", "NULL", PASSWORD, 0),
                (-15, OWN, "::1", USER, "x" * 122, 0), (-11, OWN, "::1", USER, "x" * 121, 0),
                (-11, OWN, "::1", USER, PASSWORD + "\rDELE a", 0), (-18, OTHER, "::1", USER, "NULL", 0)):
            self.assertEqual([result, 0], self.call("ftpOpen", node, server, 0, user, password, mode))
        self.assertEqual(list(range(100)), [self.open() for _ in range(100)])
        self.assertEqual(-13, self.call("ftpOpen", OWN, "::1", 0, USER, PASSWORD, 0)[0])
        self.assertEqual([0, -14, -14], [self.call("ftpClose", session) for session in (7, 7, 100)])
        self.assertEqual(7, self.open())

    def test_a_thread_that_ends_in_the_first_session_leaves_the_next_alone(self):
        self.assertEqual(1, self.call("ftpCancelled", OWN, "127.0.0.1", 0, USER, PASSWORD, PASSIVE))
        self.open()

    def test_a_silent_server_does_not_block_a_close(self):
        session = self.open()
        servers = subprocess.check_output(["pgrep", "vsftpd"], text=True).split()
        # Errors are ignored, because some of the servers may have ended. In Turkish, kill does not know "CONT".
        self.addCleanup(subprocess.run, ["kill", f"-{signal.SIGCONT:d}", *servers], stderr=subprocess.DEVNULL)
        subprocess.run(["kill", f"-{signal.SIGSTOP:d}", *servers], stderr=subprocess.DEVNULL)
        self.call.begin("ftpClose", session)
        self.assertTrue(select.select([self.call.process.stdout], [], [], 20)[0])
        self.assertEqual(0, self.call.result())

    def test_a_session_can_be_used_after_failures(self):
        session = self.open()
        here("/ram/kept").write_bytes(b"kept")
        os.mkfifo(here("/ram/fifo"))
        upload = self.enterContext(socket.socket(socket.AF_INET, socket.SOCK_DGRAM))
        upload.sendto(b"\0\2/ram/taken\0octet\0", ("127.0.0.1", 69))
        # The TFTP server now waits for the first block, and keeps /ram/taken locked.
        self.assertEqual(b"\0\4\0\0", upload.recv(100))
        self.small_volume(here("/ram/small"))
        make(ROOT / "much", 40000)  # fits into the buffer, so that only the close notices the full volume
        for expected, call, *words in (
                ([0, 0], "ftpError"), (-4, "ftpGet", "none", "/ram/kept", 0), ([0, 78], "ftpError"),
                (-4, "ftpGet", "much", "/ram/small/f", 0), ([0, 23], "ftpError"), (-8, "ftpGet", "much", "/ram/kept", 1),
                (-10, "ftpGet", "x" * 247, "/ram/kept", 0), (-12, "ftpGet", "much", "/ram/fifo", 0), (-12, "ftpGet", "much", "/ram/taken", 0),
                (-9, "ftpPut", "/ram/fifo", "f"), (-8, "ftpPut", "/ram/kept", here("/ram/kept")),
                (-4, "ftpPut", "/ram/kept", "no/f"), (-16, "ftpDirectory", "sub"), (-17, "ftpDirectory", "/" * 240),
                (-99, "ftpOption", 2, ""), (0, "ftpOption", 1, "127.0.0.2"), (0, "ftpDirectory", "/sub"),
                (0, "ftpPut", "/ram/kept", "f"), ([0, 0], "ftpType")):
            self.assertEqual(expected, self.call(call, session, *words), (call, words))
        self.assertEqual(b"kept", (ROOT / "sub/f").read_bytes())
        self.assertIn("0200007F:", text("/proc/net/tcp"))


class Remote(FtpCase):
    def setUp(self):
        super().setUp()
        self.other = Caller(self, NODES[1])
        self.await_other_node()

    def switch(self, on):
        line = "isRunnig = TRUE" if on else "Shutting down AaFileFtpClientProxy."
        before = log(NODES[1]).count(line)
        self.other("tag", PROXY_TAG, int(on))
        self.assertTrue(wait_for(lambda: log(NODES[1]).count(line) > before, 20))

    def assertForgotten(self):
        """Checks that the shared memory of both nodes no longer contains the password."""
        self.assertEqual("", subprocess.run(["grep", "-rlaF", PASSWORD, "/dev/shm"], capture_output=True, text=True).stdout)

    def test_the_other_node_moves_its_files_while_its_proxy_runs(self):
        data = make(there("/ram/far"), 1_000_000)
        self.switch(True)
        session = self.open("10.0.0.1", node=OTHER)
        self.switch(False)
        self.call("tagOwn", TIMEOUT_TAG, 0)
        self.assertEqual(-7, self.call("ftpOpen", OTHER, "10.0.0.1", 0, USER, PASSWORD, 0)[0])
        self.assertForgotten()
        self.switch(True)
        self.addCleanup(self.switch, False)
        for expected, call, *words in (
                ([0, 1], "ftpType"), (0, "ftpDirectory", "/sub"), (0, "ftpOption", 1, "10.0.0.2"), (-22, "ftpOption", 2, ""),
                (0, "ftpPut", "/ram/far", "far"), (0, "ftpGet", "far", "/ram/back", 1), (-8, "ftpGet", "far", "/ram/back", 1),
                (-16, "ftpPut", "/ram/../early.xml", "f"), (-16, "ftpGet", "far", "/ram/../f", 0),
                (-4, "ftpGet", "none", "/ram/f", 0), ([0, 78], "ftpError"), (0, "ftpClose"), (-14, "ftpClose")):
            self.assertEqual(expected, self.call(call, session, *words), (call, words))
        self.assertEqual([data] * 2, [(ROOT / "sub/far").read_bytes(), there("/ram/back").read_bytes()])
        self.assertNotIn(PASSWORD, log(NODES[1]))
        self.assertForgotten()
        # The proxy ignores a stop order from another node.
        self.call.send(0x700, OTHER << 16 | AAFILE_FTP_CLIENT_PROXY_CPID, AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, b"")
        for id, payload, status in ((OPEN, b"short", -18), (PUT, b"\xff" * 520, -14), (OPEN, b"\xff" * 520, -5)):
            self.call.send(0x700, OTHER << 16 | AAFILE_FTP_CLIENT_PROXY_CPID, id, payload)
            self.assertEqual(status, struct.unpack(f"{OTHER_ORDER}4i", self.call.receive()[2])[1])

    def test_sessions_of_ended_clients_are_closed_for_new_ones(self):
        def ask(id, payload):
            self.call.send(0x700, OTHER << 16 | AAFILE_FTP_CLIENT_PROXY_CPID, id, payload)
            return struct.unpack(f"{OTHER_ORDER}4i", self.call.receive()[2])[:2]

        def log_in():
            number, status = ask(OPEN, struct.pack("=II255s128s128sx", 0, PASSIVE, b"10.0.0.1", USER.encode(), PASSWORD.encode()))
            return None if status else number

        set_in_daemon(self, TIMEOUT_TAG, 0, NODES[1])  # with 0, a session counts as abandoned after 5 s without a request
        self.addCleanup(set_in_daemon, self, TIMEOUT_TAG, 120, NODES[1])
        self.switch(True)
        self.addCleanup(self.switch, False)
        oldest = [log_in() for _ in range(100)][0]
        newest = wait_for(log_in, 30)
        self.assertEqual([(oldest, -14), (newest, 0)], [ask(LAST_ERROR, struct.pack("I", session)) for session in (oldest, newest)])

    def test_a_late_answer_is_not_taken_for_the_next(self):
        def answer(client, status):
            self.other.send(AAFILE_FTP_CLIENT_PROXY_CPID, client, RESPONSE, struct.pack("4i", 5, status, 1, 0))

        # From here on, this test plays the proxy.
        self.other.send(AAFILE_FTP_CLIENT_PROXY_CPID, OTHER << 16 | AASYSCOM_CONTROL_DRAIN_CPID, 1, b"")
        self.call.begin("ftpOpen", OTHER, "::1", 0, USER, PASSWORD, 0)
        answer(self.other.receive()[1], 0)
        session = self.call.result()[1]
        self.assertEqual(-7, self.call("ftpPut", session, "/ram/first", "f"))
        first = self.other.receive()[1]
        self.call.begin("ftpPut", session, "/ram/second", "f")
        second = self.other.receive()[1]
        answer(first, 0)
        answer(second, -9)
        self.assertEqual(-9, self.call.result())


run(nodes=2)
