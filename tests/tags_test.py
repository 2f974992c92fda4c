"""Public tags and tag requests between the processes of a node."""
import os, struct, sys, unittest

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "support"))
from node import Application, run

GET, SET, DELETE = 0x143C, 0x143E, 0x1440


def name(text):
    return text.encode().ljust(80, b"\0")


def request(number, format, payload):
    """Payload format and bytes of the daemon's answer, or None."""
    application = Application("tags", "request", hex(number), str(format), payload.hex())
    words, code = application.end()
    assert code == 0, code
    return None if words == ["-"] else (int(words[0]), bytes.fromhex(words[1]))


def daemon_value(tag):
    answer = request(GET, 2, name(tag) + struct.pack(">I", 2))[1]
    return struct.unpack_from(">I", answer, 92)[0] if answer[:4] == bytes(4) else None


class PublicTags(unittest.TestCase):
    def test_a_set_reaches_every_process_and_later_ones(self):
        present = Application("tags", "set", "t.present", "1", "wait", "t.value", "7", "get", "t.private")
        self.assertEqual("0", present.line())
        setter = Application("tags", "wait", "t.present", "1", "setlocal", "t.private", "1", "set", "t.value", "7")
        self.assertEqual((["there", "0", "0"], 0), setter.end())
        self.assertEqual((["there", "-"], 0), present.end())
        self.assertEqual((["7"], 0), Application("tags", "get", "t.value").end())
        self.assertEqual(7, daemon_value("t.value"))

    def test_a_set_right_behind_a_delete_holds(self):
        words = []
        for value in range(20):
            words += ["delete", "t.again", "set", "t.again", str(value)]
        # The last message comes back behind all the others.
        setter = Application("tags", "set", "t.again", "99", *words, "delete", "t.end", "set", "t.mark", "1",
                             "wait", "t.echo", "1", "get", "t.again")
        other = Application("tags", "wait", "t.mark", "1", "get", "t.again", "set", "t.echo", "1")
        self.assertEqual((["there", "19", "0"], 0), other.end())
        self.assertEqual("19", setter.end()[0][-1])
        self.assertEqual(19, daemon_value("t.again"))

    def test_a_delete_reaches_every_process(self):
        other = Application("tags", "set", "t.gone", "1", "wait", "t.after", "1", "get", "t.gone")
        self.assertEqual("0", other.line())
        deleter = Application("tags", "wait", "t.gone", "1", "delete", "t.gone", "set", "t.after", "1")
        deleter.end()
        self.assertEqual((["there", "-"], 0), other.end())


class TagRequests(unittest.TestCase):
    def test_bytes_of_a_read(self):
        Application("tags", "set", "p.x", "0x12345678").end()
        expected = bytes(4) + name("p.x") + bytes.fromhex("00000002 00000004 12345678") + bytes(252)
        for format, order in ((2, ">I"), (3, "<I")):
            self.assertEqual((2, expected), request(GET, format, name("p.x") + struct.pack(order, 2)))
        for format, payload in ((0, name("p.x") + bytes(4)), (2, name("p.x") + bytes(5)), (2, name("p.x") + bytes(3))):
            self.assertIsNone(request(GET, format, payload))

    def test_sets_check_type_mode_and_length(self):
        def set_request(mode, type, length, value, tag="p.set"):
            return request(SET, 2, struct.pack(">I", mode) + name(tag) + struct.pack(">II", type, length) + value)

        for mode, type, length, value, status in (
                (1, 2, 4, bytes.fromhex("00000005"), 0), (1, 2, 2, bytes(4), 1), (1, 1, 2, bytes(2), 0),
                (3, 4, 4, bytes(4), 1), (0, 2, 4, bytes(4), 1), (4, 2, 4, bytes(4), 1), (1, 5, 4, bytes(4), 1),
                (1, 0, 4, bytes(4), 1), (1, 4, 256, bytes(2), 1), (1, 3, 2, b"ab", 0)):
            format, answer = set_request(mode, type, length, value)
            self.assertEqual((2, 352, status), (format, len(answer), int.from_bytes(answer[:4], "big")),
                             (mode, type, length))
            self.assertEqual(struct.pack(">I", mode) + name("p.set") + struct.pack(">II", type, length) + value,
                             answer[4:4 + 92 + len(value)])
        self.assertIsNone(set_request(1, 2, 4, b"x"))
        self.assertEqual(1, int.from_bytes(set_request(1, 2, 4, bytes(4), "n" * 80)[1][:4], "big"))

    def test_a_delete(self):
        self.assertEqual(bytes(4), request(SET, 3, struct.pack("<I", 1) + name("p.delete") +
                                           struct.pack("<III", 2, 4, 5))[1][:4])
        self.assertEqual(5, daemon_value("p.delete"))
        deletion = struct.pack(">I", 1) + name("p.delete")
        self.assertEqual((2, bytes(4) + deletion), request(DELETE, 2, deletion))
        self.assertEqual((2, struct.pack(">I", 2) + deletion), request(DELETE, 2, deletion))


run()
