"""The IP gateway over TCP: between nodes without another connection, and with peers that flood, stall or end."""
import concurrent.futures, os, resource, signal, subprocess, threading, time

from support.courier import words
from support.gateway_tcp import *
from support.node import PATIENCE, log, run, wait_for
from support.wire import NetworkWire


class Load(Case):
    def limit_descriptors(self, count):
        """Limits the daemon's descriptors until the test calls the returned function or ends."""
        limit = lambda *new: resource.prlimit(int(os.environ["QOX_CE_PID"]), resource.RLIMIT_NOFILE, *new)
        usual = limit((count, limit()[1]))
        self.addCleanup(limit, usual)
        return lambda: limit(usual)

    def test_two_nodes(self):
        server, client = self.join(TCP, tails=(tcp_tail(SERVER), tcp_tail(CLIENT)))
        wait_for(lambda: self.node.echo(self.other.nid, seconds=0.2))
        before = self.node.holdings()
        self.assertEveryPayloadSizeReturns()
        self.assertAllArrive(1000, 60000)
        self.assertHoldsNoMoreThan(before)
        self.assertFalse("not owned" in log())  # this line would be printed for each message

        self.other.supervise(client)
        self.node.remove(server)
        self.assertEqual(CLOSED, self.next_change(self.other))
        self.node.add(Route((self.node.ip, 4100), (self.other.ip, 4100), self.other.all_cpids, TCP))
        self.assertEqual(UP, self.next_change(self.other))
        self.assertEqual(1, self.other.echo(self.node.nid))

    def test_a_client_comes_back_after_the_other_node_was_killed(self):
        node, other = self.node, Node(3)
        serving = Route((other.ip, 4100), (node.ip, 4100), node.all_cpids, TCP, local_sic=other.all_cpids)
        other.add(serving)
        node.add(Route(serving.remote, serving.local, other.all_cpids, TCP, tail=tcp_tail(CLIENT)))
        self.assertTrue(wait_for(lambda: node.echo(other.nid, seconds=0.2)))
        other.end()

        # The runner does not restart a daemon. So this test starts it, in the old daemon's network and environment.
        settings = subprocess.check_output([*other.enter, "env", "-0"], text=True).split("\0")[:-1]
        killed = int(dict(setting.split("=", 1) for setting in settings)["QOX_CE_PID"])
        network, program = os.open(f"/proc/{killed}/ns/net", os.O_RDONLY), os.readlink(f"/proc/{killed}/exe")
        enter = ["nsenter", f"--net=/proc/{os.getpid()}/fd/{network}", "env", *settings]
        os.kill(killed, signal.SIGKILL)
        self.assertTrue(wait_for(lambda: not os.path.exists(f"/proc/{killed}")))
        os.unlink(f"{other.root}/ready")
        daemon = subprocess.Popen([*enter, program, "early.xml"], cwd=other.root, stdout=subprocess.DEVNULL,
                                  stderr=subprocess.STDOUT, start_new_session=True)
        self.assertTrue(wait_for(lambda: os.path.exists(f"{other.root}/ready"), 30))
        other = Node(3, [*enter, f"QOX_CE_PID={daemon.pid}"])
        other.add(serving)
        self.assertTrue(wait_for(lambda: node.echo(other.nid, seconds=0.2)))
        other.end()
        daemon.terminate()  # while its connection is open
        self.assertEqual(0, daemon.wait(20 * PATIENCE))

    def test_keep_alive_finds_a_peer_that_went_silent(self):
        self.node.parameter(0x10084, 1)  # this idle time replaces the routes' own
        self.addCleanup(self.node.parameter, 0x10084, 0)
        server, client = self.node, self.enter(2)
        # The routes are not for the nodes' own addresses, because the nodes' services would use them: the connection
        # would never be idle.
        def add(node, peer, type, idle):
            node.supervise(node.add(Route((node.ip, 4100), (peer.ip, 4100), FAR, TCP, tail=tcp_tail(type, keep_alive=(3, idle, 1)))))

        add(server, client, SERVER, 600)
        add(client, server, CLIENT, 1)
        self.assertEqual(UP, self.next_change(server))
        revive = self.silence(client)  # meanwhile, the client cannot even bind its socket
        while (status := self.next_change(client)) == UP:  # the client sees this status only if it subscribed in time
            pass
        self.assertEqual([LOST, LOST], [status, self.next_change(server)])
        revive()
        self.assertEqual([UP, UP], [self.next_change(server), self.next_change(client)])

    def test_a_connection_waits_while_the_daemon_has_no_descriptor(self):
        self.node.add_default(OWN, 0x2005, TCP)
        self.node.supervise_default(OWN, 1)
        restore = self.limit_descriptors(3)
        self.connected()
        self.assertIsNone(self.node.link_event(DEFAULT_STATUS_IND, seconds=0.5))
        restore()
        self.assertEqual((1, UP), self.node.link_event(DEFAULT_STATUS_IND))
        self.assertTrue(wait_for(lambda: "Failed to accept" in log(), 20))
        self.assertLess(log().count("Failed to accept"), 300)  # it waits between attempts

    def test_a_flood_waits_in_its_socket_while_the_pool_is_short(self):
        peer, _ = self.server_route()
        count, sent = 600, []  # several times as much as the pool and the sockets hold

        def flood():
            for number in range(count):
                peer.sendall(message(0x2004, int(self.node.caller.greeting), FAR_USER, words(number).ljust(64_000, b"\0")))
                sent.append(number)

        sender = threading.Thread(target=flood)
        sender.start()
        self.assertTrue(wait_for(lambda: self.node.call("pool") >= 70))
        sender.join(0.5)
        self.assertLess(len(sent), count)
        self.assertEqual(count, self.node.call("drain", count, int(20e6 * PATIENCE)))
        sender.join()

    def test_a_flood_for_a_slower_node_passes_but_delays_no_other_message_in_its_stream(self):
        stream, _ = self.server_route()
        with NetworkWire(2) as wire:
            wire.set(delay_ms=0.15)
            self.join(UDPCP)
            receiver = int(self.other.caller.greeting)
            stream.sendall(b"".join(message(0x2004, receiver, FAR_USER, words(number)) for number in range(3000)))
            self.assertEqual(3000, self.other.call("drain", 3000, int(20e6 * PATIENCE)))
            wire.set(delay_ms=15)  # the flood takes a minute
            stream.sendall(message(0x2004, receiver, FAR_USER, bytes(1000)) * 12000 + self.good())
            self.assertArrives(b"good")

    def test_a_peer_that_reads_slowly_but_steadily_gets_all(self):
        peer, _ = self.server_route()
        stream, _ = self.server_route(0x1302FFFF)  # a flood of this node for the peer must not hold it up
        whole = (4000 + 100) * (16 + 4000)
        with concurrent.futures.ThreadPoolExecutor() as thread:
            flood = thread.submit(self.node.burst, FAR_USER, 0x2003, 4000, 4000)
            thread.submit(stream.sendall, message(0x2003, FAR_USER, 0x13020700, bytes(4000)) * 100 + self.good())
            is_late = thread.submit(lambda: self.assertArrives(b"good") or flood.done())
            got = 0
            while got < whole and (more := len(read(peer, min(whole - got, 40_000)))):
                got += more
                time.sleep(0.01)
        self.assertEqual((whole, False), (got, is_late.result()))

    def test_a_peer_that_does_not_read_costs_only_its_own_messages(self):
        self.server_route(0x1302FFFF)
        peer, _ = self.server_route()
        before = self.node.holdings()
        for _ in self.overfill(0x13020700, 0x2012):
            self.assertCarries(peer)
        self.assertHoldsNoMoreThan({**before, "pool": before["pool"] + 3})  # the message that is partly sent

    def test_some_descriptors_stay_free_when_unknown_peers_connect(self):
        self.limit_descriptors(400)
        self.node.add_default(OWN, 0x2005, TCP)
        self.node.supervise_default(OWN, 1)
        for status in [UP] * 100 + [REJECTED]:
            self.connected()
            self.assertEqual((1, status), self.node.link_event(DEFAULT_STATUS_IND))
        self.server_route(0x13030701, retain=0, local_sic=self.node.address)

    def test_routes_come_and_go_under_traffic_and_leave_nothing(self):
        steady, _ = self.server_route()
        before = self.node.holdings()
        server = self.plain()
        server.listen()
        for _ in range(100):
            peer, served = self.server_route(0x1302FFFF, (HOST, 4012))
            client = self.client_route(server, 0x1303FFFF)
            with peer, self.accept(server):
                self.node.burst(0x13020700, 0x2003, 5, 3000)
                self.node.burst(0x13030700, 0x2003, 5, 3000)
                peer.sendall(self.good()[:15])
                self.assertEqual([1, 1], [self.node.remove(served), self.node.remove(client)])
            self.assertCarries(steady)
        self.assertHoldsNoMoreThan(before)


run(nodes=3, apart=True)
