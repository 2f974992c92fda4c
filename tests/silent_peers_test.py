"""Peers that vanish without closing their connection, as after a power failure, are given up. Peers that are alive but do
not read are kept. Tested over the IP gateway, the kernel gateway and a test port."""
import socket, time

from support.gateway_tcp import *
from support.kernelgateway import KernelNode
from support.node import PATIENCE, run, wait_for
from support.testing import NODE1, Testing

FAR_IP, OWN_IP, TOOL = "10.0.0.77", "10.0.0.1", NODE1 << 16 | 0x6A0


class SilentPeers(Case):
    def join(self, node, address, sic):
        """Returns a listener, its connection with the gateway's client, and the route."""
        listener = self.plain(address)
        listener.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)
        listener.listen()
        tail = tcp_tail(CLIENT, keep_alive=(3, 2, 1))
        id = node.add(Route((OWN_IP, 0), listener.getsockname(), sic | 0xFFFF, TCP, tail=tail))
        peer = self.accept(listener)
        node.watch(id) if isinstance(node, KernelNode) else node.supervise(id)
        return listener, peer, id

    def connect_tool(self, address=HOST):
        """Connects a tool to the test port. Returns None while another tool is connected."""
        tool = self.plain(address)
        tool.connect((OWN_IP, 16000))
        tool.sendall(message(0x2001, NODE1 << 16 | ECHO, 0))
        return tool if read(tool, 16) else tool.close()

    def test_vanished_peers_are_given_up_and_others_are_kept(self):
        self.node.ip_command("address", "add", FAR_IP + "/32", "dev", "lo")
        kernel = KernelNode()
        self.addCleanup(lambda: self.assertEqual((0, 0), (kernel.clear(), kernel.end())))
        app = self.enterContext(Testing())
        self.assertEqual(["0", "0"], [app.ask("call server"), app.ask("call start")])
        self.assertTrue(self.connect_tool(FAR_IP))
        nodes = (self.node, 0x13010700, 0x13020700), (kernel, 0x13030700, 0x13040700)
        silent = [self.join(node, FAR_IP, sic) for node, sic, _ in nodes]
        living = [self.join(node, OWN_IP, sic) for node, _, sic in nodes]
        for node, _, sic in nodes:
            node.burst(sic, 0x2003, 8, 60_001)

        self.node.ip_command("address", "delete", FAR_IP + "/32", "dev", "lo")
        began, lost = time.monotonic(), {}
        while len(lost) < 3 and time.monotonic() < began + 100 * PATIENCE:
            self.node.send(TOOL, 0x2003)
            for (node, sic, _), (_, _, id) in zip(nodes, silent):
                node.send(sic, 0x2003)
                if event := node.link_event(seconds=0.2):
                    if event[1] == LOST:
                        self.assertEqual(id, event[0])
                        lost[node] = time.monotonic() - began
            if self.connect_tool():
                lost["tool"] = time.monotonic() - began
        for who, seconds in ((self.node, 5), (kernel, 30), ("tool", 62)):
            self.assertTrue(seconds - 1 < lost.get(who, 0) < seconds + 15 * PATIENCE, (who, lost))

        self.node.ip_command("address", "add", FAR_IP + "/32", "dev", "lo")
        for (node, silent_sic, living_sic), (listener, _, _), (_, alive, _) in zip(nodes, silent, living):
            self.accept(listener)
            alive.sendall(message(0x2004, node.address, living_sic))
            self.assertEqual(living_sic, node.receive(0x2004).sender)


run(nodes=2, apart=True)
