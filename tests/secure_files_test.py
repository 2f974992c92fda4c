"""The encrypted volume and signatures, compared with the openssl command. Each run makes new keys in the node's own /etc."""
import hashlib, os, shutil

from support.filecalls import FileTest, get, native, put, tool
from support.node import run
from support.transfer import FTP_ROOT, PASSWORD, USER, Caller, serve_ftp

KEYS = "/etc/keys.d"
NOISE = os.urandom(100_000)


def openssl(line, **options):
    return tool("openssl", *line.split(), cwd=KEYS, **options)


def setUpModule():
    shutil.rmtree(KEYS, ignore_errors=True)
    for folder in ("private", "certs", "cacerts", "board"):
        os.makedirs(f"{KEYS}/{folder}")
    with open(f"{KEYS}/private/sok.kvk", "w") as file:
        print(os.urandom(8).hex(), file=file)
    openssl("genrsa -aes128 -passout file:private/sok.kvk -out private/enc.kvk 2048")
    new = "req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256"
    issued = new + " -CA cacerts/cacert.pem -CAkey ca.key"
    openssl(new + " -subj /CN=ca -keyout ca.key -out cacerts/cacert.pem")
    openssl(new + " -subj /CN=stranger/emailAddress=other@example.org -keyout stranger.key -out stranger.pem")
    openssl(issued + " -subj /CN=other/emailAddress=other@example.org -keyout other.key -out other.pem")
    openssl(issued + " -subj /CN=board -keyout private/sig.kvk -out certs/sigcert.pem")
    openssl("pkey -in private/sig.kvk -pubout -out board/pubkey.pem")


def sign_as(who, path):
    openssl(f"smime -sign -binary -outform DER -signer {who}.pem -inkey {who}.key -in {native(path)} "
            f"-out {native(path)}.p7")


class Keyed(FileTest):
    def hide(self, name):
        os.rename(KEYS + name, "/etc/hidden")
        self.addCleanup(os.rename, "/etc/hidden", KEYS + name)


