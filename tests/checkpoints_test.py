"""Boot checkpoints and the settings of process dumps, in a running node."""
import os, re, struct, subprocess, sys, unittest

from support.courier import Courier, LOCAL, unpack, words
from support.ids import *
from support.node import Application, run, text, wait_for
from support.shell import ask

NODE = os.environ.get("QOX_NODE", "")
SERVICE = LOCAL + AASTARTUPTIME_CPID
COLLECT = AASTARTUPTIME_CHECKPOINTS_LIST_GET_REQ_MSG
COLLECTED = AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG
RECORDS = AASTARTUPTIME_CHECKPOINTS_LIST_GET_IND_MSG
STORE = AASTARTUPTIME_CHECKPOINT_STORE_REQ_MSG
OK, INVALID, NO_SPACE, SHUTTING_DOWN = 0, 2, 4, 5
FIRST = 100000  # the platform's own ids are smaller


def report(first, count, attributes):
    return int(Application("checkpoints", *map(str, (first, count, attributes))).end(60)[0][0])


def collect(courier):
    """Returns the status and the ids that applications have reported."""
    courier.send(SERVICE, COLLECT, words(7))
    ids = []
    while (message := courier.receive()).id == RECORDS:
        at = 12
        for _ in range(struct.unpack_from("=H", message.payload, 10)[0]):
            id, attributes = struct.unpack_from("=I16xH", message.payload, at)
            ids.append(id)
            at += 24 + 4 * attributes
    transaction, status, count = struct.unpack_from("=IIH", message.payload)
    assert (message.id, transaction, count) == (COLLECTED, 7, len(ids))
    assert status != OK or min(ids) < FIRST, "the platform's checkpoints are in every report"
    return status, [id for id in ids if id >= FIRST]


class Checkpoints(unittest.TestCase):
    def test_from_the_first_checkpoint_to_the_reset(self):
        self.assertEqual([OK, OK, INVALID], [report(FIRST, 2, 2), report(FIRST + 2, 1, 0), report(FIRST, 1, 11)])
        self.assertRegex(ask("checkpoints -c 1"),
                         r"^Checkpoints count: 2\r\nIndex: 1; ID: 100001; NodeId: 0x1011; Timestamp\[ms\]: \d+; "
                         r"Timestamp\[bcn\]: \d+; Attributes: \[0\]=1 \[1\]=5 \r\nIndex: 2; ID: 100002; .*: \r\n$")
        last = re.findall(r"\[ms\]: (\d+)", ask("checkpoints -c"))[-1]
        self.assertRegex(ask(f"checkpoints -cm {last} 5"), r"count: 1\r\nIndex: 2;")
        ask("checkpoints -l /ram/boot.txt")
        self.assertEqual(ask("checkpoints -c").replace("\r", ""), text(f"{NODE}/ram/boot.txt"))

        with Courier() as courier:
            for forged in (AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, AASTARTUPTIME_PREPARE_SHUTDOWN_REQ_MSG):
                courier.send(SERVICE, forged)
            for lie in (b"", struct.pack("=I16xHH", 1, 3, 1), struct.pack("=I16xHH44x", 1, 11, 1)):
                self.assertEqual((INVALID,), unpack(courier.ask(SERVICE, STORE, lie)))
            self.assertEqual((OK, [FIRST, FIRST + 1, FIRST + 2]), collect(courier))
            self.assertEqual((OK, []), collect(courier))

            # Fills the quota of 64 KiB completely: more than fits into one message, and no room for the platform's
            # checkpoints.
            self.assertEqual(OK, report(FIRST, 1024, 10))
            # Several attempts, because a busy machine may answer too late.
            self.assertTrue(wait_for(lambda: report(FIRST, 1, 0) == NO_SPACE))
            self.assertTrue(wait_for(lambda: ask("checkpoints -n") == "Checkpoints count: 1024\r\n"))
            self.assertEqual((OK, list(range(FIRST, FIRST + 1024))), collect(courier))

            courier.ask(LOCAL + 0x65D, resetIndicationId, words(19))
            self.assertEqual(SHUTTING_DOWN, report(FIRST, 1, 0))
            self.assertEqual((SHUTTING_DOWN, []), collect(courier))


class ProcessDumps(unittest.TestCase):
    def test_settings_reach_the_board(self):
        stored = lambda: text(f"{NODE}/board/procdump")
        self.assertIn("invalid option", ask("procdump -m 7 -x"))
        self.assertRegex(ask("procdump -m 12k -i 77 -s 0"), r"Allowed is number.\r\n.* 77 seconds.\r\n.*disabled at snapshot")
        self.assertRegex(ask("procdump -c"), r"(?s)budget: 1024 kilobytes.*interval: 77 seconds.*snapshot:  OFF")
        self.assertIn("dump_period=77", stored())

    def test_a_tag_decides_at_the_start(self):
        self.assertIn("At shutdown:  ON", ask("procdump -c"))

    def test_settings_follow_their_parameters(self):
        self.assertIn("written succesfully", ask("rad -w 0x3F0026 123"))
        self.assertIn("Initial delay: 123 seconds", ask("procdump -c"))
        self.assertRegex(text(f"{NODE}/board/procdump"), r"delay=123\b")

    def test_a_dump_contains_the_daemon(self):
        self.assertIn("is invalid", ask(f"procdump -d {NODE}/ram/dump.tar"))
        self.assertIn("has been taken", ask(f"procdump -d {NODE}/ram/dump.xz"))
        self.assertIn(b"qoxd", subprocess.check_output(["tar", "-xOf", f"{NODE}/ram/dump.xz"]))


if __name__ == "__main__":
    os.environ["QOX_SETTINGS"] = "sys.procdump.at.shutdown.enable=1"
    run()
