"""Locks, copies, listings and archives, beside the programs that people read them with."""
import functools, io, os, shutil, signal, subprocess, sys, tarfile, zipfile
from concurrent.futures import ThreadPoolExecutor

from support.filecalls import FileTest, get, native, put, tool
from support.node import log, run_each, wait_for
from support.shell import ask

NOISE = os.urandom(300_000)  # more than "/ffs4/" holds


def names(folder):
    return sorted(str(path.relative_to(native(folder))) for path in native(folder).rglob("*"))


class Locks(FileTest):
    def test_one_of_two_processes_gets_the_lock_which_outlives_it(self):
        both = [self.files, self.caller()]
        with ThreadPoolExecutor(2) as pool:
            for _ in range(100):
                results = list(pool.map(lambda caller: caller.lock("/ffs/run.1_a", "w"), both))
                self.assertEqual([0, 1], sorted(results))
                self.assertEqual(["run.1_a", "run_1__a.lock"], names("/ffs"))
                self.assertEqual(0, both[results.index(0)].unlock())
        self.assertEqual(0, both[1].lock("/ffs/run.1_a", "w"))
        both[1].process.kill()
        both[1].end()
        self.assertEqual(1, self.files.lock("/ffs/run.1_a", "w"))
        self.assertEqual([0, 0], [self.files.AaFileForceUnlock("/ffs/run.1_a") for _ in range(2)])
        self.assertEqual([0, 0], [self.files.lock("/ffs/run.1_a", "w"), self.files.unlock()])

    def test_a_failed_open_leaves_no_lock(self):
        for path, mode in (("/ffs/missing", "r"), ("/ffs/f", "q"), ("/ffs/" + "_" * 117, "w")):
            self.assertEqual(-1, self.files.lock(path, mode))
        self.assertEqual([], names("/ffs"))


class Copies(FileTest):
    def test_trees(self):
        for name, content in (("big", NOISE), ("sub/deep/empty", b""), ("with space/x", b"x")):
            put("/ffs/a/" + name, content)
        native("/ffs/a/big").chmod(0o751)
        native("/ffs/a/link").symlink_to("x" * 200 + "/" + "y" * 200)
        os.mkfifo(native("/ffs/a/fifo"))
        self.assertEqual(0, self.files.AaFileCopyDir("/ffs//a", "/ffs/ab"))
        self.assertEqual(["big", "sub", "sub/deep", "sub/deep/empty"], names("/ffs/ab"))
        self.assertEqual(0o100751, native("/ffs/ab/big").stat().st_mode)
        self.assertEqual([0, 0], [self.files.AaFileCopyDirExt("/ffs/a/", "/ffs/all") for _ in range(2)])
        tool("diff", "-r", "--no-dereference", "-x", "fifo", native("/ffs/a"), native("/ffs/all"))
        for inside in ("/ffs/a", "/ffs/a/", "/ffs/a/b", "/ffs/ab/../a", "/ffs/./a/b"):
            self.assertEqual(-1, self.files.AaFileCopyDir("/ffs/a", inside), inside)
        self.assertEqual(NOISE, get("/ffs/a/big"))
        self.assertEqual(-1, self.files.AaFileCopyDirPreserve("/ffs/a", "/ffs4/full", 1))
        self.assertEqual(b"", get("/ffs4/full/sub/deep/empty"))

    def test_owners(self):
        put("/ffs/f")
        owner = 1234 if "QOX_ROOT" in os.environ else 0  # a user namespace has only one user
        os.chown(native("/ffs/f"), owner, owner)
        self.assertEqual(0, self.files.AaFileCopy("/ffs/f", "/ffs/plain"))
        self.assertEqual(0, self.files.AaFileCopyPreserve("/ffs/f", "/ffs/kept"))
        self.assertEqual(1, self.files.AaFileNativeCopy(native("/ffs/f"), native("/ffs/native")))
        for name, expected in (("plain", 0), ("kept", owner), ("native", owner)):
            status = native("/ffs/" + name).stat()
            self.assertEqual((b"text", expected, expected), (get("/ffs/" + name), status.st_uid, status.st_gid))

    def test_no_call_harms_its_source_or_waits_for_a_fifo(self):
        put("/ffs/f", NOISE)
        put("/ffs/old")
        native("/ffs/link").symlink_to("f")
        os.mkfifo(native("/ffs/fifo"))
        calls = [getattr(self.files, "AaFile" + name)
                 for name in ("Copy", "GzCompress", "XzCompress", "GzDecompress", "XzDecompress")]
        calls.append(lambda source, to: self.files.AaFileNativeCopy(native(source), native(to)) - 1)
        calls.append(lambda source, to: self.files.AaFileTarItem(to, source, None) if "fifo" not in source else -1)
        for number, call in enumerate(calls):
            for pair in (("/ffs/f", "/ffs/f"), ("/ffs/f", "/ffs/link"), ("/ffs/fifo", "/ffs/old"),
                         ("/ffs/f", "/ffs/fifo"), ("/ffs/missing", "/ffs/old"), ("/ffs/f", "/ffs4/full")):
                self.assertEqual(-1, call(*pair), (number, pair))
            self.assertEqual((NOISE, b"text"), (get("/ffs/f"), get("/ffs/old")))
            if call not in (calls[0], calls[-1]):
                self.assertIsNone(get("/ffs4/full"))
        self.assertEqual([0, -1], [self.files.AaFileIsXz("/ffs/fifo"), self.files.AaFileGetSizeOf("/ffs/fifo")])
        self.assertEqual([-1] * 3, [self.files.AaZipContainerCreateArchive("/ffs/", "/ffs/fifo"),
                                    self.files.AaFileListDirToFile("/ffs/", "/ffs/fifo", "w", 0, 0),
                                    self.files.lock("/ffs/fifo", "w")])


