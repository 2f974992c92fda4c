"""The service registry for the processes of two nodes, and damaged messages to it and to the R&D EUs."""
import itertools, os, signal, struct, unittest

from support.config import FIRST, NODES, SECOND, ConfigTest, file, shell
from support.ids import *
from support.node import OTHER_ORDER, daemon_of, run

EE, CE, GLOBAL = 1, 2, 3
ANY, ANY_LOOKUP = 0xFFFFFFFF, 0x3FF
NOT_FOUND = [3]


def words(data, order="="):
    return list(struct.unpack(f"{order}{len(data) // 4}I", data))


def name(text):
    return text.encode().ljust(80, b"\0")


def notification(service, minor, scope=0, address=0, listener=FIRST):
    """Returns the notification as a process on the listener's node reads it."""
    return [AACONFIG_SVC_REG_NOTIF_MSG, 2, *words(name(service) + struct.pack(">6I", 1, minor, scope, address, 0, 0),
                              "=" if listener == FIRST else OTHER_ORDER)]


class Registry(ConfigTest):
    def test_a_subscriber_is_notified_of_existing_new_and_withdrawn_services(self):
        for offering, listening in ((FIRST, SECOND), (SECOND, FIRST), (SECOND, SECOND)):
            service, address = f"chk.{offering}.{listening}", offering << 16 | 0x700
            offerer = self.process(offering)
            self.assertEqual([0], offerer("offer", service, 1, 3, GLOBAL, address))
            listener = self.process(listening)
            self.assertEqual([0], listener("subscribe", service, 1, ANY, GLOBAL))
            self.assertEqual(notification(service, 3, GLOBAL, address, listening), listener.receive())
            offerer("offer", service, 1, 4, GLOBAL, address + 1)
            self.assertEqual(notification(service, 4, GLOBAL, address + 1, listening), listener.receive())
            self.assertEqual([0, 4, address + 1, 3, address], listener("find", service, 1, ANY_LOOKUP, GLOBAL))
            self.assertEqual([0], offerer("withdraw", service, 1, 3))
            self.assertEqual(notification(service, 3, listener=listening), listener.receive())
            self.assertEqual(([0], NOT_FOUND), tuple(listener("unsubscribe", service, 1, ANY) for _ in range(2)))

    def test_scopes(self):
        offerer, neighbour, stranger = self.process(SECOND), self.process(SECOND), self.process(FIRST)
        address = SECOND << 16 | 0x700
        self.assertEqual([0], neighbour("offer", "own", 1, 1, EE, address + 1))
        offerer("offer", "own", 1, 1, CE, address)
        offerer("withdraw", "own", 1, 1)
        for scope in (EE, CE, GLOBAL):
            self.assertEqual([0], offerer("offer", "scoped", 1, scope, scope, address))
        later = self.process(SECOND)
        for process, scope, minors in ((offerer, EE, {1, 2, 3}), (neighbour, CE, {2, 3}), (later, CE, {2, 3}),
                                       (neighbour, EE, set()), (stranger, GLOBAL, {3}), (stranger, CE, set())):
            self.becomes(minors, lambda: set(process("find", "scoped", 1, ANY_LOOKUP, scope)[1::2]))
        self.assertEqual([0, 1, address + 1], neighbour("find", "own", 1, 1, EE))
        question = words(name("scoped") + struct.pack("=3I", 1, 2, CE))
        for node, answer in ((SECOND, [1, 2, address]), (FIRST, [0, 0, 0])):
            registry = node << 16 | AACONFIG_SVC_REG_CPID
            self.becomes([AACONFIG_SVC_GET_SERVICE_RESP_MSG, 0, *question, *answer],
                         lambda: stranger("send", registry, AACONFIG_SVC_GET_SERVICE_REQ_MSG, *question) + stranger.receive())
        self.assertEqual([0], later("withdraw", "scoped", 1, CE))
        self.becomes(NOT_FOUND, offerer, "find", "scoped", 1, CE, CE)

    def test_subscribers_of_one_version_and_of_all_are_notified(self):
        process, address = self.process(), FIRST << 16 | 0x700
        self.assertEqual(([0], [1]), tuple(process("subscribe", "both", 1, 2, EE) for _ in range(2)))
        self.assertIn("successful", shell(f"svc -s both 1 {ANY} 3 {process.address}"))
        process("offer", "both", 1, 2, CE, address)
        self.assertEqual([notification("both", 2, CE, address)] * 2, [process.receive(), process.receive()])

    def test_a_killed_process_may_offer_again(self):
        address = SECOND << 16 | 0x700
        killed, listener = self.process(SECOND), self.process(FIRST)
        listener("subscribe", "again", 1, 1, GLOBAL)
        killed("offer", "again", 1, 1, GLOBAL, address)
        self.assertEqual(notification("again", 1, GLOBAL, address), listener.receive())
        successor = self.process(SECOND)
        self.becomes([0, 1, address], successor, "find", "again", 1, 1, CE)
        self.assertEqual([1], successor("offer", "again", 1, 1, GLOBAL, address + 1))
        killed.kill()
        self.assertEqual([0], successor("offer", "again", 1, 1, GLOBAL, address + 1))
        self.assertEqual([notification("again", 1), notification("again", 1, GLOBAL, address + 1)],
                         [listener.receive(), listener.receive()])
        successor.kill()
        self.assertEqual([0], self.process(SECOND)("offer", "again", 1, 1, CE, address))
        self.assertEqual(notification("again", 1), listener.receive())

    def test_a_program_that_is_restarted_at_once_offers_its_service_again(self):
        former, address = self.process(), FIRST << 16 | 0x700
        former("offer", "restarted", 1, 1, GLOBAL, address)
        former.process.terminate()  # it ends a second later
        successor = self.process()
        self.assertEqual([0], successor("offer", "restarted", 1, 1, GLOBAL, address + 1))
        self.becomes([0, 1, address + 1], successor, "find", "restarted", 1, 1, GLOBAL)

    def test_what_an_ended_process_offered_is_withdrawn_on_all_nodes(self):
        for offering, other in ((FIRST, SECOND), (SECOND, FIRST)):
            service, address = f"left.{offering}", offering << 16 | 0x700
            killed, neighbour, successor = self.process(offering), self.process(offering), self.process(other)
            killed("offer", service, 1, 1, GLOBAL, address)
            killed("offer", service, 1, 2, CE, address)
            killed("offer", service, 2, 1, CE, address)
            self.becomes([0, 1, address], successor, "find", service, 1, 1, GLOBAL)
            self.becomes([0, 2, address], neighbour, "find", service, 1, 2, CE)
            self.becomes([0, 1, address], neighbour, "find", service, 2, 1, CE)
            self.assertEqual([1], successor("offer", service, 1, 1, GLOBAL, other << 16 | 0x700))
            killed.kill()
            self.assertEqual([0], successor("offer", service, 2, 1, GLOBAL, other << 16 | 0x700))
            self.becomes([0], successor, "offer", service, 1, 1, GLOBAL, other << 16 | 0x700)
            self.becomes([0, 1, other << 16 | 0x700], neighbour, "find", service, 1, ANY_LOOKUP, GLOBAL)
            self.becomes([0, 1, other << 16 | 0x700], neighbour, "find", service, 2, 1, GLOBAL)

    def test_withdrawals_during_an_outage_arrive_later(self):
        for offering, listening in ((FIRST, SECOND), (SECOND, FIRST)):
            killed, neighbour, listener = self.process(offering), self.process(offering), self.process(listening)
            address = offering << 16 | 0x700
            for service in (services := (f"withdrawn{offering}", f"killed{offering}")):
                killed("offer", service, 1, 1, GLOBAL, address)
                self.becomes([0, 1, address], listener, "find", service, 1, 1, GLOBAL)
            door = f"{os.environ['QOX_SYSCOM_NET']}/{listening:x}.fffe"
            os.rename(door, f"{door}-")
            killed("withdraw", services[0], 1, 1)
            killed.kill()
            self.becomes(NOT_FOUND, neighbour, "find", services[1], 1, 1, GLOBAL)
            os.rename(f"{door}-", door)
            for service in services:
                self.becomes(NOT_FOUND, listener, "find", service, 1, 1, GLOBAL)

    def forger(self, service):
        """Returns two functions. known() returns the service's address in the second node's registry; known_after() first
        sends the registry a forged message."""
        process, registry = self.process(SECOND), SECOND << 16 | AACONFIG_SVC_REG_CPID
        question = [*words(name(service), OTHER_ORDER), 1, 1, GLOBAL]

        def known():
            process("send", registry, AACONFIG_SVC_GET_SERVICE_REQ_MSG, *question)
            return process.receive()[-1]

        def known_after(sender, id, sicad, resend, owner=1, registry=SECOND):
            process("forge", sender, registry << 16 | AACONFIG_SVC_REG_CPID, id, *question, sicad, owner, resend)
            return known()

        self.becomes(True, lambda: "= 0x00000001" in shell("tag -2r qox.service.aaconfig.svc.registry.online", SECOND))
        return known, known_after

    def test_a_collectors_late_copy_does_not_undo_a_withdrawal(self):
        address, known_after = FIRST << 16 | 0x700, self.forger("late")[1]
        self.assertEqual(0, known_after(address, AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, 0, 0))
        self.assertEqual(0, known_after(FIRST << 16 | AACONFIG_SVC_REG_CPID, AACONFIG_SVC_REG_PUBLIC_REG_MSG, address, 1))
        self.assertEqual(address + 1, known_after(address, AACONFIG_SVC_REG_PUBLIC_REG_MSG, address + 1, 0))

    def test_a_service_moves_though_its_withdrawal_was_lost(self):
        known_after = self.forger("moved")[1]
        for address in (SECOND << 16 | 0x700, SECOND << 16 | 0x701):
            self.assertEqual(address, known_after(address, AACONFIG_SVC_REG_PUBLIC_REG_MSG, address, 0))

    def test_a_process_may_offer_an_address_on_another_node(self):
        address, no_process = SECOND << 16 | 0x700, 1 << 30
        known_after = self.forger("remote")[1]
        self.assertEqual(address, known_after(FIRST << 16 | 0x700, AACONFIG_SVC_REG_PUBLIC_REG_MSG, address, 0, no_process))

    def test_a_node_that_comes_back_gets_the_withdrawals(self):
        known, known_after = self.forger("gone")
        address, daemon = FIRST << 16 | 0x700, int(os.environ["QOX_CE_PID"])
        shell(f"svc -r gone 1 1 {GLOBAL} {address}")
        self.becomes(address, known)
        shell("svc -ur gone 1 1")
        self.becomes(0, known)
        # The node has the service again, as if the withdrawal had not arrived.
        self.assertEqual(address, known_after(address, AACONFIG_SVC_REG_PUBLIC_REG_MSG, address, 0, daemon))
        self.process(SECOND)("forge", *(node << 16 | AACONFIG_SVC_REG_CPID for node in (FIRST, SECOND)),
                             AACONFIG_SVC_REG_RESEND_PUBLIC_MSG)  # the broker repeats this request
        self.becomes(0, known)

    @unittest.skipIf(OTHER_ORDER != "=", "forged messages do not contain their byte order")
    def test_a_service_that_moved_is_found_though_its_withdrawal_comes_last(self):
        known, known_after = self.forger("settled")
        former, address = SECOND << 16 | 0x700, FIRST << 16 | 0x700
        known_after(former, AACONFIG_SVC_REG_PUBLIC_REG_MSG, former, 0)
        for service in ("settled", "mark"):
            self.assertIn("successful", shell(f"svc -r {service} 1 1 {GLOBAL} {address}"))
        self.becomes([0, 1, address], self.process(SECOND), "find", "mark", 1, 1, GLOBAL)
        for registry in (SECOND, FIRST):
            known_after(former, AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, 0, 1, registry=registry)
        self.becomes(address, known)

    @unittest.skipIf(OTHER_ORDER != "=", "forged messages do not contain their byte order")
    def test_all_nodes_get_what_the_masters_collector_gets_late(self):
        process, address = self.process(SECOND), 0x1031 << 16 | 0x700
        process("forge", address, FIRST << 16 | AACONFIG_SVC_REG_CPID, AACONFIG_SVC_REG_PUBLIC_REG_MSG,
                *words(name("told")), 1, 1, GLOBAL, address, 1, 1)
        self.becomes([0, 1, address], process, "find", "told", 1, 1, GLOBAL)

    @unittest.skipIf(OTHER_ORDER != "=", "forged messages do not tell their byte order")
    def test_a_new_service_stays_though_the_master_hears_of_it_last(self):
        address, other, master = (node << 16 | cpid for node, cpid in (
            (0x1031, 0x700), (SECOND, AACONFIG_SVC_REG_CPID), (FIRST, AACONFIG_SVC_REG_CPID)))
        (gone, tell_gone), (new, tell_new) = map(self.forger, ("outdated", "new"))
        for tell in tell_gone, tell_new:
            self.assertEqual(address, tell(address, AACONFIG_SVC_REG_PUBLIC_REG_MSG, address, 0))
        process = self.process(SECOND)
        for service, sender, resend in ("new", other, 1), ("new", address, 0), ("outdated", other, 1):
            process.start("forge", sender, master, AACONFIG_SVC_REG_PUBLIC_REG_MSG, *words(name(service)), 1, 1, GLOBAL,
                          address, 1, resend)
        self.becomes(0, gone)
        self.assertEqual(address, new())

    def test_what_a_short_outage_has_lost_is_told_again(self):
        for offering, listening in ((FIRST, SECOND), (SECOND, FIRST)):
            offerer, listener, address = self.process(offering), self.process(listening), offering << 16 | 0x700
            offerer("offer", f"former{offering}", 1, 1, GLOBAL, address)
            self.becomes([0, 1, address], listener, "find", f"former{offering}", 1, 1, GLOBAL)
            offerer("offer", f"new{offering}", 1, 1, GLOBAL, address)
            self.becomes([0, 1, address], listener, "find", f"new{offering}", 1, 1, GLOBAL)
            offerer("withdraw", f"new{offering}", 1, 1)
            self.becomes(NOT_FOUND, listener, "find", f"new{offering}", 1, 1, GLOBAL)
            door = f"{os.environ['QOX_SYSCOM_NET']}/{listening:x}.fffe"
            os.rename(door, f"{door}-")
            offerer("offer", f"new{offering}", 1, 1, GLOBAL, address)
            offerer("withdraw", f"former{offering}", 1, 1)
            offerer("offer", f"brief{offering}", 1, 1, GLOBAL, address)
            offerer("withdraw", f"brief{offering}", 1, 1)
            self.becomes(True, lambda: f"0x{AASYSMB_PUBL_CMD_MSG if offering == SECOND else AASYSMB_FWD_CMD_MSG:04x}"
                         in shell("dropped -c", offering))
            os.rename(f"{door}-", door)
            self.becomes([0, 1, address], listener, "find", f"new{offering}", 1, 1, GLOBAL)
            for gone in ("former", "brief"):
                self.becomes(NOT_FOUND, listener, "find", f"{gone}{offering}", 1, 1, GLOBAL)

    def test_a_service_stays_if_it_is_offered_again_right_after_its_withdrawal(self):
        offerer, listener, address = self.process(), self.process(SECOND), FIRST << 16 | 0x700
        for _ in range(500):
            offerer.start("offer", "again", 1, 1, GLOBAL, address)
            offerer.start("withdraw", "again", 1, 1)
        offerer.start("offer", "again", 1, 1, GLOBAL, address)
        self.assertEqual({0}, {word for _ in range(1001) for word in offerer.answer()})
        self.becomes([0, 1, address], listener, "find", "again", 1, 1, GLOBAL)

    def test_a_successor_keeps_what_was_withdrawn_before_it_during_an_outage(self):
        killed, neighbour, successor = (self.process(SECOND) for _ in range(3))
        listener, address, services = self.process(FIRST), SECOND << 16 | 0x700, ("by.itself", "in.its.name")
        take_over = lambda: [successor("offer", service, 1, 1, GLOBAL, address + 1) for service in services]
        for service in services:
            killed("offer", service, 1, 1, GLOBAL, address)
        self.becomes([0, 1, address], neighbour, "find", services[-1], 1, 1, GLOBAL)
        door = f"{os.environ['QOX_SYSCOM_NET']}/{FIRST:x}.fffe"
        os.rename(door, f"{door}-")
        killed("withdraw", services[0], 1, 1)
        killed.kill()
        neighbour("withdraw", services[1], 1, 1)
        take_over()
        os.rename(f"{door}-", door)
        self.becomes([[1], [1]], take_over)  # on a slow machine, the services can be offered only now
        for process in (neighbour, listener):
            for service in services:
                self.becomes([0, 1, address + 1], process, "find", service, 1, 1, GLOBAL)
        for service in services:
            self.assertEqual([0], successor("withdraw", service, 1, 1))
            self.becomes(NOT_FOUND, listener, "find", service, 1, 1, GLOBAL)

    def at_once(self, service, prepare, *calls):
        """Makes the calls while the master is halted, so that it forwards their messages only later. Returns the name of
        the service. On a busy machine, the node may notice the halt. Then this starts again, with another service."""
        master, names = daemon_of(NODES[FIRST]), (f"{service}.{i}" for i in itertools.count())

        def attempt():
            self.name = next(names)
            prepare(self.name)
            os.kill(master, signal.SIGSTOP)
            try:
                return [process(call, self.name, 1, 1, *words) for process, call, *words in calls]
            finally:
                os.kill(master, signal.SIGCONT)

        self.becomes([[0]] * len(calls), attempt)
        return self.name

    def test_if_two_processes_offer_a_service_at_once_it_is_there_until_both_are_gone(self):
        withdrawing, killed = self.process(SECOND), self.process(SECOND)
        own, others = SECOND << 16 | 0x700, SECOND << 16 | 0x701
        listeners = self.process(FIRST), self.process(SECOND)
        first, second = (self.at_once(service, lambda name: None, (withdrawing, "offer", GLOBAL, own),
                                      (killed, "offer", GLOBAL, others)) for service in ("first", "second"))
        self.assertEqual([0], withdrawing("withdraw", first, 1, 1))
        for listener in listeners:
            self.becomes([0, 1, others], listener, "find", first, 1, 1, GLOBAL)
        killed.kill()
        for listener in listeners:
            self.becomes(NOT_FOUND, listener, "find", first, 1, 1, GLOBAL)
            self.becomes([0, 1, own], listener, "find", second, 1, 1, GLOBAL)

    def test_if_another_process_withdraws_a_service_all_agree_though_it_was_just_offered_again(self):
        owner, other, listener = self.process(SECOND), self.process(SECOND), self.process(FIRST)
        address = SECOND << 16 | 0x700

        def offer(service):
            self.becomes([0], owner, "offer", service, 1, 1, GLOBAL, address)
            for process in other, listener:
                self.becomes([0, 1, address], process, "find", service, 1, 1, GLOBAL)

        service = self.at_once("asked", offer, (other, "withdraw"), (owner, "withdraw"), (owner, "offer", GLOBAL, address))
        offer("asked.last")
        self.becomes(1, lambda: len({tuple(process("find", service, 1, 1, GLOBAL)) for process in (owner, other, listener)}))

    def test_late_news_of_a_global_service_does_not_undo_that_it_became_local(self):
        killed, offerer, neighbour = (self.process(SECOND) for _ in range(3))
        listener, address, master = self.process(FIRST), SECOND << 16 | 0x700, daemon_of(NODES[FIRST])
        offerer("offer", "narrowed", 1, 1, GLOBAL, address)
        self.becomes([0, 1, address], neighbour, "find", "narrowed", 1, 1, GLOBAL)
        os.kill(master, signal.SIGSTOP)  # it forwards messages for all nodes only later
        offerer("withdraw", "narrowed", 1, 1)
        killed("offer", "of.a.killed", 1, 1, GLOBAL, address)
        killed.kill()
        for service in ("narrowed", "of.a.killed"):
            self.becomes([0], offerer, "offer", service, 1, 1, CE, address)
        os.kill(master, signal.SIGCONT)
        offerer("offer", "last", 1, 1, GLOBAL, address)
        for process in (listener, neighbour):
            self.becomes([0, 1, address], process, "find", "last", 1, 1, GLOBAL)
        for service in ("narrowed", "of.a.killed"):
            self.becomes([0, 1, address], neighbour, "find", service, 1, 1, CE)
            self.becomes(NOT_FOUND, listener, "find", service, 1, 1, GLOBAL)

    def test_a_withdrawal_on_another_node_leaves_this_nodes_own(self):
        offerer, neighbour, other = self.process(SECOND), self.process(SECOND), self.process(FIRST)
        address = SECOND << 16 | 0x700
        offerer("offer", "kept", 1, 1, CE, address)
        self.becomes([0, 1, address], neighbour, "find", "kept", 1, 1, CE)
        other("offer", "kept", 1, 1, GLOBAL, FIRST << 16 | 0x700)
        other("withdraw", "kept", 1, 1)
        other("offer", "mark", 1, 1, GLOBAL, FIRST << 16 | 0x700)
        self.becomes([0, 1, FIRST << 16 | 0x700], neighbour, "find", "mark", 1, 1, GLOBAL)
        self.becomes([0, 1, address], neighbour, "find", "kept", 1, 1, CE)
        known_after = self.forger("private")[1]
        shell(f"svc -r private 1 1 {EE} {address}", SECOND)
        same_id = daemon_of(NODES[SECOND])  # a process on the other node may have the same id
        self.assertEqual(address, known_after(FIRST << 16 | 0x700, AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, 0, 0, same_id))

    def test_a_node_whose_answer_was_lost_gets_the_changes_before_the_next(self):
        offerer, listener, address = self.process(FIRST), self.process(SECOND), FIRST << 16 | 0x700
        first, second = (f"{os.environ['QOX_SYSCOM_NET']}/{node:x}.fffe" for node in (FIRST, SECOND))
        lists = lambda: file(FIRST, "log").count("(node=0x1021 existed=Y removed=N")
        offerer("offer", "anew", 1, 1, GLOBAL, address)
        self.becomes([0, 1, address], listener, "find", "anew", 1, 1, GLOBAL)
        os.rename(first, f"{first}-")
        # The second node no longer reaches the master, but still gets its messages.
        self.becomes(NOT_FOUND, listener, "find", "anew", 1, 1, GLOBAL)
        offerer("withdraw", "anew", 1, 1)
        offerer("offer", "left", 1, 1, GLOBAL, address)
        self.becomes([0, 1, address], listener, "find", "left", 1, 1, GLOBAL)
        known = lists()
        os.rename(second, f"{second}-")
        os.rename(f"{first}-", first)
        self.becomes(True, lambda: lists() > known)
        offerer("offer", "anew", 1, 1, GLOBAL, address)
        offerer("withdraw", "left", 1, 1)
        os.rename(f"{second}-", second)
        self.becomes([0, 1, address], listener, "find", "anew", 1, 1, GLOBAL)
        self.becomes(NOT_FOUND, listener, "find", "left", 1, 1, GLOBAL)

    def test_services_that_end_during_an_outage_are_withdrawn_later(self):
        offerer, listener, address = self.process(FIRST), self.process(SECOND), FIRST << 16 | 0x700
        door = f"{os.environ['QOX_SYSCOM_NET']}/{FIRST:x}.fffe"
        offerer("offer", "early", 1, 1, GLOBAL, address)
        self.becomes([0, 1, address], listener, "find", "early", 1, 1, GLOBAL)
        os.rename(door, f"{door}-")
        # The second node no longer reaches the master, but still gets its messages.
        self.becomes(NOT_FOUND, listener, "find", "early", 1, 1, GLOBAL)
        offerer("offer", "ended", 1, 1, GLOBAL, address)
        self.becomes([0, 1, address], listener, "find", "ended", 1, 1, GLOBAL)
        self.restart(FIRST)  # the new daemon makes a new socket for the link
        os.remove(f"{door}-")
        self.becomes(NOT_FOUND, listener, "find", "ended", 1, 1, GLOBAL)

    def test_services_outlive_the_master_and_leave_with_their_node(self):
        address = SECOND << 16 | 0x700
        offerer = self.process(SECOND)
        offerer("offer", "lasting", 1, 1, GLOBAL, address)
        self.restart(FIRST)
        listener = self.process(FIRST)
        shell(f"svc -s lasting 1 1 {GLOBAL} {listener.address}")
        self.assertEqual(notification("lasting", 1, GLOBAL, address), listener.receive())
        self.becomes([0, 1, address], listener, "find", "lasting", 1, 1, GLOBAL)
        # The broker's list of nodes, without the second node.
        listener("send", FIRST << 16 | AACONFIG_SVC_REG_CPID, AASYSMB_GLOBAL_NODE_LIST_MSG, 1, FIRST)
        self.assertEqual(notification("lasting", 1), listener.receive())

    def test_when_a_process_asks_for_more_than_it_reads_the_pool_does_not_fill(self):
        offerer, asker = self.process(SECOND), self.process(SECOND)
        for i in range(2000):
            offerer("offer", f"many.{i}", 1, 1, CE, SECOND << 16 | 0x700)
        for _ in range(40):
            asker("send", SECOND << 16 | AACONFIG_SVC_REG_CPID, AACONFIG_SVC_REG_RESEND_PUBLIC_MSG)
        self.becomes([0, 1, SECOND << 16 | 0x700], self.process(SECOND), "find", "many.1999", 1, 1, CE)

    def test_the_command(self):
        self.process()
        for line, answer in (
                ("svc -r sh 1 2 1 0x10110777", "Service registered successful"),
                ("svc -r sh 1 2 1 0x10110778", "Service not registered, result = 1"),
                ("svc -r sh 1 3 4 0x10110778", "Service not registered, result = 1"),
                ("svc -r sh 1 2 1 0", "Wrong format of sicad parameter"),
                ("svc -r sh 1 2 1", "too few parameters!"),
                ("svc -tg sh 1 0x3FF 1 0", "Service registered with minor version 2 by sicad 0x10110777"),
                ("svc -l 0x10110777", "Service 'sh' registered with major version 1, minor version 2 and scope 1"),
                ("svc -ur sh 1 2", "Service unregistered successful"),
                ("svc -tg sh 1 2 1 150", "Service not registered, result = 3"),
                ("svc -us sh 1 2 1", "Service not subscribed, result = 1")):
            self.assertEqual(answer + "\r\n", shell(line), line)
        self.assertIn("Command: Get service\r\n", shell("svc -g"))

    def test_damaged_messages_disturb_no_service(self):
        here = self.process()
        self.assertEqual([0], self.process()("storm", 300))
        there = self.process(SECOND)
        self.assertEqual([0], there("master", 0x10013, 1234))
        self.becomes([1234], here, "value", 0x10013)
        there("offer", "after", 1, 1, GLOBAL, SECOND << 16 | 0x700)
        self.becomes([0, 1, SECOND << 16 | 0x700], here, "find", "after", 1, 1, GLOBAL)


run(nodes=2)
