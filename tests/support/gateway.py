"""For tests of the IP gateway's transports: run(nodes=2, apart=True), and in a GatewayCase

    self.node.add(Route(("127.0.0.1", 4001), peer.getsockname(), 0x1301FFFF, TCP))   # also adds its hop
    self.node.send(0x13010700, 0x2003, b"ABCD");  self.node.receive()
    self.join(UDPCP);  self.assertEveryPayloadSizeReturns()

Take ports below 32768: the kernel gives the others to sockets with port 0."""
import collections, concurrent.futures, dataclasses, os, socket, struct, subprocess, unittest

from support.courier import LOCAL, Courier, Dialogue, unpack, words
from support.ids import *
from support.node import OTHER_ORDER, PATIENCE, text, wait_for
from support.shell import ask

UDP, UDPCP, TCP, SCTP = 1, 2, 3, 4
SERVER, CLIENT, FIRST_CONNECTED = 1, 2, 4
UP, SETUP_FAILED, CLOSED, LOST, REJECTED = range(5)
NODE1_GATEWAY = 0x1011 << 16 | AASYSCOM_GW_CPID  # the gateway's address for other nodes
GATEWAY, ECHO = LOCAL | AASYSCOM_GW_CPID, AASYSCOM_CONTROL_ECHO_CPID
REG_EXT = AASYSCOM_GW_REG_EXT_REQ_MSG
REG_LPM = AASYSCOM_GW_REG_LPM_REQ_MSG
REG_DEFAULT_EXT = AASYSCOM_GW_REG_DEF_ROUTE_EXT_REQ_MSG
REMOVE_ALL = AASYSCOM_GW_DEREG_ALL_REQ_MSG
STATUS_IND = AASYSCOM_GW_ROUTE_STATUS_IND_MSG
DEFAULT_STATUS_IND = AASYSCOM_GW_DEF_ROUTE_STATUS_IND_MSG
LONGEST = 65392  # payload
HOST = "127.0.0.1"
OWN = (HOST, 4011)
FAR, FAR_USER = 0x1301FFFF, 0x13010700

Drop = collections.namedtuple("Drop", "id receiver cpid kind major minor")
Entry = collections.namedtuple("Entry", "id fd local_sic remote_sic local remote protocol retain message_id tcp")


def message(id, receiver, sender, payload=b"", flags=0, length=None):
    """Returns the bytes of a message as nodes send it."""
    return struct.pack(">HHIIHH", 0, id, receiver, sender, 16 + len(payload) if length is None else length, flags) + payload


def read(plain, count):
    """Reads so many bytes, or fewer if the connection ends."""
    data = b""
    try:
        while len(data) < count and (more := plain.recv(count - len(data))):
            data += more
    except ConnectionResetError:
        pass
    return data


def reset(plain):
    plain.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    plain.close()


def endpoint(address, port, version=None, order="="):
    return struct.pack(f"{order}48sII", address.encode(), port, version or (2 if ":" in address else 1))


def tcp_tail(type=SERVER, position=12, length=2, format=0, ip_only=0, keep_alive=(0, 0, 0)):
    return words(type, position, length, format, ip_only, *keep_alive)


def entries(frame, order="="):
    """Returns the routes of a list frame."""
    def entry(*f):
        return Entry(*f[:4], (f[4].rstrip(b"\0").decode(), f[5]), (f[7].rstrip(b"\0").decode(), f[8]), *f[10:])

    return [entry(*fields) for fields in struct.iter_unpack(f"{order}4I48s2I48s2I3I4x20s", frame[24:-164])]


