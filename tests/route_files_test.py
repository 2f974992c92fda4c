"""Two nodes that get all their routes from files, and the SysCom files of a snapshot."""
import lzma, os, re, select, signal, socket, subprocess, sys, unittest

from support import shell
from support.bulk import end_daemon, root, start_daemon
from support.courier import Courier
from support.gateway import TCP, Node
from support.node import TOP, log, run, text, wait_for
from support.snapshot import snapshot

os.environ["QOX_SETTINGS"] = " ".join(f"qox.service.aasyscom.{setting}" for setting in
                                      ("socketlink.uds_routing=1", "uds.folder.path=/run/", "gw.ipv6.enabled=1"))
FILES = {
    "SysComRoute-a.xml": text(f"{TOP}/examples/SysComRoute-udp.xml"),
    "SysComRoute-b.xml.bak": """<syscom version="1.0">
      <unit nid="0x1301"><hop dest="0x3009FFFF" metric="1" linkId="0x649">other</hop></unit>
      <unit nid="0x1011">
        <hop dest="0x3001FFFF" metric="3" linkId="0x700">before its link</hop>
        <hop dest="0x3008FFFF" linkId="0x700">half</hop>
        <link linkId="0x700" cpId="0x6A0" harea="0" tarea="0" maxPduSize="65392">l1</link>
        <bind dest="0x3004FFFF" linkId="0x649">b</bind>
        <lmrerouting sicad="0x10110700" targetnid="0x1021">r</lmrerouting>
        <route lsic="0x1011FFFF" rsic="0x3005FFFF" lip="10.0.0.1" rip="10.0.0.2:1" proto="1">portless</route>
        <lmrerouting sicad="0x010110701" targetnid="0x1021">long</lmrerouting>
        <trigger type="config" value="test.go">
          <hop dest="0x3002FFFF" metric="1" linkId="0x700">h2</hop>
          <hop dest="0x3003FFFF" metric="1" linkId="0x700">h3</hop>
          <route lsic="0x1011FFFF" rsic="0x3006FFFF" lip="10.0.0.1:4101" rip="10.0.0.2:4101" proto="3">stream</route>
          <uds_route lsic="" rsic="0x307FFFFF" peersic="0x3007FFFF" server="5">u</uds_route>
        </trigger>
        <trigger type="config" value="sys.ce.name"><hop dest="0x300AFFFF" metric="1" linkId="0x700">set</hop></trigger>
      </unit></syscom>""",
    "SysComRoute-c.xml": """<syscom version="1.0"><unit nid="0x1011">
        <route lsic="0x1011FFFF" rsic="0x2001FFFF" lip="[::1]:4110" rip="[::1]:4111" proto="1">IPv6</route>
        <route lsic="0x1011FFFF" rsic="0x2002FFFF" lip=" 127.0.0.1 :4112" rip="127.0.0.1:4113" proto="2">UDPCP</route>
        <route lsic="0x1011FFFF" rsic="0x2003FFFF" lip="[::1]:4114" rip="[::1]:4115" proto="1" gwCpid="0x658">kernel</route>
        <route lsic="0x1011FFFF" rsic="0x2005FFFF" lip="127.0.0.1:4116" rip="127.0.0.1:4117" proto="1">taken</route>
        <route lsic="0x1011FFFF" rsic="0x2006FFFF" lip="[fd00::9]:4118" rip="[::1]:4119" proto="1">late</route>
        <uds_route lsic="" rsic="0x2004FFFF" peersic="0x2004FFFF" server="1">UNIX</uds_route>
        <hop dest="0x2001FFFF" metric="1" linkId="798"/>
        <hop dest="0x2002FFFF" metric="1" linkId="798"/>
        <hop dest="0x2004FFFF" metric="1" linkId="0x647"/>
        <hop dest="0x2005FFFF" metric="1" linkId="798"/>
        <hop dest="0x2006FFFF" metric="1" linkId="798"/>
      </unit></syscom>""",
    "SysComRoute-deep.xml": '<syscom version="1.0">' + "<a>" * 50000 + "</a>" * 50000 + "</syscom>",
    "SysComRoute-broken.xml": '<syscom version="1.0"><unit nid="0x1011"><hop',
    "SysComRoute-empty.xml": "",
    "SysComRoute-new.xml": '<syscom version="2.0"><unit nid="0x1011"><hop dest="0x300BFFFF" metric="1" linkId="0x649"/></unit></syscom>',
}


def hops():
    """Returns the node ids from 0x3000 on, in the order of their hops' ids."""
    return re.findall(r"0x(30..)ffff", shell.ask("hop -c"))