class EncryptedVolume(Keyed):
    def test_transfers_carry_the_plain_bytes(self):
        call, server = Caller(self), serve_ftp()
        self.addCleanup(server.wait)
        self.addCleanup(server.kill)
        for size in (0, 20480, len(NOISE)):
            put("/ffs/plain", NOISE[:size])
            # The daemon was started without keys, so only files of the clients are in the encrypted volume.
            hops = ["/ffs/plain", *(f"/{volume}/hop{size}.{n}" for n, volume in enumerate(("safe", "ffs") * 2))]
            ways = (("get", 0x1011), ("put", 0x1011), ("tftpGet", "127.0.0.1"), ("tftpPut", "127.0.0.1"))
            self.assertEqual([0] * 4, [call(*way, *hops[number:number + 2]) for number, way in enumerate(ways)])
            self.assertEqual(NOISE[:size], get(hops[-1]))
            result, session = call("ftpOpen", 0x1011, "127.0.0.1", 0, USER, PASSWORD, 0)
            self.assertEqual([0] * 4, [result, call("ftpPut", session, hops[1], "f"), call("ftpGet", session, "f", "/safe/ftp", 0),
                                       call("put", 0x1011, "/safe/ftp", f"/ffs/ftp{size}")])
            self.assertEqual([NOISE[:size]] * 2, [(FTP_ROOT / "f").read_bytes(), get(f"/ffs/ftp{size}")])

    def test_the_format_is_what_openssl_reads(self):
        put("/ffs/f", b"ten\0bytes.")
        self.assertEqual(0, self.files.pour("/ffs/f", "/safe/x", "w", 4))
        stored = get("/safe/x")
        self.assertEqual((280, 256), (len(stored), int.from_bytes(stored[:8], "big")))
        self.assertNotIn(b"bytes", stored)
        key = openssl("pkeyutl -decrypt -inkey private/enc.kvk -passin file:private/sok.kvk "
                      "-pkeyopt rsa_padding_mode:oaep", input=stored[8:264])
        derived = digest = b""
        while len(derived) < 48:
            digest += key
            for _ in range(5):
                digest = hashlib.sha1(digest).digest()
            derived += digest
        plain = openssl(f"enc -d -aes-256-cbc -K {derived[:32].hex()} -iv {derived[32:48].hex()}", input=stored[264:])
        self.assertEqual((128, b"ten\0bytes."), (len(key), plain))

    def test_any_size_in_any_pieces(self):
        reader = self.caller()
        for size in (0, 4079, 4080, 4081, 4096, 100_000):
            put("/ffs/f", NOISE[:size])
            for written, read in ((1, 1 << 20), (1 << 20, 1)):
                self.assertEqual(0, self.files.pour("/ffs/f", "/safe/x", "w", written))
                self.assertEqual(0, reader.pour("/safe/x", "/ffs/back", "w", read))
                self.assertEqual(NOISE[:size], get("/ffs/back"))
            self.assertEqual(0, self.files.AaFileGzCompress("/safe/x", "/safe/z"))
            self.assertEqual((0, NOISE[:size]), (reader.AaFileGzDecompress("/safe/z", "/ffs/back"), get("/ffs/back")))

    def test_zip_archives_are_unpacked_there_but_not_made(self):
        shutil.rmtree(native("/safe"), ignore_errors=True)  # as if the volume had never had a file
        put("/ffs/d/f")
        self.assertEqual([0, 0], [self.files.AaZipContainerCreateArchive("/ffs/d", "/ffs/z"), self.files.AaZipContainerExtract("/ffs/z", "/safe/")])
        self.assertEqual((-1, None), (self.files.AaZipContainerCreateArchive("/ffs/d", "/safe/zip"), get("/safe/zip")))

    def test_damage_and_a_full_disk_are_reported(self):
        put("/ffs/f", NOISE)
        self.assertEqual(0, self.files.pour("/ffs/f", "/safe/x", "w", 1000))
        whole = get("/safe/x")
        self.assertEqual([-2, -2], [self.files.pour("/ffs/f", "/safe/x", mode, 1) for mode in ("a", "w+")])
        for damaged in (bytes(8) + whole[8:], (513).to_bytes(8, "big") + whole[8:], whole[:100],
                        whole[:8] + NOISE[:256] + whole[264:], whole[:264], whole[:-1]):
            put("/safe/x", damaged)
            self.assertEqual((-1, None), (self.files.AaFileGzCompress("/safe/x", "/ffs/z"), get("/ffs/z")))
        put("/ffs/f", NOISE[:65536 - 264])  # only the last block does not fit
        self.assertEqual(-1, self.files.pour("/ffs/f", "/safe/../ffs4/x", "w", 1000))

    def test_a_copy_brings_back_what_was_saved_but_nothing_plain(self):
        put("/ffs/tree/plain")
        self.assertEqual(0, self.files.pour("/ffs/tree/plain", "/safe/kept", "w", 4))
        self.assertEqual(0, self.files.AaFileCopy("/safe/kept", "/ffs/tree/saved"))
        self.assertEqual(-1, self.files.AaFileCopy("/ffs/tree/plain", "/safe/kept"))
        self.assertEqual((-1, None), (self.files.AaFileCopyDir("/ffs/tree", "/safe/tree"), get("/safe/tree/plain")))
        for path in ("/safe/kept", "/safe/tree/saved"):
            self.assertEqual((0, b"text"), (self.files.pour(path, "/ffs/back", "w", 4), get("/ffs/back")))

    def test_without_the_key_no_file_is_touched(self):
        put("/ffs/f")
        put("/safe/old", b"old")
        self.hide("/private/sok.kvk")
        self.assertEqual((-2, b"old"), (self.files.pour("/ffs/f", "/safe/old", "w", 1), get("/safe/old")))
        self.doCleanups()
        self.setUp()
        put("/ffs/f")
        self.assertEqual(-1, self.files.AaFileRemove("/safe/old"))  # before this process has opened a file there
        self.assertEqual([0, 0], [self.files.pour("/ffs/f", "/safe/old", "w", 1), self.files.AaFileRemove("/safe/old")])


