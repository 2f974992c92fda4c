"""Every message has an id of its own: python3 tests/support/ids.py lists the ids in use."""
import collections, re, unittest

from support.ids import MESSAGES, TAKEN
from support.node import run

# Messages that a second service defines too, each with the reason.
SHARED = {
    0x0976: "the transport and a measurement know the log's prints",
    0x1B9E: "SysCom, which lies below the gateway, switches its statistics",
}


class Ids(unittest.TestCase):
    def test_the_applications_have_a_range_of_their_own(self):
        cpids = [row for row in TAKEN if re.search("_CPID$|Cpid$", row[1])]
        self.assertIn(0x601, [id for id, *_ in cpids])
        self.assertEqual([], [row for row in MESSAGES if 0x3000 <= row[0] < 0x4000] + [row for row in cpids if 0x700 <= row[0] <= 0x1700])

    def test_services_share_an_id_only_with_a_reason(self):
        services = collections.defaultdict(set)
        for id, _, file in MESSAGES:
            services[id].add(file.split("/")[2])
        self.assertEqual(SHARED.keys(), {id for id, users in services.items() if len(users) > 1},
                         "\n" + "\n".join(f"0x{id:04X} {name} {file}" for id, name, file in MESSAGES if len(services[id]) > 1))


run(sealed=False)
