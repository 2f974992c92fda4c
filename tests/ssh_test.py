"""Keys, passwords and the settings of logins, against a real sshd."""
import os, re, subprocess
from pathlib import Path

from support.accounts import ADD, DELETE, SECRET, SERVICE, SHADOW, USER, Case, add_request, delete_request, rights
from support.courier import Courier, dialogue, words
from support.node import PATIENCE, log, peer, run, text, wait_for

KEX, MAC = "curve25519-sha256", "hmac-sha1"


class Ssh(Case):
    CONFIG = ["-f", "/etc/ssh/sshd_config"]

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        for name in ("host", "key", "other"):
            subprocess.run([*peer("usr/bin/ssh-keygen"), "-q", "-t", "ed25519", "-N", "", "-f", f"/run/{name}"], check=True)
        cls.key, cls.other = (text(f"/run/{name}.pub").strip() for name in ("key", "other"))
        assert wait_for(lambda: "SSHD KEX algorithms disabled" in log(), 20)
        # Newer servers consist of several programs, and refuse clients for a while after failed logins.
        session, login = (peer(f"usr/lib/openssh/sshd-{part}")[-1] for part in ("session", "auth"))
        newer = f"SshdSessionPath {session}\nSshdAuthPath {login}\nPerSourcePenalties no\n" if os.path.exists(session) else ""
        Path(cls.CONFIG[1]).write_text(f"{newer}Include /etc/ssh/sshd_config.d/10-qox.conf\nHostKey /run/host\nListenAddress 127.0.0.1\nUsePAM yes\n"
                                       "Subsystem sftp internal-sftp\nMatch Group sftpusers4ru\nChrootDirectory /data/%u\nForceCommand internal-sftp\n"
                                       "DisableForwarding yes\n")
        Path("/etc/pam.d/sshd").write_text("auth requisite pam_unix.so\naccount required pam_succeed_if.so uid != 800\nsession required pam_permit.so\n")
        Path("/run/askpass").write_text('#!/bin/sh\necho "$PASSWORD"\n')
        os.chmod("/run/askpass", 0o755)
        cls.serve(lambda: text("/run/sshd.pid"), *peer("usr/sbin/sshd"), "-D", "-E", "/run/sshd.log", *cls.CONFIG)

    def ssh(self, user, *options, password=None, commands=None, forward=None):
        """Logs in by ssh. With commands, runs them by sftp instead. With forward, only opens a connection to that address."""
        way = "PreferredAuthentications=" + ("password" if password else "publickey")
        options = (way, "StrictHostKeyChecking=no", "UserKnownHostsFile=/dev/null", "NumberOfPasswordPrompts=1",
                   "IdentityAgent=none", "BatchMode=no", *options)
        ssh = peer("usr/bin/ssh")
        client, words = (([*peer("usr/bin/sftp"), "-S", ssh[-1]], []) if commands else
                         ([*ssh, "-n", "-W", forward], []) if forward else ([*ssh, "-n"], ["true"]))
        done = subprocess.run([*client, "-F", "none", "-i", "/run/key", *(f"-o{one}" for one in options), *["-b", "-"] * bool(commands), f"{user}@127.0.0.1", *words],
                              env={**os.environ, "SSH_ASKPASS": "/run/askpass", "SSH_ASKPASS_REQUIRE": "force", "PASSWORD": password or ""},
                              input=commands, capture_output=True, text=True, timeout=30 * PATIENCE)
        self.said = done.stderr
        self.assertTrue(done.returncode == 0 or re.search("denied|no matching|prohibited|Connection closed", self.said), self.said)
        return done.returncode == 0

    def test_keys_open_and_close_the_login(self):
        self.check([(0, "keys", "NULL"), (0, "keys", "NULL", "#a", self.other, "", self.key)])
        self.assertEqual(f"#a\n{self.other}\n\n{self.key}\n", text("/home/rcfo0gca/.ssh/authorized_keys"))
        self.assertTrue(self.ssh("rcfo0gca"))
        self.assertFalse(self.ssh("rcfo0gca", f"KexAlgorithms={KEX}"))
        self.assertFalse(self.ssh("rcfo0gca", "Ciphers=aes128-ctr", f"MACs={MAC}"))
        self.check([(0, "keys", "rcfo0gca"), (1, "keys", "NULL", "a", self.key), (1, "keys", "NULL", f"#\\n{self.key}", self.other),
                    (1, "keys", "NULL", "#", "NULL"), (9, "keys", "../root"), (3, "resetKeys", "root"), (1, "resetKeys", "NULL")])
        self.assertFalse(self.ssh("rcfo0gca"))
        own = Path(os.environ["PEXO_STATE"], "ssh/rcfo0gca")
        own.parent.mkdir()
        own.write_text(self.key)
        self.assertEqual(0, self.call("resetKeys", "rcfo0gca"))
        self.assertTrue(self.ssh("rcfo0gca"))

    def test_an_sftp_account_uploads_into_its_own_folder(self):
        courier = dialogue(self, Courier)
        self.assertEqual(words(0), courier.ask(SERVICE, ADD, add_request("sftpuser", directory="/upload", sftp=1)))
        self.assertTrue(self.ssh("sftpuser", password=SECRET, commands="cd /upload\nput /run/key.pub key\n-put /run/key.pub /key\n"), self.said)
        self.assertEqual([self.key, ["upload"]], [text("/data/sftpuser/upload/key").strip(), os.listdir("/data/sftpuser")])
        self.assertEqual(words(0), courier.ask(SERVICE, DELETE, delete_request("sftpuser", sftp=1)))
        self.assertFalse(os.path.exists("/data/sftpuser"))

    def test_file_accounts_reach_no_debug_shell(self):
        courier = dialogue(self, Courier)
        for name, directory, sftp in (("ftpuser", "/run", 0), ("sftpuser", "/upload", 1)):
            self.assertEqual(words(0), courier.ask(SERVICE, ADD, add_request(name, directory=directory, sftp=sftp)))
            self.assertFalse(self.ssh(name, password=SECRET, forward="127.0.0.1:15007"), name)
            self.assertEqual(bool(sftp), self.ssh(name, password=SECRET, commands="ls /\n"), self.said)
            self.assertEqual(words(0), courier.ask(SERVICE, DELETE, delete_request(name, sftp=sftp)))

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


if __name__ == "__main__":
    os.environ["QOX_SETTINGS"] = f"0x1003D=1 qox.service.aanet.sshd.disable_kex={KEX} qox.service.aanet.sshd.disable_macs={MAC}"
    run()
