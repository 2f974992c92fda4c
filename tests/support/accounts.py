"""The account calls, for tests in a node with accounts and homes of its own. They need root, for the users' uids."""
import os, struct, subprocess, unittest
from pathlib import Path

from support.courier import LOCAL, Dialogue, dialogue
from support.ids import *
from support.node import log, text, wait_for

USER, SECRET = "serviceuser", "topsecret"
PASSWD, SHADOW = Path("/etc/passwd"), Path("/etc/shadow")
SERVICE, ADD, DELETE = LOCAL + AANET_SERVICE_CPID, AANET_FTP_CFG_ADDUSER_REQ_MSG, AANET_FTP_CFG_DELETEUSER_REQ_MSG


def add_request(name, password=SECRET, directory="/run", sftp=0):
    return struct.pack("=33s129s400s2x3I24x", name.encode(), password.encode(), directory.encode(), 0, sftp, 0)


def delete_request(name, sftp=0):
    return struct.pack("=36sI", name.encode(), sftp)


class Calls(Dialogue):
    def __init__(self):
        super().__init__("accounts")

    def __call__(self, *line):
        result, self.detail = self.order("\t".join(map(str, line))).split("\t")
        return int(result)


def rights(path):
    info = os.lstat(path)
    return info.st_mode & 0o7777, info.st_uid


class Case(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        """Checks that the tests cannot change the machine's own accounts."""
        mounts = {line.split()[4]: line.split(" - ")[1].split()[:2] for line in text("/proc/self/mountinfo").splitlines()}
        assert "QOX_SEALED" in os.environ
        assert [mounts.get(path) for path in ("/etc", "/root", "/home")] == [["tmpfs", name] for name in ("qox-etc", "run", "run")]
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
