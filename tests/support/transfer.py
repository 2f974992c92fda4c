"""For the tests of TFTP, SicFtp and FTP: the program apps/transfer, and files on the nodes' volumes."""
import os, pathlib, subprocess, unittest

from support.courier import Dialogue
from support.node import peer, text, wait_for

NODES = [os.path.normpath(f"{os.environ.get('QOX_NODE')}/../node{number}") for number in (1, 2)]
USER, PASSWORD, FTP_ROOT = "mover", "topsecret", pathlib.Path("/run/ftp")


def here(path):
    return pathlib.Path(NODES[0] + path)


def there(path):
    return pathlib.Path(NODES[1] + path)


def make(path, size):
    path.write_bytes(data := os.urandom(size))
    return data


def set_in_daemon(test, tag, value, node=NODES[0]):
    """Sets a public tag and waits until the node's daemon has it: then, a new program gets it from the daemon."""
    Caller(test, node)("tag", tag, value)
    test.assertTrue(wait_for(lambda: Caller(test, node)("readTag", tag) == value))


def serve_ftp():
    """Starts a real FTP server on all addresses of the first node. The files of its user USER are in FTP_ROOT."""
    FTP_ROOT.mkdir()
    os.chown(FTP_ROOT, 4242, 4242)
    hashed = subprocess.check_output(["openssl", "passwd", "-1", PASSWORD], text=True).strip()
    for path, line in (("/etc/passwd", f"{USER}:x:4242:4242::{FTP_ROOT}:/bin/sh"), ("/etc/shadow", f"{USER}:{hashed}:19000::::::"),
                       ("/etc/pam.d/mover", "auth required pam_unix.so nodelay\naccount required pam_permit.so")):
        with open(path, "a") as file:
            print(line, file=file)
    pathlib.Path("/run/ftp.conf").write_text("\n".join((
        "listen_ipv6=YES", "listen=NO", "local_enable=YES", "write_enable=YES", "pam_service_name=mover", "max_per_ip=0",
        "ascii_upload_enable=YES", "ascii_download_enable=YES",
        "secure_chroot_dir=/run/vsftpd/empty", "anonymous_enable=NO", "delay_failed_login=0", "seccomp_sandbox=NO", "")))
    server = subprocess.Popen([*peer("usr/sbin/vsftpd"), "/run/ftp.conf"])
    assert wait_for(lambda: ":0015 " in text("/proc/net/tcp6"), 20)
    return server


class Caller(Dialogue):
    """caller("get", 0x1021, "/ram/a", "/ram/b") makes a call, and returns its result, or a list if it has several values."""

    def __init__(self, test, node=NODES[0]):
        super().__init__(f"{node}/enter", "transfer")
        test.addCleanup(self.end)

    def begin(self, *words):
        print(*words, sep="\t", file=self.process.stdin)

    def fields(self):
        return [word for word in self.process.stdout.readline().rstrip("\n").split("\t") if word]

    def result(self):
        values = [int(word) if word.lstrip("-").isdigit() else word for word in self.fields()]
        return values[0] if len(values) == 1 else values

    def __call__(self, *words):
        self.begin(*words)
        return self.result()

    def send(self, cpid, receiver, id, payload, format=0):
        self("send", cpid, receiver, id, format, payload.hex())

    def receive(self):
        """Returns the id, sender and payload of the next message."""
        self.begin("receive")
        id, sender, *payload = self.fields()
        return int(id), int(sender), bytes.fromhex("".join(payload))


class TransferCase(unittest.TestCase):
    def setUp(self):
        self.call = Caller(self)

    def await_other_node(self):
        self.call("timeout", 200_000)
        self.assertTrue(wait_for(lambda: self.call("exists", 0x1021, "/ram") == [0, 2], 30))
        self.call("timeout", 60_000_000)

    def small_volume(self, path):
        """Makes a folder with room for 32 KiB."""
        path.mkdir()
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=32k", "small", path], check=True)
        self.addCleanup(path.rmdir)
        self.addCleanup(subprocess.run, ["umount", "-l", path], check=True)