@dataclasses.dataclass
class Route:
    local: tuple
    remote: tuple
    remote_sic: int
    protocol: int = UDP
    retain: int = 1
    local_sic: int = 0x1011FFFF
    message_id: int = 0
    tail: bytes = b""
    prefix: int = None  # the length of a prefix, which needs the request for prefixes

    def request(self, order="="):
        words = lambda *values: struct.pack(f"{order}{len(values)}I", *values)
        return (words(self.local_sic, self.remote_sic, *[self.prefix] * (self.prefix is not None)) +
                endpoint(*self.local, order=order) + endpoint(*self.remote, order=order) +
                words(self.protocol, self.retain, self.message_id, 1, len(self.tail)) + self.tail + bytes(4))


class Node(Courier):
    """An application of a node that exchanges messages, and a second one that calls the gateway's functions."""

    def __init__(self, number=1, enter=None):
        """enter: the words that run a command in the node, if the runner did not start it."""
        self.root = f"{os.environ['QOX_NODE']}/../node{number}"
        self.enter = [f"{self.root}/enter"] if enter is None else enter
        super().__init__(*self.enter)
        self.caller = Dialogue(*self.enter, "gateway")
        self.nid, self.ip, self.hops = self.address >> 16, f"10.0.0.{number}", {}
        self.byte_order = "=" if number == 1 else OTHER_ORDER
        self.all_cpids = self.nid << 16 | 0xFFFF

    def end(self):
        return self.caller.end() or super().end()

    def call(self, *order):
        return int(self.caller.order(*order))

    def hop(self, address):
        """Adds a hop, so that messages to this address's node go to the gateway."""
        if address >> 16 not in self.hops:
            self.hops[address >> 16] = self.call("hop", address | 0xFFFF)
            assert self.hops[address >> 16]

    def register(self, route):
        """Returns status, route id and local port of the gateway's reply."""
        if route.prefix is None:
            return struct.unpack_from(f"{self.byte_order}3I", self.ask(GATEWAY, REG_EXT, route.request(self.byte_order)), 136)
        return unpack(self.ask(GATEWAY, REG_LPM, route.request())[140:152])

    def add(self, route):
        """Adds the route and its hop, and returns the route's id."""
        status, id, _ = self.register(route)
        assert status == 0, f"status {status}"
        self.hop(route.remote_sic)
        return id

    def add_default(self, local, id, protocol=UDP, tail=b""):
        """Adds a default route to this application, and returns the status."""
        request = endpoint(*local) + words(self.address, protocol, id, len(tail)) + tail + bytes(4)
        return unpack(self.ask(GATEWAY, REG_DEFAULT_EXT, request)[68:72])[0]

    def remove(self, id):
        return self.call("remove", id)

    def clear(self):
        while self.hops:
            self.call("unhop", self.hops.popitem()[1])
        return unpack(self.ask(GATEWAY, REMOVE_ALL))[0]

    def routes(self):
        return entries(bytes.fromhex(self.caller.order("list")))

    def supervise(self, id, on=True):
        return self.call("supervise", int(on), id, self.address)

    def supervise_default(self, local, transaction, on=True, protocol=TCP):
        return self.call("supervisedefault", int(on), endpoint(*local).hex(), protocol, self.address, transaction)

    def link_event(self, id=STATUS_IND, **patience):
        """Returns the route or transaction and the status of the next indication."""
        indication = self.receive(id, **patience)
        return indication and unpack(indication.payload)[:2]

    def echo(self, nid, count=1, size=0, step=0, seconds=10 * PATIENCE):
        """Sends messages one by one to the node's echo service, and returns how many came back complete."""
        return self.call("echo", nid << 16 | ECHO, count, size, step, int(seconds * 1e6))

    def burst(self, receiver, id, count, size, mtm=0):
        self.caller.order("burst", receiver, id, count, size, mtm)

    def drops(self):
        records = bytes.fromhex(self.caller.order("drops"))
        return [Drop(*struct.unpack_from(">2xHI", records, at), *struct.unpack_from("=H2xIIi", records, at + 28))
                for at in range(0, len(records), 44)]

    def parameter(self, key, value):
        """Sets an R&D parameter in the daemon."""
        answer = self.shell(f"rad -w {key:#x} {value}")
        assert f"({value})" in answer, answer

    def shell(self, line):
        return ask(line, self.enter)

    def tag(self, name, value):
        """Sets a tag to a number in the daemon."""
        assert "succesfully" in self.shell(f"tag -2s {name} {value}")

    def ip_command(self, *line):
        """Changes the node's own network."""
        subprocess.check_call([*self.enter, "ip", *line])

    def holdings(self):
        """Returns the number of the daemon's sockets and threads, and the use of the pool in percent."""
        pid = subprocess.check_output([*self.enter, "printenv", "QOX_CE_PID"], text=True).strip()
        own = {line.split()[9] for kind in ("udp", "udp6", "tcp", "tcp6") for line in text(f"/proc/{pid}/net/{kind}").splitlines()[1:]}
        links = subprocess.run(["find", f"/proc/{pid}/fd", "-lname", "socket:*", "-printf", "%l\n"], capture_output=True, text=True)
        return {"sockets": sum(link[8:-1] in own for link in links.stdout.split()), "threads": len(os.listdir(f"/proc/{pid}/task")),
                "pool": self.call("pool")}