class Writers(FileTest):
    def test_two_writers_of_one_file_take_turns(self):
        sources = {name: os.urandom(500_000) + bytes(8_000_000) for name in ("one", "other")}
        for name, content in sources.items():
            put(f"/ffs/{name}/file", content)
            put(f"/ffs/{name}.gz", tool("gzip", "-1", input=content))
        both = [self.files, self.caller()]

        def read(*program, **options):
            return subprocess.run([*program], capture_output=True, **options).stdout

        for call, source, *program in (
                ("AaFileCopy", "/ffs/%s/file", "cat"), ("AaFileCopyPreserve", "/ffs/%s/file", "cat"),
                ("AaFileNativeCopy", f"{native('/ffs')}/%s/file", "cat"), ("AaFileGzDecompress", "/ffs/%s.gz", "cat"),
                ("AaFileGzCompress", "/ffs/%s/file", "gzip", "-dc"), ("AaFileXzCompress", "/ffs/%s/file", "xz", "-dc"),
                ("AaZipContainerCreateArchive", "/ffs/%s", "unzip", "-p")):
            with self.subTest(call), ThreadPoolExecutor(2) as pool:
                to = native("/ffs/to") if "Native" in call else "/ffs/to"
                results = pool.map(lambda files, name: getattr(files, call)(source % name, to), both, sources)
                self.assertEqual([1, 1] if "Native" in call else [0, 0], list(results))
                content = read(*program, native("/ffs/to"))
                self.assertTrue((read("xz", "-dc", input=content) if "Zip" in call else content) in sources.values())


class Listings(FileTest):
    def test_short_and_long(self):
        put("/ffs/dir/s/c")
        native("/ffs/dir/s").chmod(0o750)
        self.assertEqual(0, self.files.AaFileListDirToFile("/ffs/dir", "/ffs/out", "w", 0, 1))
        self.assertEqual(0, self.files.AaFileListDirToFile("/ffs/dir", "/ffs/out", "a", 1, 0))
        self.assertRegex(get("/ffs/out").decode(), "^/ffs/dir:\ns/\n\n/ffs/dir/s/:\nc\n\n"
                         "/ffs/dir:\ndrwxr-x---\t2 root root\t[ 0-9]{12} ... \\d\\d \\d\\d:\\d\\d s/\n\\Z")
        put("/ffs4/filler", NOISE[:65536])
        for wrong in (("/ffs/dir", "/ffs/out", "w", 2), ("/ffs/dir", "/ffs/out", "r", 0),
                      ("/ffs/out", "/ffs/x", "w", 0), ("/ffs/dir", "/ffs4/full", "w", 0)):
            self.assertEqual(-1, self.files.AaFileListDirToFile(*wrong, 0), wrong)


