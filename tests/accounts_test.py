"""FTP accounts against a real vsftpd, and the account service under bad input."""
import fcntl, ftplib, io, os, pwd, shutil, signal, socket, struct, subprocess, sys, threading
from pathlib import Path

from support.accounts import ADD, DELETE, PASSWD, SECRET, SERVICE, SHADOW, USER, Case, add_request, delete_request, rights
from support.courier import LOCAL, Courier, dialogue, unpack, words
from support.gateway import message
from support.ids import *
from support.node import PATIENCE, log, peer, run, text, wait_for

CHANGE = AANET_USER_CHANGE_PASSWD_REQ_MSG
CHANGED = AANET_USER_CHANGE_PASSWD_RESP_MSG
KEYS = AANET_USER_STORE_SSH_KEYS_REQ_MSG
HASH = AANET_USER_GET_PASSWORD_HASH_REQ_MSG
JAILED = Path("/etc/vsftpd.chroot_list")


def contents():
    return [file.read_text() for file in (PASSWD, SHADOW, JAILED)] + sorted(os.listdir("/etc/vsftpd.d"))


class Ftp(Case):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        Path("/etc/pam.d/vsftpd").write_text("auth required pam_unix.so nodelay\naccount required pam_unix.so\n")
        Path("/run/ftp.conf").write_text("\n".join("""listen=YES anonymous_enable=NO local_enable=YES write_enable=YES
            user_config_dir=/etc/vsftpd.d chroot_list_enable=YES chroot_list_file=/etc/vsftpd.chroot_list max_per_ip=0
            secure_chroot_dir=/run/vsftpd/empty pam_service_name=vsftpd delay_failed_login=0 seccomp_sandbox=NO""".split()))
        cls.serve(lambda: ":0015 " in text("/proc/net/tcp"), *peer("usr/sbin/vsftpd"), "/run/ftp.conf")

    def login(self, name, password):
        ftp = ftplib.FTP("127.0.0.1", timeout=20 * PATIENCE)
        self.addCleanup(ftp.close)
        ftp.login(name, password)
        return ftp

    def test_an_account_is_jailed_and_leaves_nothing_behind(self):
        jail = Path("/run", "j" * 200, "k" * 182)  # the longest path that is allowed
        jail.mkdir(parents=True)
        (jail / "file").write_text("text")
        self.assertEqual(0, self.call("add", "user00010", "x", "/run"))
        before = contents()
        for password in [SECRET * 14 + "ab"] + [f"{SECRET}{n}" for n in range(7)]:  # each account gets another random salt
            self.assertEqual([0, 9], [self.call("add", "user0001", password, jail) for _ in range(2)])
            with self.login("user0001", password) as ftp:
                self.assertEqual(["/../file"], ftp.nlst("/../"))
                self.assertRaisesRegex(ftplib.error_perm, "550", ftp.storbinary, "STOR new", io.BytesIO())
            self.assertIn(f"user0001:x:800:990:tmp FTP user,,,:{jail}:/sbin/nologin\n", text(PASSWD))
            self.assertRegex(text(SHADOW), r"\nuser0001:\$5\$[./\w]{8}\$[./\w]{43}:\d{5}:0:99999:7:0::0\n")
            self.assertEqual([0, 1], [self.call("delete", "user0001") for _ in range(2)])
        self.assertRaisesRegex(ftplib.error_perm, "530", self.login, "user0001", password)
        self.assertEqual(before, contents())
        self.assertEqual([(0o644, 0), (0o600, 0)], [rights(PASSWD), rights(SHADOW)])

    def test_what_an_interrupted_removal_left_is_replaced(self):
        self.assertEqual(0, self.call("add", "twice", "first", "/run"))
        PASSWD.write_text(text(PASSWD).rpartition("\ntwice:")[0])  # the last line has no line feed
        self.assertEqual(0, self.call("add", "twice", SECRET, "/run"))
        self.login("twice", SECRET).close()
        self.assertEqual(1, text(JAILED).count("twice"))

    def test_options_and_write_access(self):
        head = ("#created by QOX\nwrite_enable={}\ncmds_allowed=ABOR,CDUP,CWD,EPRT,EPSV,LIST,MDTM,NLST,PASS,PASV,PORT,PWD,"
                "RETR,QUIT,SIZE,{}TYPE,USER,SYST,FEAT\nlocal_root={}\n")
        reads, writes = head.format("NO", "", "/run"), head.format("YES", "STOR,", "/raml")
        for expected, call, name, *rest in (
                (writes, "add", "anonymous", "NULL", "/raml"), (reads, "add", "anonymous", "x", "/run"),
                (head.format("NO", "", "/raml"), "add", "anonymous1", "x", "/raml"), (writes, "addRaml", "abcd", "x"),
                (writes, "addRamlExt", "a" * 32, "x", 0, 0xFFFFFFFF),
                (reads + "connect_from_port_20=YES\npasv_min_port=5000\n", "addExt", "abcd", "x", "/run", 1, 5000)):
            self.assertEqual([0, expected, 0], [self.call(call, name, *rest), text(f"/etc/vsftpd.d/{name}"), self.call("delete", name)])

    def test_refusals_change_nothing(self):
        before, courier = contents(), dialogue(self, Courier)
        for name, password, directory in [(name, "x", "/run") for name in ("abc", "a" * 33, "root", USER, "Test_1", "a:bc", "ab\\ncd", "../passwd")] + [
                ("good", "", "/run"), ("good", "x" * 129, "/run"), ("good", "x", "/a:b"), ("good", "x", "/a\\nwrite_enable=YES"),
                ("good", "x", "/" * 389), ("good", "x", "")]:
            self.assertEqual(1, self.call("add", name, password, directory))
            self.assertEqual(words(1), courier.ask(SERVICE, ADD, add_request(name.replace("\\n", "\n"), password, directory.replace("\\n", "\n"))))
        self.check([(1, "add", "NULL", "x", "/run"), (3, "addExt", "daemon", "x", "/run", 0, 0), (1, "addRamlExt", "good", "x", "NULL"),
                    (1, "delete", "daemon"), (1, "delete", "NULL")])
        self.assertEqual(words(1), courier.ask(SERVICE, DELETE, delete_request("root")))
        self.assertEqual(before, contents())

    def test_the_ram_disk_takes_uploads(self):
        self.assertTrue(wait_for(lambda: os.path.isdir("/raml/rflogs"), 20))
        self.assertEqual(0, self.call("addRaml", "logger", SECRET))
        with self.login("logger", SECRET) as ftp:
            ftp.storbinary("STOR rflogs/log", io.BytesIO(b"text"))
            self.assertRaisesRegex(ftplib.error_perm, "553", ftp.storbinary, "STOR log", io.BytesIO())
        self.assertEqual("text", text("/raml/rflogs/log"))
        self.assertEqual(0, self.call("delete", "logger"))

    def test_sftp_accounts_get_their_own_uids(self):
        before, courier, names = contents(), dialogue(self, Courier), ("sftp1", "sftp2")
        os.mkdir("/data/sftp2")  # this folder exists before the account, and stays after its removal
        for name in names:
            self.assertEqual(words(0), courier.ask(SERVICE, ADD, add_request(name, directory="/upload", sftp=1)))
        self.assertEqual([10000, 10001], [pwd.getpwnam(name).pw_uid for name in names])
        self.assertEqual([(0o755, 0), (0o775, 10000)], [rights("/data/sftp1"), rights("/data/sftp1/upload")])
        for name in names:
            self.assertEqual(words(0), courier.ask(SERVICE, DELETE, delete_request(name, sftp=1)))
        self.assertEqual((before, [False, True]), (contents(), [os.path.exists(f"/data/{name}") for name in names]))

    def test_a_full_disk_damages_no_account(self):
        before = contents()[:2]
        resize = lambda size: subprocess.run(["mount", "-o", f"remount,size={size}", "/etc"], check=True)
        resize(shutil.disk_usage("/etc").used + 4096)
        self.addCleanup(resize, "1G")
        self.check([(8, "add", "full", SECRET, "/run")])
        self.assertEqual(before, contents()[:2])