class GatewayCase(unittest.TestCase):
    """Every test begins without routes, hops and waiting messages."""

    def setUp(self):
        self.node = self.enter(1)

    def enter(self, number):
        node = Node(number)
        self.addCleanup(lambda: self.assertEqual((0, 0), (node.clear(), node.end())))
        return node

    def peer(self, address=HOST, port=0, kind=socket.SOCK_DGRAM, protocol=0):
        """Returns a plain socket in node 1's network."""
        plain = socket.socket(socket.AF_INET6 if ":" in address else socket.AF_INET, kind, protocol)
        self.addCleanup(plain.close)
        plain.settimeout(20 * PATIENCE)
        plain.bind((address, port))
        return plain

    def accept(self, server):
        plain = server.accept()[0]
        self.addCleanup(plain.close)
        plain.settimeout(20 * PATIENCE)
        return plain

    def good(self, payload=b"good", **more):
        return message(0x2004, self.node.address, FAR_USER, payload, **more)

    def join(self, protocol, port=4100, tails=(b"", b"")):
        """Adds a route in each direction between this node and self.other, and returns their ids."""
        self.other = self.enter(2)
        pairs = ((self.node, self.other), (self.other, self.node))
        return [a.add(Route((a.ip, port), (b.ip, port), b.all_cpids, protocol, local_sic=a.all_cpids, tail=tail))
                for (a, b), tail in zip(pairs, tails)]

    def silence(self, node):
        """Makes the node unreachable, as if it were switched off, until the test calls the returned function or ends."""
        node.ip_command("address", "flush", "dev", "lan", "to", node.ip)
        revive = lambda: node.ip_command("address", "replace", f"{node.ip}/24", "dev", "lan")
        self.addCleanup(revive)
        return revive

    def assertEveryPayloadSizeReturns(self):
        for count, size, step in ((1600, 0, 1), (500, 1600, 127), (20, LONGEST - 19, 1)):
            self.assertEqual(count, self.node.echo(self.other.nid, count, size, step))

    def assertAllArrive(self, count, size, sender=None):
        """Sends messages as fast as possible to an application that reads, and checks that all arrive."""
        with concurrent.futures.ThreadPoolExecutor() as other:
            received = other.submit(self.other.call, "drain", count, int(20e6 * PATIENCE))
            (sender or self.node).burst(int(self.other.caller.greeting), 0x2003, count, size)
            self.assertEqual(count, received.result())

    def assertHoldsNoMoreThan(self, before, node=None):
        node, looks = node or self.node, []

        def look():  # one good look is enough, because the daemon also has threads that soon end
            looks.append({what: count for what, count in node.holdings().items() if count > before[what]})
            return not looks[-1]

        self.assertTrue(wait_for(look), looks[-1:])
