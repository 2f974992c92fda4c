"""UDPCP between two nodes without another connection, and in an application."""
import concurrent.futures, contextlib, itertools, os, random, select, threading, time

from support.gateway_udpcp import *
from support.node import Application, log, run, wait_for
from support.wire import NetworkWire


class Nodes(GatewayCase):
    def test_every_size_returns_and_routes_leave_nothing(self):
        self.node.remove(self.node.add(Route(OWN, (HOST, 9), FAR_USER, UDPCP)))  # UDPCP's thread stays after the first route
        before = self.node.holdings()
        self.join(UDPCP)
        self.assertEveryPayloadSizeReturns()
        self.assertAllArrive(300, 60000)
        self.node.clear()
        for port in range(5000, 5100):
            route = self.node.add(Route((HOST, port), (HOST, 9), FAR_USER, UDPCP))
            self.node.burst(FAR_USER, 1, 3, 20000)
            self.assertTrue(wait_for(lambda: self.node.remove(route)))
        self.assertHoldsNoMoreThan(before)

    def test_floods_arrive_whole_over_a_network_with_a_delay(self):
        # Its messages reach the second node through the first one's sockets of the board.
        third = Node(3, [f"{self.node.root}/../node3/enter", "env", "QOX_SYSCOM_NET=/dev/shm/syscom-node1"])
        self.addCleanup(third.end)
        with NetworkWire(2) as wire:
            wire.set(delay_ms=1)
            self.join(UDPCP)
            self.assertEqual(1, self.node.echo(self.other.nid))  # senders wait for a node only after it has taken something
            self.assertAllArrive(2500, 900)  # more than the node takes in two seconds
            wire.set(delay_ms=0.15)
            self.assertTrue(self.node.call("bind", self.other.all_cpids))
            self.assertAllArrive(3000, 4000, third)

    def test_a_node_that_comes_back_gets_all_that_it_asks_for(self):
        with NetworkWire(2) as wire:
            there, _ = self.join(UDPCP)
            self.node.supervise(there)
            wire.set(loss=100)
            self.node.send(self.other.nid << 16 | ECHO, 1)
            self.assertEqual((there, SETUP_FAILED), self.node.link_event())
            wire.set(delay_ms=10)
            self.other.send(self.node.address, 0x2003)
            self.assertTrue(self.node.receive(0x2003))
            self.assertAllArrive(100, 20000)

    def join_over(self, network):
        """Connects two nodes and returns them. network(datagram, node) is called for each datagram, and returns the pairs
        (datagram, node) to deliver."""
        nodes, sides, over = (self.node, self.enter(2)), [self.peer("10.0.0.1") for _ in range(2)], threading.Event()
        for node, other, side in zip(nodes, nodes[::-1], sides):
            node.add(Route((node.ip, 4100), side.getsockname(), other.all_cpids, UDPCP, local_sic=node.all_cpids))

        def relay():
            with contextlib.suppress(PermissionError):  # on a busy machine, a late relay would seem to be a dead node
                os.sched_setscheduler(0, os.SCHED_RR, os.sched_param(1))
            while not over.is_set():
                for side in select.select(sides, [], [], 0.01)[0]:
                    for datagram, to in network(side.recv(2000), 1 - sides.index(side)):
                        sides[to].sendto(datagram, (nodes[to].ip, 4100))

        thread = threading.Thread(target=relay)
        thread.start()
        self.addCleanup(thread.join)
        self.addCleanup(over.set)
        return nodes

    # Receivers keep unfinished messages for a second, and forget then which older ones were delivered.
    @unittest.skipIf(PATIENCE > 1, "only with the usual time-out can all resends arrive within a second")
    def test_datagrams_lost_doubled_and_swapped(self):
        def network(datagram, to, chance=random.Random(1), late=[]):
            # Never delayed, because any sync restarts the connection.
            fate, is_sync = chance.random(), datagram[8:10] == bytes(2)
            due = [(datagram, to)] * (fate > 0.1 or is_sync) + [late.pop(0) for _ in late[:chance.random() < 0.2]]
            late += [(datagram, to)] * (0.04 < fate < 0.25 and not is_sync)
            return due

        nodes = self.join_over(network)
        payloads = [os.urandom(4 + 97 * i) for i in range(50)]
        for payload in payloads:
            for node, other in zip(nodes, nodes[::-1]):
                node.send(other.address, 0x2003, payload)
        for node in nodes:
            self.assertEqual(payloads, [node.receive(0x2003).payload for _ in payloads])
        self.assertEqual([None, None], [node.receive(0x2003, 0.1) for node in nodes])

    def test_a_node_that_halts_for_a_moment_loses_no_message_of_a_flood(self):
        count = itertools.count()

        def network(datagram, to):
            time.sleep(0.3 * (next(count) == 8000))
            return [(datagram, to)]

        node, other = self.join_over(network)
        self.assertEqual(1, node.echo(other.nid))  # an earlier test may have lost its last message to the node
        with concurrent.futures.ThreadPoolExecutor() as thread:
            arrived = thread.submit(other.call, "drain", 200, 5_000_000 * PATIENCE)
            node.burst(int(other.caller.greeting), 1, 200, 60000)
            self.assertEqual(200, arrived.result())
        self.assertGreater(next(count), 8000)

    def test_peers_that_are_switched_off_delay_no_others(self):
        node, before = self.node, log().count("Could not send all data")
        self.join(UDPCP)
        nobody = range(0x2000, 0x2020)  # no host has these addresses, so datagrams wait in the kernel for a hardware address
        for nid in nobody:
            node.add(Route((node.ip, 4100), (f"10.0.0.{100 + nid % 256}", 4100), nid << 16 | 0xFFFF, UDPCP))
        node.supervise(last := node.routes()[-1].id)
        for nid in nobody:
            node.send(nid << 16 | ECHO, 1)
        self.assertEqual((last, SETUP_FAILED), node.link_event())
        self.assertEqual(3, node.echo(self.other.nid, 3, 20000))
        self.assertEqual(before, log().count("Could not send all data"))
        for _ in range(5):
            for nid in nobody:  # far more than the pool holds
                node.burst(nid << 16 | ECHO, 1, 100, 20000)
            node.burst(int(self.other.caller.greeting), 1, 400, 1000)
            self.assertEqual(400, self.other.call("drain", 400, 10_000_000 * PATIENCE))

    def test_routes_from_two_ports_to_one_peer_have_their_own_subscribers(self):
        routes = [self.node.add(Route((HOST, port), (HOST, 9), sic | 0xFFFF, UDPCP)) for port, sic in ((4021, 0x13010000), (4022, 0x13020000))]
        for id in routes:
            self.node.supervise(id)
        for id, sic in zip(routes[::-1], (0x13020700, 0x13010700)):
            self.node.send(sic, 1)
            self.assertEqual((id, SETUP_FAILED), self.node.link_event())
        self.assertIsNone(self.node.link_event(seconds=0.1))

    def test_an_application_with_an_instance_of_its_own(self):
        self.assertEqual((["done"], 0), Application("udpcp").end(30))


run(nodes=3, apart=True)