class Compression(FileTest):
    def test_whole_files_both_ways(self):
        for name, program in (("Gz", "gzip"), ("Xz", "xz")):
            compress, decompress = (getattr(self.files, f"AaFile{name}{way}") for way in ("Compress", "Decompress"))
            for content in (b"", NOISE[:16384], NOISE):
                put("/ffs/f", content)
                self.assertEqual(0, compress("/ffs/f", "/ffs/z"))
                self.assertEqual(content, tool(program, "-dc", input=get("/ffs/z")))
                self.assertEqual([name == "Gz", name == "Xz"],
                                 [self.files.AaFileIsGz("/ffs/z"), self.files.AaFileIsXz("/ffs/z")])
                put("/ffs/z", packed := tool(program, input=content))
                self.assertEqual((0, content), (decompress("/ffs/z", "/ffs/back"), get("/ffs/back")))
            self.assertEqual((-1, None), (decompress("/ffs/z", "/ffs4/full"), get("/ffs4/full")))
            put("/ffs/z", packed[:-6] + bytes([packed[-6] ^ 1]) + packed[-5:])
            self.assertEqual((-1, None), (decompress("/ffs/z", "/ffs/back"), get("/ffs/back")))
        put("/ffs/z", b"abc\x1f\x8b")
        self.assertEqual([0, 1, 0], [self.files.AaFileIsGzOffset("/ffs/z", offset) for offset in (0, 3, 5)])
        for arguments in ((None, "/ffs/z", 1, 0), ("/ffs/f", "/ffs/z", 0, 0), ("/ffs/f", "/ffs/z", 1, 10)):
            self.assertEqual(-1, self.files.AaFileXzCompressExt(*arguments))

    def test_a_tree(self):
        own = tool("xz", input=b"own")
        for name, content in (("sub/a", b"a"), ("b", b"b"), ("b.xz", own), ("c", b"PK\3\4"), ("d e", b"d")):
            put("/ffs/" + name, content)
        self.assertEqual(-1, self.files.AaFileCompressListedFiles("/ffs/", 1))  # "d e" has no volume path
        self.assertEqual(["b", "b.xz", "c", "d e", "sub", "sub/a.xz"], names("/ffs"))
        self.assertEqual((b"a", own), (tool("xz", "-dc", native("/ffs/sub/a.xz")), get("/ffs/b.xz")))
        put("/ffs/long/" + "x" * 255)  # no room for ".xz"
        self.assertEqual(-1, self.files.AaFileCompressListedFiles("/ffs/long/", 1))

    def test_a_tree_that_two_processes_compress(self):
        put("/ffs/log", data := 50 * NOISE)
        other = self.caller()
        with ThreadPoolExecutor(1) as pool:
            first = pool.submit(self.files.AaFileCompressListedFiles, "/ffs/", 1)
            self.assertTrue(wait_for(lambda: names("/ffs") != ["log"]))
            self.assertEqual([0, 0], [other.AaFileCompressListedFiles("/ffs/", 1), first.result()])
        self.assertEqual((["log.xz"], data), (names("/ffs"), tool("xz", "-dc", native("/ffs/log.xz"))))

    def test_a_tree_whose_compression_was_killed(self):
        put("/ffs/log", data := 50 * NOISE)
        killed = self.caller()
        print("AaFileCompressListedFiles", "/ffs/", 1, sep="\t", file=killed.process.stdin, flush=True)
        self.assertTrue(wait_for(lambda: names("/ffs") != ["log"]))
        killed.process.kill()
        killed.end()
        self.assertEqual((0, ["log.xz"]), (self.files.AaFileCompressListedFiles("/ffs/", 1), names("/ffs")))
        self.assertEqual(data, tool("xz", "-dc", native("/ffs/log.xz")))


