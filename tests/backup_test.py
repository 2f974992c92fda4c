"""The backup before a cold reset, made by bash, and the snapshot that finds it afterwards."""
import io, lzma, os, shutil, subprocess, sys, tarfile, unittest, zipfile

from support.courier import LOCAL, Courier, Dialogue, dialogue, words
from support.ids import *
from support.logs import kill, start
from support.node import run_each, wait_for
from support.snapshot import snapshot
from support.transfer import here

TAGS = "qox.service.aapostmortem.backup."
SERVICE, ADD = LOCAL + AAPOSTMORTEM_CPID, POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_REQ
SECONDS = 1 if sys.argv[-1].endswith("too_long_is_a_failure") else 60
os.environ["QOX_SETTINGS"] = f"{TAGS}path=/ffs1/backup {TAGS}register=1 {TAGS}timeout={SECONDS}"


class Backup(unittest.TestCase):
    def setUp(self):
        self.do = dialogue(self, Dialogue, "troubled").number
        self.folder = here("/ffs1/backup/1011")

    def test_any_name_is_kept_and_nothing_in_it_is_run(self):
        names = ["a b'c.txt", "$(touch hacked)`touch hacked`;touch hacked", "-n"]
        for name in names:
            here(f"/ram/{name}").write_text(name)
            self.assertEqual([0, 1], [self.do("file", f'"/ram/{name}"') for _ in range(2)])
        here("/ram/it's here").mkdir()
        for name in ("one.log", "other"):
            here(f"/ram/it's here/{name}").write_text(name)
        os.mkfifo(here("/ram/it's here/pipe"))
        self.assertEqual([0, 0, 0, 2, 2, 0], [self.do(*order) for order in (
            ("directory", '"/ram/it\'s here/*.log"'), ("file", '"/ram/it\'s here/*"'), ("file", "/ram/none*"), ("file", '""'), ("file", "/ram/" + "x" * 235), ("file", "/ram/" + "x" * 234))])

        self.assertEqual([0, 1], [self.do("backup"), self.do("backup")])  # the second finds empty lists
        for name in names:
            self.assertEqual(name.encode(), lzma.decompress((self.folder / f"1011_{name}.xz").read_bytes()))
        with tarfile.open(self.folder / "1011_it's here.tar.xz") as archive:
            self.assertEqual(["one.log"], [os.path.basename(name) for name in archive.getnames()])
        self.assertEqual(b"one.logother", lzma.decompress((self.folder / "1011_it's here.xz").read_bytes()))
        self.assertEqual([], [*here("/").rglob("hacked"), *here("/ram").glob("*.sh")])

        files = snapshot("ffs*")
        self.assertEqual(["ffs1_coldreset_ps_syslog.zip"], list(files))
        with zipfile.ZipFile(io.BytesIO(*files.values())) as archive:
            self.assertEqual(names, [lzma.decompress(archive.read(f"1011_{name}.xz")).decode() for name in names])
            self.assertLessEqual({"1011_logs.tar.xz", "1011_rpram.tar.xz", "1011_coldResetBackupTmp.sh.xz"}, set(archive.namelist()))
        self.assertEqual([0, 0], [self.do("file", "/ram/-n"), self.do("backup")])
        self.assertFalse((self.folder / f"1011_{names[0]}.xz").exists(), "the next backup replaces it")

    def test_items_of_one_name_are_all_kept_and_on_the_disk(self):
        sync = here("/ram/sync")
        sync.write_text(f'#!/bin/sh\nls "$2" >{sync}ed')
        sync.chmod(0o755)
        subprocess.run(["mount", "--bind", sync, shutil.which("sync")], check=True)
        for folder in "abc":
            here(f"/ram/{folder}").mkdir()
            here(f"/ram/{folder}/state").write_text(folder)
            self.assertEqual(0, self.do("file", f"/ram/{folder}/state"))
        self.assertEqual(0, self.do("backup"))
        self.assertEqual([b"a", b"b", b"c"], [lzma.decompress((self.folder / f"1011_{mark}state.xz").read_bytes()) for mark in ("1_", "2_", "")])
        self.assertEqual(sorted(os.listdir(self.folder)), sorted(here("/ram/synced").read_text().split()))
        sync.write_text("#!/bin/sh\nexit 1")  # simulates a failing disk
        self.assertEqual([0, 1], [self.do("file", "/ram/a/state"), self.do("backup")])

    def test_a_full_volume_is_a_failure(self):
        self.folder.parent.mkdir()
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=256k", "small", self.folder.parent], check=True)
        here("/ram/big").write_bytes(os.urandom(500_000))
        self.assertEqual([0, 1], [self.do("file", "/ram/big"), self.do("backup")])

    def test_a_backup_that_takes_too_long_is_a_failure(self):
        os.mkfifo(here("/ram/endless.xz"))
        self.assertEqual([0, 1], [self.do("file", "/ram/endless.xz"), self.do("backup")])

    def test_an_archive_that_a_killed_daemon_has_left_blocks_no_snapshot(self):
        self.folder.mkdir(parents=True)
        (self.folder / "kept").touch()
        kill()
        here("/ram/ffs1_coldreset_ps_syslog.zip").write_bytes(b"incomplete")
        start()
        self.assertTrue(wait_for(here("/ready").exists))
        self.assertEqual(["kept"], zipfile.ZipFile(io.BytesIO(*snapshot("ffs*").values())).namelist())

    def test_without_a_backup_path_all_other_files_are_in_the_snapshot(self):
        self.do("tag", f"{TAGS}path", 0, "none")
        self.assertIn("runtime.zip", snapshot())

    def test_requests_with_wrong_lengths(self):
        courier = dialogue(self, Courier)
        for payload in (b"", words(0, 0xFFFFFFF0), words(0, 20) + b"/ram/a\0", words(0, 240) + b"x" * 240, words(0, 1) + bytes(240)):
            self.assertEqual(words(1), courier.ask(SERVICE, ADD, payload))


run_each()
