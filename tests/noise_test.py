"""Every address and every listening socket of the daemon gets random and truncated input. Useful as a long run under
AddressSanitizer: NOISE_ROUNDS=50 NOISE_SEED=7 AA_SANITIZE=address BUILD_DIR=build-asan ./test -R noise"""
import contextlib, os, random, socket, unittest

from support.courier import Courier, LOCAL
from support.ids import *
from support.ids import MESSAGES
from support.node import Application, run_each, text
from support.shell import ask

ROUNDS = int(os.environ.get("NOISE_ROUNDS", 2))
SEED = int(os.environ.get("NOISE_SEED", 1))
MAY_END = {f"0x{AASYSCOM_SOCKET_LINK_CPID:X}"}  # it ends with its last hop, which any process of the node may remove


def listening(protocol, state):
    rows = [line.split() for table in (protocol, protocol + "6") for line in text(f"/proc/net/{table}").splitlines()[1:]]
    return sorted({int(row[1].split(":")[1], 16) for row in rows if row[3] == state})


class Noise(unittest.TestCase):
    def tearDown(self):
        self.assertIn("QOX", ask("proc -c"))
        with Courier() as courier:
            self.assertEqual(b"alive", courier.ask(LOCAL + AASYSCOM_CONTROL_ECHO_CPID, 0x2001, b"alive", 0x2001))

    def test_addresses(self):
        # Without the order that ends an EU, because inside a node that order is allowed.
        ids = {id for id, _, _ in MESSAGES} - {AASYSCOM_EU_SHUTDOWN_MSG}
        ids = sorted(ids, key=lambda id: (id == AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, id))
        self.assertGreater(len(ids), 300)
        given_up, code = Application("noise", *map(str, (SEED, ROUNDS, *ids))).end(100 * ROUNDS)
        self.assertEqual((set(), 0), (set(given_up) - MAY_END, code))

    def test_sockets(self):
        dice = random.Random(SEED)

        def noise():
            size = dice.choice((dice.randrange(40), dice.randrange(2000), dice.randrange(65508)))
            head = dice.choice((b"", bytes([0, dice.randrange(8)]), b"\xff" * 16, bytes(16)))
            return (head + dice.randbytes(size))[:size]

        udp, tcp = listening("udp", "07"), listening("tcp", "0A")
        self.assertTrue(udp and tcp)
        for _ in range(25 * ROUNDS):
            for port in udp:
                with socket.socket(type=socket.SOCK_DGRAM) as sender:
                    sender.sendto(noise(), ("127.0.0.1", port))
            for port in tcp:
                with contextlib.suppress(OSError), socket.create_connection(("127.0.0.1", port), 1) as connection:
                    connection.sendall(noise()[:2000])


if __name__ == "__main__":
    run_each()