class Zip(FileTest):
    def test_a_directory_into_an_archive_inside_it(self):
        own = {"a.txt": b"a", "a.txt.xz": tool("xz", input=b"other"), "b.gz": tool("gzip", input=b"b"), "c.zip": b"c"}
        for name, content in {**own, "plain": NOISE, "sub/x": b"x"}.items():
            put("/ffs/d/" + name, content)
        os.mkfifo(native("/ffs/d/fifo"))
        before = names("/ffs/d")
        self.assertEqual(-1, self.files.AaZipContainerCreateArchive("/ffs/d", "/ffs4/full.zip"))
        for path in ("/ffs/d", "/ffs/d/missing/x"):
            self.assertEqual(-1, self.files.AaZipContainerCreateArchive(path, path))
        self.assertEqual(0, self.files.AaZipContainerCreateArchive("/ffs/d", "/ffs/d/z.zip"))
        self.assertEqual(before + ["z.zip"], names("/ffs/d"))
        tool("unzip", native("/ffs/d/z.zip"), "-d", native("/ffs/out"))
        self.assertEqual([*own, "plain.xz"], names("/ffs/out"))
        for name, content in own.items():
            self.assertEqual((content, content), (get("/ffs/out/" + name), get("/ffs/d/" + name)))
        self.assertEqual(NOISE, tool("xz", "-dc", native("/ffs/out/plain.xz")))

    def test_two_archives_of_one_directory_are_made_in_turn(self):
        put("/ffs/d/f", data := os.urandom(6_000_000))
        with ThreadPoolExecutor(1) as pool:
            first = pool.submit(self.files.AaZipContainerCreateArchive, "/ffs/d", "/ffs/1")
            self.assertTrue(wait_for(lambda: get("/ffs/d/.xz.new")))
            self.assertEqual([0, 0], [self.caller().AaZipContainerCreateArchive("/ffs/d", "/ffs/2"), first.result()])
        for archive in ("/ffs/1", "/ffs/2"):
            self.assertEqual(data, tool("xz", "-dc", input=tool("unzip", "-p", native(archive))))

    def test_an_archive_whose_making_was_killed(self):
        put("/ffs/d/f", data := 50 * NOISE)
        killed = self.caller()
        print("AaZipContainerCreateArchive", "/ffs/d", "/ffs/z", sep="\t", file=killed.process.stdin, flush=True)
        self.assertTrue(wait_for(lambda: names("/ffs/d") != ["f"]))
        killed.process.send_signal(signal.SIGSTOP)
        native("/ffs/empty").mkdir()
        self.assertEqual(0, self.files.AaFileCopyDir("/ffs/empty", "/ffs/d"))  # does not wait for the archive
        killed.process.kill()
        killed.end()
        self.assertEqual((0, ["f"]), (self.files.AaZipContainerCreateArchive("/ffs/d", "/ffs/z"), names("/ffs/d")))
        self.assertEqual(b"f.xz\n", tool("unzip", "-Z1", native("/ffs/z")))
        self.assertEqual(data, tool("xz", "-dc", input=tool("unzip", "-p", native("/ffs/z"))))

    def test_extraction_of_archives_of_other_programs(self):
        with zipfile.ZipFile(native("/ffs/z"), "w", zipfile.ZIP_DEFLATED) as archive:
            for name in ("first", "../x", "/x", "a/../../x", "n" * 300, "..last"):
                archive.writestr(name, NOISE)
        native("/ffs/out").mkdir()
        self.assertEqual(0, self.files.AaZipContainerExtract("/ffs/z", "/ffs/out/"))
        self.assertEqual((["out", "out/..last", "out/first", "z"], NOISE), (names("/ffs"), get("/ffs/out/first")))
        self.assertEqual((-1, []), (self.files.AaZipContainerExtract("/ffs/z", "/ffs4/"), names("/ffs4")))
        whole, data = get("/ffs/z"), 30 + len("first")
        put("/ffs/z", whole[:data] + b"\xff" + whole[data + 1:])
        self.assertEqual(-1, self.files.AaZipContainerExtract("/ffs/z", "/ffs/out/"))
        self.assertEqual(["..last"], names("/ffs/out"))
        put("/ffs/z", whole[:len(whole) // 2])
        self.assertEqual(-1, self.files.AaZipContainerExtract("/ffs/z", "/ffs/out/"))

    def test_members_that_need_a_password_or_another_method(self):
        for method, flags in ((zipfile.ZIP_DEFLATED, 1), (zipfile.ZIP_BZIP2, 0)):
            with zipfile.ZipFile(native("/ffs/z"), "w", method) as archive:
                archive.writestr("f", NOISE)
            data = bytearray(get("/ffs/z"))
            for header, offset in ((b"PK\3\4", 6), (b"PK\1\2", 8)):
                data[data.index(header) + offset] |= flags
            put("/ffs/z", data)
            put("/ffs/out/f")
            self.assertEqual((-1, b"text"), (self.files.AaZipContainerExtract("/ffs/z", "/ffs/out/"), get("/ffs/out/f")))


class Tar(FileTest):
    def members(self):
        return tool("tar", "tf", native("/ffs/t")).decode().split()

    def test_names_of_members(self):
        items = ["--checkpoint=1", "--checkpoint-action=exec=false", "a"]
        for name in (*items, "sub/b"):
            put("/ffs/dir/" + name)
        self.assertEqual(0, self.files.tarItems("/ffs/t", "/ffs/dir", *("/ffs/dir/" + n for n in (*items, "sub"))))
        self.assertEqual([*items, "sub/", "sub/b"], self.members())
        self.assertEqual(0, self.files.AaFileTarGzipItem("/ffs/t", "/ffs/dir/sub", "/ffs/dir/sub/"))
        self.assertEqual((["./", "./b"], 1), (self.members(), self.files.AaFileIsGz("/ffs/t")))
        native("/ffs/d").mkdir()
        self.assertEqual(0, self.files.AaFileTarItem("/ffs/t", "/ffs/dir/a", "/ffs/d"))
        self.assertEqual([str(native("/ffs/dir/a"))[1:]], self.members())
        self.assertEqual(-1, self.files.AaFileTarItem("/safe/t", "/ffs/dir/a", None))
        self.assertEqual(-1, self.files.tarItems("/ffs/t", "/ffs/dir", *["/ffs/dir/" + items[1]] * 300))

    def test_an_archive_whose_maker_was_killed_is_made_again(self):
        put("/ffs/f")
        with open(native("/ffs/zeros"), "w") as zeros:
            zeros.truncate(300 << 20)
        killed = self.caller()
        print("AaFileTarGzipItem", "/ffs/t", "/ffs/zeros", "NULL", sep="\t", file=killed.process.stdin, flush=True)
        runs = lambda program: subprocess.run(["pgrep", "-x", program], stdout=subprocess.DEVNULL).returncode == 0
        self.assertTrue(wait_for(lambda: runs("gzip")))
        killed.process.kill()
        killed.end()
        self.assertEqual(0, self.files.AaFileTarItem("/ffs/t", "/ffs/f", "/ffs"))
        self.assertTrue(wait_for(lambda: not runs("tar")))
        self.assertEqual((["f"], 10240), (self.members(), len(get("/ffs/t"))))

    def test_extraction(self):
        def archive(mode, *members):
            data = io.BytesIO()
            with tarfile.open(fileobj=data, mode=mode) as tar:
                for name in members:
                    member = tarfile.TarInfo(name)
                    member.size = len(NOISE)
                    tar.addfile(member, io.BytesIO(NOISE))
            return data.getvalue()

        plain, packed, junk = archive("w", "m"), archive("w:gz", "m"), NOISE[:1000]
        for number, (call, content, offset, result) in enumerate((
                ("Extract", plain, (), 0), ("GzipExtract", packed, (), 0), ("Extract", packed, (), -1),
                ("ExtractOffset", junk + plain, (1000,), 0), ("GzipExtractOffset", junk + packed, (1000,), 0),
                ("ExtractOffset", junk + packed, (1000,), -1), ("ExtractOffset", plain, (len(plain),), -1),
                ("Extract", archive("w", "../m"), (), -1))):
            put("/ffs/t", content)
            native(f"/ffs/{number}").mkdir()
            self.assertEqual(result, getattr(self.files, "AaFileTar" + call)("/ffs/t", f"/ffs/{number}", *offset))
            self.assertEqual((None if result else NOISE, None), (get(f"/ffs/{number}/m"), get("/ffs/m")), number)
        put("/ffs/t", plain[:5000])
        self.assertEqual(-1, self.files.AaFileTarExtract("/ffs/t", "/ffs/0"))

    def test_two_archives_extracted_at_once_stay_in_their_folder(self):
        native("/ffs/out").mkdir()
        with tarfile.open(native("/ffs/link"), "w") as tar:
            member = tarfile.TarInfo("link")
            member.type, member.linkname = tarfile.SYMTYPE, str(native("/ffs/out"))
            tar.addfile(member)
        with tarfile.open(native("/ffs/files"), "w:gz", compresslevel=1) as tar:
            member = tarfile.TarInfo("first")
            member.size = 100 << 20
            with open("/dev/zero", "rb") as zeros:
                tar.addfile(member, zeros)
            for name in ("link/x", "below/link/x"):
                tar.addfile(tarfile.TarInfo(name))
        other = self.caller()
        for folder in ("/ffs/in", "/ffs/in/below"):
            native("/ffs/in/below").mkdir(parents=True)
            with ThreadPoolExecutor(1) as pool:
                first = pool.submit(self.files.AaFileTarGzipExtract, "/ffs/files", "/ffs/in")
                self.assertTrue(wait_for(lambda: "first" in names("/ffs/in")))
                other.AaFileTarExtract("/ffs/link", folder)
                first.result()
            self.assertEqual([], names("/ffs/out"))
            shutil.rmtree(native("/ffs/in"))

        native("/ffs/in").mkdir()
        killed = self.caller()
        print("AaFileTarGzipExtract", "/ffs/files", "/ffs/in", sep="\t", file=killed.process.stdin, flush=True)
        self.assertTrue(wait_for(lambda: "first" in names("/ffs/in")))
        killed.process.kill()
        killed.end()
        self.assertEqual(0, other.AaFileTarExtract("/ffs/link", "/ffs/in"))
        self.assertEqual((["first", "link"], []), (names("/ffs/in"), names("/ffs/out")))  # tar ended with its caller

    def unpack(self, place, *members):
        with tarfile.open(native("/ffs/t"), "w") as tar:
            for name, *link in members:
                member = tarfile.TarInfo(name)
                member.type, member.linkname = link or (tarfile.REGTYPE, "")
                member.mode = 0o555
                tar.addfile(member)
        return self.files.AaFileTarExtract("/ffs/t", place)

    def test_no_link_leads_a_member_out(self):
        unpack = functools.partial(self.unpack, "/ffs/in")
        link, hard, folder = tarfile.SYMTYPE, tarfile.LNKTYPE, (tarfile.DIRTYPE, "")
        # Below /ffs/in, the path of this link is too long, but that of its folder is not.
        far = os.path.join((("d" * 200 + "/") * 20)[:4060 - len(str(native("/ffs/in")))], "l" * 60)
        put("/ffs/out/secret")
        native("/ffs/in").mkdir()
        self.assertEqual(0, unpack(("out", link, str(native("/ffs/out"))), ("here", link, "sub"), ("sub", *folder)))
        for members in ([("out/x",)], [("a \"\n\\ä", link, "out"), ("./a \"\n\\ä//x",)], [("x", hard, "out/secret")],
                        [("b", link, "out"), ("c", hard, "b"), ("c/x",)],
                        [("out", link, "x" * 5000), ("out/x",)]):
            self.assertEqual(-1, unpack(("first",), *members), members)
        with zipfile.ZipFile(native("/ffs/z"), "w") as archive:
            archive.writestr("out/secret", "x")
        self.assertEqual(-1, self.files.AaZipContainerExtract("/ffs/z", "/ffs/in/"))
        self.assertEqual((["secret"], b"text", ["here", "out", "sub"]), (names("/ffs/out"), get("/ffs/out/secret"), names("/ffs/in")))
        for _ in range(2):
            self.assertEqual(0, unpack(("here/x",), ("out", *folder), ("out/y",), ("new", link, "sub"), ("new/z",)))
        self.assertEqual(["here", "new", "out", "out/y", "sub", "sub/x", "sub/z"], names("/ffs/in"))
        self.assertEqual(0, unpack(("later/a", link, "b"), ("later/a", *folder), ("later/a/x",)))  # tar -r makes such archives
        self.assertEqual(0, unpack(("gone", link, str(native("/ffs/out")))))
        self.assertEqual(-1, unpack(("gone", hard, "missing"), ("gone/x",)))

        self.assertEqual(0, unpack(("fixed/link", link, str(native("/ffs/out"))), (far, link, str(native("/ffs/out")))))
        self.assertEqual(-1, unpack((far + "/x",)))
        native("/ffs/in/fixed").chmod(0o555)
        self.files = self.caller("setpriv", "--bounding-set=-dac_override")
        self.assertEqual(-1, unpack(("fixed/link", *folder), ("fixed/link/x",)))
        self.assertEqual((-1, 0o40755), (unpack(("fixed/link", *folder)), native("/ffs/out").stat().st_mode))
        native("/ffs/in/shut").mkdir()
        unpack(("shut", *folder), ("shut/a", hard, "fixed/link"), ("z",), ("shut/a", *folder), ("shut/a/x",))
        self.assertEqual(["secret"], names("/ffs/out"))

    def test_what_an_archive_replaces_leads_no_member_out(self):
        link, hard, folder = tarfile.SYMTYPE, tarfile.LNKTYPE, (tarfile.DIRTYPE, "")
        for number, (result, before, members) in enumerate((
                (0, [("a", link, "x/y/z"), ("up", link, "a/../..")], [("a/b",), ("up/evil",), ("a", *folder)]),
                (-1, [("up", link, "a/../..")], [("a", link, "x/y/z"), ("a", *folder), ("up/evil",)]),
                (-1, [("x/y/up", link, "../..")], [("a", link, "x/y/z"), ("a", *folder), ("a/b", hard, "x/y/up"), ("a/b/evil",)]),
                (-1, [("out", link, str(native("/ffs")))], [("a/b", link, "out"), ("a", link, "x"), ("c", hard, "a/b"), ("c/evil",)]))):
            native(f"/ffs/{number}").mkdir()
            self.assertEqual(0, self.unpack(f"/ffs/{number}", ("x/y/z", *folder), *before))
            self.assertEqual((result, None), (self.unpack(f"/ffs/{number}", *members), get("/ffs/evil")), number)

    def test_a_link_below_more_folders_than_the_process_can_open_leads_no_member_out(self):
        self.files = self.caller("prlimit", "--nofile=100")
        native("/ffs/in").mkdir()
        link = "d/" * 100 + "link"
        self.assertEqual(0, self.unpack("/ffs/in", (link, tarfile.SYMTYPE, str(native("/ffs")))))
        self.assertEqual((-1, None), (self.unpack("/ffs/in", (link + "/evil",)), get("/ffs/evil")))

    def test_a_backup_returns_through_a_link_to_another_volume(self):
        put("/ffs/config/x", b"saved")
        native("/ram/base").mkdir()
        native("/ram/link").symlink_to("../../ffs/config")
        native("/ram/link").rename(native("/ram/base/config"))
        self.assertEqual(0, self.files.tarItems("/ffs/t", "/ram/base", "/ram/base/config/x"))
        put("/ffs/config/x", b"changed")
        self.assertEqual((0, b"saved"), (self.files.AaFileTarExtract("/ffs/t", "/ram/base"), get("/ffs/config/x")))

        with tarfile.open(native("/ffs/link"), "w") as tar:
            member = tarfile.TarInfo("config")
            member.type, member.linkname = tarfile.SYMTYPE, str(native("/ffs/config"))
            tar.addfile(member)
        put("/ffs/config/x", b"changed")
        self.assertEqual((0, 0), (self.files.AaFileTarExtract("/ffs/link", "/ram/base"), self.files.AaFileCopyDirExt("/ram/base", "/ram/copy")))
        put("/ffs/new/y")
        self.assertEqual((0, b"text"), (self.files.AaFileCopyDir("/ffs/new", "/ram/base/config/new"), get("/ffs/config/new/y")))
        for folder in "/ram/base", "/ram/copy":
            self.assertEqual(-1, self.files.AaFileTarExtract("/ffs/t", folder))
        # One archive's link must not lead the files of the next archive out of the folder.
        self.assertEqual(b"changed", get("/ffs/config/x"))

    def test_another_tar_unpacks_only_into_folders_without_links(self):
        put("/ffs/bin/tar", b"""#!/bin/sh
case "$*" in *--[a-z]*) exit 1;; esac
exec %s "$@"
""" % shutil.which("tar").encode())
        native("/ffs/bin/tar").chmod(0o755)
        self.files = self.caller("env", f"PATH={native('/ffs/bin')}:{os.environ['PATH']}")
        put("/ffs/f")
        tool("tar", "-cf", native("/ffs/t"), "-C", native("/ffs"), "f")
        put("/ffs/in/other")
        self.assertEqual((0, b"text"), (self.files.AaFileTarExtract("/ffs/t", "/ffs/in"), get("/ffs/in/f")))
        native("/ffs/in/link").symlink_to("other")
        self.assertEqual(-1, self.files.AaFileTarExtract("/ffs/t", "/ffs/in"))
        self.assertTrue(wait_for(lambda: "needs GNU tar" in log()))


class Volumes(FileTest):
    def test_shell_command(self):
        self.assertEqual(f"       ram   ->   {native('/ram')} (sys.fs.temp.path)\r\n", ask("volume -r ram"))
        self.assertEqual("       tmp   ->   unsupported volume name\r\n", ask("volume -r tmp"))
        self.assertEqual(13, len(ask("volume -a").splitlines()))
        self.assertIn("    volume -r ram\r\n", ask("volume -r"))

    def test_ram_disk(self):
        def configure(size, path):
            ask(f"tag -2s sys.fs.raml.size {size}")
            ask(f"tag -3s sys.fs.raml.path {native(path)}")

        def is_there():
            return "not configured" not in ask("volume -r raml")

        def give_up():  # with a call, because the shell accepts no empty word
            self.files.AaConfigTagPublicSetString("sys.fs.raml.path", "", 1)
            self.assertTrue(wait_for(lambda: not is_there()))

        put("/ffs/f", NOISE)
        configure(196609, "/raml")
        self.assertFalse(is_there() or native("/raml").exists())
        for _ in range(2):  # the second time, the volume is already mounted
            configure(128, "/raml")
            self.assertTrue(is_there() and native("/raml").is_mount())
            self.assertEqual([0o40555, 0o40777], [native(p).stat().st_mode for p in ("/raml", "/raml/rflogs")])
            self.assertEqual(-1, self.files.AaFileCopy("/ffs/f", "/raml/rflogs/f"))
            self.assertEqual(128 * 1024, len(get("/raml/rflogs/f")))
            give_up()
            self.assertTrue(wait_for(lambda: not os.listdir(native("/raml"))))
        put("/ffs/ordinary/precious")
        configure(128, "/ffs/ordinary")
        self.assertTrue(is_there())
        give_up()
        ask("tag -3r sys.fs.raml.path")  # returns after the tag's observer has run
        self.assertEqual(b"text", get("/ffs/ordinary/precious"))


run_each()
