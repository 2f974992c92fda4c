"""Accounts, passwords and ssh, against a real vsftpd and sshd. Needs root: the accounts have their own uids."""
import fcntl, ftplib, io, os, pwd, shutil, signal, struct, subprocess, sys, threading, unittest
from pathlib import Path

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from courier import LOCAL, Courier, Dialogue, dialogue, unpack, words
from node import PATIENCE, log, peer, run, text, wait_for

SERVICE = LOCAL + 0x63E
ADD, DELETE, CHANGE, CHANGED, KEYS, HASH = 0x1087, 0x1089, 0x10E4, 0x10EA, 0x1104, 0x1667
USER, SECRET = "serviceuser", "topsecret"
FILES = [Path("/etc", name) for name in ("passwd", "shadow", "vsftpd.chroot_list")]
PASSWD, SHADOW, JAILED = FILES
KEX = "curve25519-sha256"
SETTINGS = f"0x1003D=1 qox.service.aanet.sshd.disable_kex={KEX} qox.service.aanet.group=btssw"


class Calls(Dialogue):
    def __init__(self):
        super().__init__("accounts")

    def __call__(self, *line):
        result, self.detail = self.order("\t".join(map(str, line))).split("\t")
        return int(result)


def add_request(name, password=SECRET, directory="/run", sftp=0):
    return struct.pack("=33s129s400s2x3I24x", name.encode(), password.encode(), directory.encode(), 0, sftp, 0)


def contents():
    return [file.read_text() for file in FILES] + sorted(os.listdir("/etc/vsftpd.d"))


def rights(path):
    info = os.lstat(path)
    return info.st_mode & 0o7777, info.st_uid