class RouteFiles(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        for number in (1, 2):
            end_daemon(number, signal.SIGTERM)
            for name, content in FILES.items():
                with open(f"{root(number)}/ram/{name}", "w") as file:
                    file.write(content)
            os.mkfifo(f"{root(number)}/ram/SysComRoute-pipe.xml")
            if number == 1:  # this node gets its id later
                subprocess.run(["sed", "-i", "/startup.ownnid/d", f"{root(number)}/early.xml"], check=True)
            start_daemon(number)
        with socket.socket(type=socket.SOCK_DGRAM) as stranger, socket.socket(socket.AF_INET6, socket.SOCK_DGRAM) as other:
            stranger.bind(("127.0.0.1", 4116))
            other.bind(("::1", 4114))
            shell.ask("tag -1 -s qox.service.aasyscom.ownnid 0x1011")
            for name in "taken", "kernel", "late":
                assert wait_for(lambda: f"Unable to register Route '{name}'" in log()), name
        subprocess.run(["ip", "address", "add", "fd00::9", "dev", "lo"], check=True)
        os.environ["QOX_CE_PID"] = str(os.getpgrp())
        assert wait_for(lambda: "0x300a" in shell.ask("hop -c"), 20)

    def test_the_nodes_talk_without_a_call_of_any_application(self):
        with Node() as node:
            self.assertTrue(wait_for(lambda: node.echo(0x1021, seconds=1), 20))

    def test_every_kind_of_route_carries(self):
        for nid, family, kind, address in ((0x2001, socket.AF_INET6, socket.SOCK_DGRAM, ("::1", 4111)),
                                           (0x2002, socket.AF_INET, socket.SOCK_DGRAM, ("127.0.0.1", 4113)),
                                           (0x2003, socket.AF_INET6, socket.SOCK_DGRAM, ("::1", 4115)),
                                           (0x2005, socket.AF_INET, socket.SOCK_DGRAM, ("127.0.0.1", 4117)),
                                           (0x2006, socket.AF_INET6, socket.SOCK_DGRAM, ("::1", 4119)),
                                           (0x2004, socket.AF_UNIX, socket.SOCK_SEQPACKET, "/run/0x1011_0x2004_uds")):
            with self.subTest(hex(nid)), socket.socket(family, kind) as peer, Courier() as courier:
                (peer.connect if family == socket.AF_UNIX else peer.bind)(address)

                def arrives():  # with UDPCP, the first datagram is only a greeting
                    courier.send(nid << 16 | 0x700, 0x2003, b"ABCD")
                    return select.select([peer], [], [], 0.2)[0] and (peer.recv(99).endswith(b"ABCD") or nid == 0x2002)
                self.assertTrue(wait_for(arrives, 20))

    def test_what_is_wrong_is_logged(self):
        for line in ("XML parsing failed", "SysComRoute-empty.xml': size is 0", "version '2.0' is not supported",
                     "Attribute 'metric' is missing from <hop>", "Unable to register Route 'portless'",
                     "incorrect sicad string value! (0x010110701)", "SysComRoute-pipe.xml' open failed"):
            self.assertTrue(wait_for(lambda: line in log()), line)

    def test_a_trigger_fires_once(self):
        self.assertEqual(["3001", "300a"], hops())
        with Node() as node:
            for _ in range(2):
                node.tag("test.go", 1)
                self.assertTrue(wait_for(lambda: "0x00000000 0x307FFFFF/12 0x3007FFFF Server" in shell.ask("udslink -c")))
                self.assertEqual(["3001", "300a", "3003", "3002"], hops())
            self.assertEqual([TCP], [route.protocol for route in node.routes() if route.remote_sic == 0x3006FFFF])

    def test_the_snapshot_has_addresses_routes_and_drops(self):
        with Node() as node:
            node.send(0x10110699, 0x2345)
            files = snapshot("runtime_*Info.log.xz")
        cpids, routes, drops = (lzma.decompress(files[f"runtime_{name}Info.log.xz"]).decode() for name in ("cpid", "route", "drop"))
        self.assertRegex(cpids, r"0x0646  0x\w+ +\S+ +LargeMsgGW")
        self.assertTrue(cpids.endswith(f"Total CPIDs used = {len(cpids.splitlines()) - 4}\r\n"))
        for line in ("0x1011FFFF  0x1021FFFF  10.0.0.1    04100  10.0.0.2    04100   UDP       YES     0x0000\r\n",
                     "0x3001ffff    0x3      0x700\r\n", "0x3004ffff   0x649\r\n", "0x10110700          0x1021\r\n"):
            self.assertIn(line, routes)
        self.assertRegex(drops, r"0x2345 +0x\w+ +0x10110699")
        self.assertFalse(os.path.exists(f"{root(1)}/ram/runtime_dropInfo.log.xz"))


run(nodes=2, apart=True)
