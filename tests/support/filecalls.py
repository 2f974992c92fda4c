"""For tests of the file service: self.files.AaFileCopy("/ram/a", "/ram/b") makes this call in an application."""
import os, pathlib, subprocess, unittest

from support.courier import Dialogue


class Caller(Dialogue):
    def __init__(self, *prefix):
        super().__init__(*prefix, "filecalls")

    def __getattr__(self, function):
        return lambda *arguments: self.number("\t".join((function, *("NULL" if a is None else str(a) for a in arguments))))


def native(path):
    return pathlib.Path(os.environ["QOX_NODE"] + path)


def put(path, content=b"text"):
    native(path).parent.mkdir(parents=True, exist_ok=True)
    native(path).write_bytes(content)


def get(path):
    """Returns the file's content, or None if it does not exist."""
    return native(path).read_bytes() if os.path.lexists(native(path)) else None


def tool(*words, **options):
    return subprocess.run(words, check=True, capture_output=True, **options).stdout


class FileTest(unittest.TestCase):
    """Each test has an application and an empty "/ffs/"; "/ffs4/" has room for 64 KiB."""

    def setUp(self):
        tool("mount", "-t", "tmpfs", "scratch", native("/ffs"))
        tool("mount", "-t", "tmpfs", "-o", "size=64k", "small", native("/ffs4"))
        self.addCleanup(tool, "umount", "-l", native("/ffs"), native("/ffs4"))
        self.files = self.caller()

    def caller(self, *prefix):
        caller = Caller(*prefix)
        self.addCleanup(lambda: caller.process.returncode is None and self.assertEqual(0, caller.end()))
        return caller