class Signatures(Keyed):
    def verdicts(self):
        return [self.files.AaFileVerifyP7("/ffs/f"), self.files.AaFileVerifyExternalSign("/ffs/f", "/ffs/f.p7")]

    def test_own_signatures(self):
        put("/ffs/f", NOISE)
        for digest in (None, "sha512"):
            self.assertEqual(1, self.files.AaFileSignP7("/ffs/f", digest))
            openssl(f"smime -verify -binary -inform DER -CAfile cacerts/cacert.pem -in {native('/ffs/f.p7')} "
                    f"-content {native('/ffs/f')}")
            self.assertIn((digest or "sha256").encode(), openssl("asn1parse -inform DER", input=get("/ffs/f.p7")))
            self.assertEqual([1, 0], self.verdicts())
        for signature, digest in (("/ffs/s", "md0"), ("/ffs/f", None), ("/ffs/" + "s" * 236, None), ("/ffs/s*", None)):
            self.assertEqual(0, self.files.AaFileSign("/ffs/f", signature, digest))
        self.files.pour("/ffs/f", "/safe/f", "w", 1000)
        self.assertEqual((0, None), (self.files.AaFileSignP7("/safe/f", None), get("/safe/f.p7")))
        self.assertEqual(1, self.files.AaFileSign("/safe/f", "/ffs/s", None))
        put("/ffs4/filler", NOISE[:65536])
        self.assertEqual((0, None), (self.files.AaFileSign("/ffs/f", "/ffs4/s", None), get("/ffs4/s")))
        self.assertEqual([1, 0], self.verdicts())
        put("/ffs/f", NOISE[:-1] + bytes([NOISE[-1] ^ 1]))
        self.assertEqual([0, 0], self.verdicts())

    def test_other_signers(self):
        put("/ffs/f")
        for who, trusted, expected in (("other", "", [0, 1]), ("other", "other@", [1, 1]), ("other", "x@", [0, 1]),
                                       ("stranger", "other@", [0, 0])):
            sign_as(who, "/ffs/f")
            self.files.AaConfigTagSetString("qox.service.aafile.verification.trusted.signer", trusted)
            self.assertEqual(expected, self.verdicts(), (who, trusted))
        self.files.AaConfigTagSetString("qox.service.aafile.verification.trusted.signer", "")
        sign_as("other", "/ffs/f")
        self.hide("/board/pubkey.pem")
        self.assertEqual([0, 0], self.verdicts())

    def test_hash_containers(self):
        def check(file, target=None, unit=None):
            return self.files.checkHash("/ffs/c", "/ffs/c.p7", file, target, unit)

        for name in ("bin/a", "b", "changed", "unlisted"):
            put("/ffs/" + name, name.encode())
        a, b = (hashlib.sha256(content).hexdigest() for content in (b"bin/a", b"b"))
        self.assertEqual(2, check("/ffs/b"))
        put("/ffs/c", f"[]\n{a} bin/a\n{a} changed\n{a} gone\n[u1]\n{b} b\n{b} lib/b\n[u2]\n{a} b\n".encode())
        self.assertEqual(3, check("/ffs/b"))
        put("/ffs/c.p7")
        self.assertEqual(7, check("/ffs/b"))
        sign_as("stranger", "/ffs/c")
        self.assertEqual(8, check("/ffs/b"))
        sign_as("other", "/ffs/c")
        for error, *question in ((0, "/ffs/bin/a"), (0, "/ffs/b"), (9, "/ffs/changed"), (4, "/ffs/unlisted"),
                                 (4, "/ffs/gone"), (0, "/ffs/b", "", "u1"), (0, "/ffs/b", "lib", "u1"),
                                 (0, "/ffs/bin/a", "bin/", "u2"), (9, "/ffs/b", "", "u2"), (4, "/ffs/b", "lib", "u2"),
                                 (4, "/ffs/gone", "", "u1"), (11, "/ffs/b", "", "u3"), (5, "/none/b", "", "u1")):
            self.assertEqual(error, check(*question), question)
        put("/ffs/c", b"no hash\n")
        self.assertEqual(8, check("/ffs/b"))
        sign_as("other", "/ffs/c")
        self.assertEqual(6, check("/ffs/b"))


run()