class Service(Case):
    def test_the_history_is_as_long_as_asked(self):
        self.check([(0, "history", 1000)] + [(0, "change", "rcfo0gca", "", f"{SECRET}{n}") for n in range(34)])
        self.assertEqual([14, "The password has been used before."], [self.call("changeVerbosely", "rcfo0gca", "", f"{SECRET}0"), self.call.detail])
        self.check([(0, "history", 33), (14, "change", "rcfo0gca", "", f"{SECRET}1"), (0, "change", "rcfo0gca", f"{SECRET}33", f"{SECRET}0"), (0, "history", 0)])

    def test_another_writer_of_the_shadow_file_finishes_first(self):
        for number, (path, line) in enumerate((("/etc/.pwd.lock", ("change", USER, "", SECRET)), (SHADOW, ("add", "patient", "x", "/run")))):
            results = []
            caller = threading.Thread(target=lambda: results.append(self.call(*line)))
            with open(path, "a") as lock:
                others = text(SHADOW) + f"other{number}:*:::::::\n"
                fcntl.lockf(lock, fcntl.LOCK_EX)
                caller.start()
                caller.join(0.5)
                self.assertEqual([], results)
                Path("/etc/shadow.other").write_text(others)
                os.rename("/etc/shadow.other", SHADOW)
            caller.join()
            self.assertEqual([0], results)
            self.assertIn(f"other{number}:", text(SHADOW))
        self.check([(0, "delete", "patient"), (0, "reset", USER)])

    def test_without_the_lock_no_password_is_written(self):
        before = contents()
        Path("/etc/.pwd.lock").unlink(missing_ok=True)
        os.mkdir("/etc/.pwd.lock")
        self.addCleanup(os.rmdir, "/etc/.pwd.lock")
        self.check([(8, "change", USER, "", SECRET), (8, "add", "locked", "x", "/run")])
        self.assertEqual(before, contents())

    def test_a_change_that_fails_leaves_password_and_history(self):
        self.check([(0, "history", 5), (0, "change", USER, "", SECRET + "a")])
        for path in (f"{os.environ['PEXO_STATE']}/auth/history", SHADOW):
            before = contents()
            subprocess.run(["mount", "--bind", path, path], check=True)  # now it cannot be replaced
            result = self.call("change", USER, "", SECRET + "b")
            subprocess.run(["umount", path], check=True)
            self.assertEqual((8, before), (result, contents()))
        self.check([(0, "change", USER, SECRET + "a", SECRET + "b"), (0, "history", 0), (0, "reset", USER)])

    def test_requests_with_wrong_values_are_refused(self):
        before, courier = contents(), dialogue(self, Courier)
        courier.send(SERVICE, CHANGE + 1)
        for id, size, status in ((ADD, 600, 1), (DELETE, 40, 1), (CHANGE, 300, 1), (KEYS, 44, 8),
                                 (AANET_CHANGE_SSH_CLIENT_ALIVE_TIMER_REQ_MSG, 4, 8),
                                 (AANET_CHANGE_SSH_SESSION_DELAY_TIMER_REQ_MSG, 4, 8),
                                 (AANET_SSH_SET_BANNER_REQ_MSG, 1025, 1), (AANET_USER_CHANGE_PASSWD_HISTORY_REQ_MSG, 4, 8),
                                 (AANET_CHANGE_RESTRICTED_ROOT_STATE_REQ_MSG, 4, 2),
                                 (AANET_USER_CHECK_DEFAULT_PASSWORD_REQ_MSG, 33, 1), (AANET_SET_SHELL_TIMEOUT_REQ_MSG, 4, 1),
                                 (HASH, 33, 1)):
            for length in (0, size - 1):
                self.assertEqual(status, unpack(courier.ask(SERVICE, id, bytes(length), CHANGED if id == CHANGE else None))[0])
        self.assertEqual(words(9) + bytes(1024), courier.ask(SERVICE, CHANGE, struct.pack("=2I292s", 1, 0, b"root"), CHANGED))
        self.assertEqual(words(3) + bytes(128), courier.ask(SERVICE, HASH, b"root".ljust(33, b"\0")))
        self.assertEqual(words(9), courier.ask(SERVICE, KEYS, struct.pack("=36sI4x", b"root", 0xFFFFFFFF)))
        self.assertEqual(words(1), courier.ask(SERVICE, ADD, b"a" * 600))
        self.assertEqual(before, contents())

    def test_another_node_is_refused(self):
        stranger, service = dialogue(self, Courier, f"{os.environ['QOX_NODE']}/../node2/enter"), 0x1011 << 16 | AANET_SERVICE_CPID
        request = USER.encode().ljust(33, b"\0")
        self.assertTrue(wait_for(lambda: stranger.send(service, HASH, request) or stranger.receive(HASH + 1, 0.2), 20))
        stranger.send(service, AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG)
        self.assertEqual(words(1), stranger.ask(service, ADD, add_request("stranger")))
        self.assertEqual(words(1) + bytes(128), stranger.ask(service, HASH, request))
        for sender in (0x10110700, LOCAL + 0x700):
            stranger.order("pose", sender)
            stranger.send(service, ADD, add_request("stranger"))
        # Services that forward messages must not forward a request either: the log receiver, the echo and the broker.
        order, subscriber = add_request("stranger"), dialogue(self, Courier)
        echo, broker = 0x1011 << 16 | AASYSCOM_CONTROL_ECHO_CPID, 0x1011 << 16 | AASYSMB_LOCAL_CPID
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as receiver:
            receiver.connect(f"{os.environ['QOX_SYSCOM_NET']}/1011.0601")
            receiver.send(message(ADD, service, 0x10110700, order))
            receiver.send(message(0x2001, echo, stranger.address))
        stranger.order("pose", service)
        stranger.send(echo, ADD, order)
        stranger.order("pose", stranger.address)
        self.assertTrue(stranger.receive(0x2001))
        stranger.ask(echo, 0x2001, answer=0x2001)
        stranger.send(broker, AASYSMB_SUBS_CMD_MSG, words(0xFFFF, 0, 0, 1, service) + struct.pack("=2HI", 0, ADD, 0))
        subscriber.subscribe(ADD)
        stranger.send(broker, AASYSMB_PUBL_CMD_MSG,
                      words(0xFFFF, 1, 0, 1, echo) + struct.pack("=2HI", len(order), ADD, 0) + order + bytes(4))
        self.assertTrue(subscriber.receive(ADD))
        stranger.ask(service, HASH, request)  # the service has handled all earlier requests when it answers
        self.assertNotIn("stranger", text(PASSWD))
        self.assertTrue(wait_for(lambda: "in this node's name refused" in log(), 20))

    def test_a_killed_daemon_leaves_whole_files(self):
        """The daemon is stopped at many moments; the files are then as a kill would leave them."""
        daemon, before, courier = int(os.environ["QOX_CE_PID"]), contents(), dialogue(self, Courier)
        for _ in range(10):
            courier.send(SERVICE, ADD, add_request("brief"))
            courier.send(SERVICE, DELETE, delete_request("brief"))
        courier.send(SERVICE, HASH, bytes(33))
        while not courier.receive(HASH + 1, 0.001):
            os.kill(daemon, signal.SIGSTOP)
            try:
                tasks = lambda: [text(path / "stat") for path in Path(f"/proc/{daemon}/task").iterdir()]
                self.assertTrue(wait_for(lambda: all(") T " in task for task in tasks() if task), 20))
                now = contents()
            finally:
                os.kill(daemon, signal.SIGCONT)
            self.assertTrue(all(new.startswith(old) for old, new in zip(before[:3], now)))
            if "brief:" in now[0]:
                self.assertTrue("brief:" in now[1] and "brief\n" in now[2] and "brief" in now[3:])


if __name__ == "__main__":
    os.environ["QOX_SETTINGS"] = "0x1003D=1 qox.service.aanet.group=btssw sys.fs.raml.size=64 sys.fs.raml.path=/raml"
    run(nodes=2)