class Case(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        """Nothing here may reach the machine's accounts."""
        mounts = {line.split()[4]: line.split(" - ")[1].split()[:2] for line in text("/proc/self/mountinfo").splitlines()}
        assert "QOX_SEALED" in os.environ
        assert [mounts.get(path) for path in ("/etc", "/root", "/home")] == [["tmpfs", name] for name in ("etc", "run", "run")]
        assert not any(path.endswith("/.ssh") for path in mounts)
        assert all(line.split(":")[5].startswith(("/root", "/home/")) for line in text(PASSWD).splitlines() if "FTP user" not in line)

    def setUp(self):
        self.call = dialogue(self, Calls)

    def tearDown(self):
        for secret in (SECRET, "$5$", "$y$"):
            self.assertNotIn(secret, log())

    @classmethod
    def serve(cls, is_up, *command):
        server = subprocess.Popen(command)
        cls.addClassCleanup(server.wait)
        cls.addClassCleanup(server.kill)
        assert wait_for(is_up, 20)

    def check(self, table):
        for result, *line in table:
            self.assertEqual(result, self.call(*line), line)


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
        jail = Path("/run", "j" * 200, "k" * 182)  # as long as may be
        jail.mkdir(parents=True)
        (jail / "file").write_text("text")
        self.assertEqual(0, self.call("add", "user00010", "x", "/run"))
        before = contents()
        for password in [SECRET * 14 + "ab"] + [f"{SECRET}{n}" for n in range(11)]:  # and as many salts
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

    def test_what_a_broken_removal_left_gives_way(self):
        self.assertEqual(0, self.call("add", "twice", "first", "/run"))
        PASSWD.write_text(text(PASSWD).rpartition("\ntwice:")[0])  # its last line is not even ended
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
        self.assertEqual(words(1), courier.ask(SERVICE, DELETE, struct.pack("=36sI", b"root", 0)))
        self.assertEqual(before, contents())

    def test_sftp_accounts_get_their_own_uids(self):
        before, courier, names = contents(), dialogue(self, Courier), ("sftp1", "sftp2")
        for name in names:
            self.assertEqual(words(0), courier.ask(SERVICE, ADD, add_request(name, directory="/upload", sftp=1)))
        self.assertEqual([10000, 10001], [pwd.getpwnam(name).pw_uid for name in names])
        for name in names:
            self.assertEqual(words(0), courier.ask(SERVICE, DELETE, struct.pack("=36sI", name.encode(), 1)))
        self.assertEqual(before, contents())

    def test_a_full_disk_costs_no_account(self):
        before = contents()[:2]
        resize = lambda size: subprocess.run(["mount", "-o", f"remount,size={size}", "/etc"], check=True)
        resize(shutil.disk_usage("/etc").used + 4096)
        self.addCleanup(resize, "1G")
        self.check([(8, "add", "full", SECRET, "/run")])
        self.assertEqual(before, contents()[:2])


class Ssh(Case):
    CONFIG = ["-f", "/etc/ssh/sshd_config"]

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        for name in ("host", "key", "other"):
            subprocess.run([*peer("usr/bin/ssh-keygen"), "-q", "-t", "ed25519", "-N", "", "-f", f"/run/{name}"], check=True)
        cls.key, cls.other = (text(f"/run/{name}.pub").strip() for name in ("key", "other"))
        assert wait_for(lambda: "SSHD KEX algorithms disabled" in log(), 20)
        Path(cls.CONFIG[1]).write_text("Include /etc/ssh/sshd_config.d/10-qox.conf\nHostKey /run/host\nListenAddress 127.0.0.1\nUsePAM yes\n")
        Path("/etc/pam.d/sshd").write_text("auth requisite pam_unix.so\naccount required pam_permit.so\nsession required pam_permit.so\n")
        Path("/run/askpass").write_text('#!/bin/sh\necho "$PASSWORD"\n')
        os.chmod("/run/askpass", 0o755)
        cls.serve(lambda: text("/run/sshd.pid"), *peer("usr/sbin/sshd"), "-D", "-E", "/run/sshd.log", *cls.CONFIG)

    def ssh(self, user, *options, password=None):
        way = "PreferredAuthentications=" + ("password" if password else "publickey")
        options = (way, "StrictHostKeyChecking=no", "UserKnownHostsFile=/dev/null", "NumberOfPasswordPrompts=1", *options)
        done = subprocess.run([*peer("usr/bin/ssh"), "-n", "-F", "none", "-i", "/run/key", *(f"-o{one}" for one in options), f"{user}@127.0.0.1", "true"],
                              env={**os.environ, "SSH_ASKPASS": "/run/askpass", "SSH_ASKPASS_REQUIRE": "force", "PASSWORD": password or ""},
                              capture_output=True, text=True, timeout=30 * PATIENCE)
        self.said = done.stderr
        self.assertTrue(done.returncode == 0 or "denied" in self.said or "no matching" in self.said, self.said)
        return done.returncode == 0

    def test_keys_open_and_close_the_login(self):
        self.check([(0, "keys", "NULL"), (0, "keys", "NULL", "#a", self.other, "", self.key)])
        self.assertEqual(f"#a\n{self.other}\n\n{self.key}\n", text("/home/rcfo0gca/.ssh/authorized_keys"))
        self.assertTrue(self.ssh("rcfo0gca"))
        self.assertFalse(self.ssh("rcfo0gca", f"KexAlgorithms={KEX}"))
        self.check([(0, "keys", "rcfo0gca"), (1, "keys", "NULL", "a", self.key), (1, "keys", "NULL", f"#\\n{self.key}", self.other),
                    (1, "keys", "NULL", "#", "NULL"), (9, "keys", "../root"), (3, "resetKeys", "root"), (1, "resetKeys", "NULL")])
        self.assertFalse(self.ssh("rcfo0gca"))
        own = Path(os.environ["PEXO_STATE"], "ssh/rcfo0gca")
        own.parent.mkdir()
        own.write_text(self.key)
        self.assertEqual(0, self.call("resetKeys", "rcfo0gca"))
        self.assertTrue(self.ssh("rcfo0gca"))

    def test_links_in_a_home_lead_nowhere(self):
        folder, roots = Path(f"/home/{USER}/.ssh"), Path("/root/.ssh/authorized_keys")
        self.assertEqual(0, self.call("keys", "root", "", self.other))
        state = lambda: [(text(path), rights(path), rights(path.parent)) for path in (roots, SHADOW)]
        before = state()
        folder.symlink_to(roots.parent)
        self.check([(8, "keys", USER, "", self.key), (8, "keys", USER), (2, "resetKeys", USER)])
        folder.unlink()
        folder.mkdir()
        for name in ("authorized_keys", "authorized_keys+"):
            (folder / name).symlink_to(SHADOW)
        self.assertEqual(0, self.call("keys", USER, "", self.key))
        self.assertTrue(self.ssh(USER))
        self.assertEqual([0, []], [self.call("resetKeys", USER), os.listdir(folder)])
        self.assertEqual(before, state())

    def test_settings_hold_when_the_call_returns(self):
        self.check([(0, "keys", "root", "", self.key), (0, "banner", "b" * 1024), (0, "alive", 5), (0, "restrictRoot")])
        self.assertFalse(self.ssh("root"))
        self.assertIn("b" * 1024 + "\n", self.said)
        self.check([(1, "banner", "b" * 1025), (1, "banner", "NULL"), (8, "alive", 200_000_000), (8, "delay", 4295), (0, "allowRoot"),
                    (0, "timeout", 86400), (1, "timeout", 86401)])
        self.assertTrue(self.ssh("root"))
        shown = subprocess.check_output([*peer("usr/sbin/sshd"), "-T", *self.CONFIG], text=True)
        self.assertIn("clientaliveinterval 100\nclientalivecountmax 3\n", shown)
        self.assertEqual("TMOUT=86400\n", text("/etc/profile.d/qox.sh"))

    def test_a_password_is_changed_and_reset(self):
        is_default = lambda: (self.call("isDefault", USER), self.call.detail)
        self.assertEqual((0, "1"), is_default())
        self.check([(0, "change", USER, "NULL", SECRET), (13, "change", USER, "wrong", "whatever"), (1, "change", USER, "", "x" * 7),
                    (1, "change", USER, "", "x" * 129), (9, "change", "root", "", SECRET), (1, "changeVerbosely", USER, "", SECRET, "NULL"),
                    (3, "reset", "root"), (3, "isDefault", "root"), (3, "hash", "rcfo0gca"), (0, "hash", USER)])
        self.assertIn(f"\n{USER}:{self.call.detail}:", text(SHADOW))
        self.assertEqual((0, "0"), is_default())
        self.assertTrue(self.ssh(USER, password=SECRET))
        self.check([(0, "reset", USER), (0, "delay", 3)])
        self.assertEqual((0, "1"), is_default())
        self.assertTrue(text("/etc/pam.d/sshd").startswith("auth optional pam_faildelay.so delay=3000000\n"))
        self.assertEqual(0, self.call("delay", 0))
        self.assertFalse(self.ssh(USER, password=SECRET))


class Service(Case):
    def test_the_history_is_as_long_as_asked(self):
        self.check([(0, "history", 1000)] + [(0, "change", "rcfo0gca", "", f"{SECRET}{n}") for n in range(34)])
        self.assertEqual([14, "The password has been used before."], [self.call("changeVerbosely", "rcfo0gca", "", f"{SECRET}0"), self.call.detail])
        self.check([(0, "history", 33), (14, "change", "rcfo0gca", "", f"{SECRET}1"), (0, "change", "rcfo0gca", f"{SECRET}33", f"{SECRET}0"), (0, "history", 0)])

    def test_another_writer_of_the_shadow_file_is_waited_for(self):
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

    def test_requests_that_no_call_would_send(self):
        before, courier = contents(), dialogue(self, Courier)
        courier.send(SERVICE, CHANGE + 1)
        for id, size, status in ((ADD, 600, 1), (DELETE, 40, 1), (CHANGE, 300, 1), (KEYS, 44, 8), (0x110C, 4, 8), (0x110E, 4, 8),
                                 (0x1269, 1025, 1), (0x1286, 4, 8), (0x14AB, 4, 2), (0x158D, 33, 1), (0x1660, 4, 1), (HASH, 33, 1)):
            for length in (0, size - 1):
                self.assertEqual(status, unpack(courier.ask(SERVICE, id, bytes(length), CHANGED if id == CHANGE else None))[0])
        self.assertEqual(words(9) + bytes(1024), courier.ask(SERVICE, CHANGE, struct.pack("=2I292s", 1, 0, b"root"), CHANGED))
        self.assertEqual(words(3) + bytes(128), courier.ask(SERVICE, HASH, b"root".ljust(33, b"\0")))
        self.assertEqual(words(9), courier.ask(SERVICE, KEYS, struct.pack("=36sI4x", b"root", 0xFFFFFFFF)))
        self.assertEqual(words(1), courier.ask(SERVICE, ADD, b"a" * 600))
        self.assertEqual(before, contents())

    def test_another_node_is_refused(self):
        stranger, service = dialogue(self, Courier, f"{os.environ['QOX_NODE']}/../node2/enter"), 0x1011063E
        request = USER.encode().ljust(33, b"\0")
        self.assertTrue(wait_for(lambda: stranger.send(service, HASH, request) or stranger.receive(HASH + 1, 0.2), 20))
        stranger.send(service, 0x10AF)
        self.assertEqual(words(1), stranger.ask(service, ADD, add_request("stranger")))
        self.assertEqual(words(1) + bytes(128), stranger.ask(service, HASH, request))

    def test_a_killed_daemon_leaves_whole_files(self):
        """Whenever it is stopped, the files are as a kill would leave them."""
        daemon, before, courier = int(os.environ["QOX_CE_PID"]), contents(), dialogue(self, Courier)
        for _ in range(30):
            courier.send(SERVICE, ADD, add_request("brief"))
            courier.send(SERVICE, DELETE, struct.pack("=36sI", b"brief", 0))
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
    os.environ["QOX_SETTINGS"] = SETTINGS
    run(nodes=2)
