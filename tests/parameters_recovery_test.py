"""R&D values on two nodes whose processes stall, are killed and start again. Every test has a domain of its own."""
import contextlib, os, re, signal, threading, time
from pathlib import Path

from support.config import (CURRENT, EVERYWHERE, FIRST, MASTER, NODES, ONE_RESET, PERSISTENT, SECOND, ConfigTest, Process,
                    file, key, shell, slaves_of)
from support.ids import *
from support.node import daemon_of, log, run, wait_for


def add_early_tag(node, name, kind, value):
    """Adds a tag for all processes that start from now on. Returns a function that removes it."""
    path = Path(NODES[node], "early.xml")
    early = path.read_text()
    path.write_text(early.replace("</config>", f'<tag name="{name}" type="{kind}">{value}</tag></config>'))
    return lambda: path.write_text(early)


def halt(process):
    process.process.send_signal(signal.SIGSTOP)
    os.waitpid(process.process.pid, os.WUNTRACED)  # until then, its other threads may still answer


class Slaves(ConfigTest):
    def test_a_stalled_slave_keeps_no_caller_waiting(self):
        stalled, asker = self.process(SECOND, 77), self.process(FIRST)
        halt(stalled)
        result = asker("master", key(77), 1)
        stalled.process.send_signal(signal.SIGCONT)
        self.assertEqual([10], result)
        self.assertEqual([0], asker("master", key(77), 2))
        self.becomes([2], stalled, "value", key(77))

    def test_a_killed_process_does_not_answer_for_its_node(self):
        here, killed, survivor = self.process(FIRST, 81), self.process(SECOND, 81), self.process(SECOND, 81)
        halt(killed)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 81, 2, 7))
        here.end()
        killed.kill()
        self.becomes(1, slaves_of, 81)
        self.assertEqual([0], survivor("change", SECOND, CURRENT | PERSISTENT, 81, 1, 4))
        self.assertEqual([0, 1, 10, 4, 0, 4, 5], survivor("changed", SECOND, 81)[:7])
        self.assertEqual([0], survivor("change", SECOND, CURRENT, 81, 2))
        self.becomes(True, lambda: "0x510002 = 7\n" in file(SECOND, "rom/swconfig.txt"))
        self.assertEqual([0], survivor("value", key(81, 2)))  # the node's own choice stays

    def test_a_process_that_leaves_a_domain_and_ends_passes_its_unwritten_values_on(self):
        restore, slave = add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x709), SECOND << 16 | 0x709
        here, leaving = self.process(FIRST, 60), self.process(SECOND, 60)
        restore()
        self.process(SECOND, 60)
        halt(leaving)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 60, 2, 7))
        here("forge", slave, MASTER, AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG, slave, 60)
        self.becomes(2, slaves_of, 60)
        leaving.kill()
        self.becomes(True, lambda: "0x3c0002 = 7\n" in file(SECOND, "rom/swconfig.txt"))

    def test_the_next_owner_of_an_address_does_not_get_its_domains(self):
        asker = self.process(FIRST)
        # Registers a domain for this address, as if a killed process had used it.
        asker("send", MASTER, AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG, SECOND << 16 | 0x700, 85, 11, 1, 0, 4, 0, 0, 0, 0)
        self.assertEqual([AACONFIG_RAD_DOMAIN_REGISTER_RSP_MSG, 0, 85, 0], asker.receive()[:4])
        self.addCleanup(add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x700))
        self.process(SECOND, 86)
        self.assertEqual([0, 1], [slaves_of(85), slaves_of(86)])

    def test_processes_that_die_with_their_daemon_are_forgotten(self):
        self.process(FIRST, 87)
        killed = [self.process(SECOND, 87) for _ in range(2)]
        os.kill(daemon_of(NODES[SECOND]), signal.SIGSTOP)  # the daemon cannot notice that the processes end
        for process in killed:
            process.kill()
        self.restart(SECOND)
        self.becomes(1, slaves_of, 87)

    def test_what_changes_while_the_link_is_cut_arrives_later(self):
        here, there = self.process(FIRST, 89), self.process(SECOND, 89)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 89, 2, 5))
        self.becomes([5], there, "value", key(89, 2))
        for process in (here, there):
            self.assertEqual([0], process("array", 90, 6000))  # too many values for one message
            self.becomes([1], process, "synched", 90)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 90, 5999, 5))
        self.becomes([5], there, "value", key(90, 5999))
        door = f"{os.environ['QOX_SYSCOM_NET']}/{SECOND:x}.fffe"
        os.rename(door, f"{door}-")
        results = here("master", key(89, 1), 6) + here("change", EVERYWHERE, CURRENT, 89, 2)
        results += here("change", EVERYWHERE, CURRENT, 89, 3, 8) + here("change", EVERYWHERE, CURRENT, 90)
        results += here("change", EVERYWHERE, CURRENT | PERSISTENT, 89, 0, 4)
        os.rename(f"{door}-", door)
        self.assertEqual([0] * 5, results)
        here("change", SECOND, CURRENT, 89, 3, 7)  # newer than the lost value
        self.becomes([[6], [0], [7]], lambda: [there("value", key(89, index)) for index in (1, 2, 3)])
        self.becomes([0], there, "value", key(90, 5999))
        self.becomes(True, lambda: "0x590000 = 4\n" in file(SECOND, "rom/swconfig.txt"))

    def test_restored_defaults_arrive_later_even_if_the_node_was_given_up(self):
        here, there = self.process(FIRST, 75), self.process(SECOND, 75)
        for index in (1, 2):
            self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 75, index, 5))
            self.becomes([5], there, "value", key(75, index))
        first, second = (f"{os.environ['QOX_SYSCOM_NET']}/{node:x}.fffe" for node in NODES)
        for door in (first, second):
            os.rename(door, f"{door}-")
        results = here("change", EVERYWHERE, CURRENT, 75, 1)
        self.becomes([0], there, "synched", 75)
        os.rename(f"{first}-", first)
        time.sleep(3)  # the other node registers again, and does not get the answer
        results += here("change", EVERYWHERE, CURRENT, 75, 2)
        os.rename(f"{second}-", second)
        self.assertEqual([0, 0], results)
        self.becomes([[10], [0]], lambda: [there("value", key(75, index)) for index in (1, 2)])

    def test_late_answers_do_not_hide_that_a_newer_change_was_lost(self):
        self.addCleanup(add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x706))
        here, there = self.process(FIRST, 79), self.process(SECOND, 79)
        door = f"{os.environ['QOX_SYSCOM_NET']}/{SECOND:x}.fffe"
        halt(there)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 79, 2, 5))
        time.sleep(6)  # the stall itself; meanwhile, the master sends the value again
        os.rename(door, f"{door}-")
        # A late answer to the first of two requests.
        here("forge", SECOND << 16 | 0x706, MASTER, AACONFIG_RAD_SET_PARAMS_RESP_MSG, 79, 0)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 79, 2, 7))
        there.process.send_signal(signal.SIGCONT)
        self.becomes([5], there, "value", key(79, 2))
        os.rename(f"{door}-", door)
        self.becomes([7], there, "value", key(79, 2))

    def test_no_answer_after_the_end_of_its_call_hides_a_lost_change(self):
        here, there = self.process(FIRST), self.process(SECOND, 83)
        door = f"{os.environ['QOX_SYSCOM_NET']}/{SECOND:x}.fffe"
        halt(there)
        self.assertEqual([10], here("change", EVERYWHERE, CURRENT, 83, 2, 5))
        os.rename(door, f"{door}-")
        here.start("change", EVERYWHERE, CURRENT, 83, 2, 7)
        self.becomes(True, lambda: f"  0x{AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG:04x}  " in shell("dropped -c"))
        there.process.send_signal(signal.SIGCONT)
        here.answer()
        os.rename(f"{door}-", door)
        self.becomes([7], there, "value", key(83, 2))

    def test_answers_from_before_a_registration_do_not_hide_a_lost_change(self):
        self.addCleanup(add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x707))
        here, there, slave = self.process(FIRST, 74), self.process(SECOND, 74), SECOND << 16 | 0x707
        door = f"{os.environ['QOX_SYSCOM_NET']}/{SECOND:x}.fffe"
        halt(there)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 74, 2, 5))
        here("forge", slave, MASTER, AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG, slave, 74, 11, 1, 0, 4, 0, 0, 0, 0)
        here("read", EVERYWHERE, 74)  # the master answers this after the registration
        os.rename(door, f"{door}-")
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 74, 2, 7))
        there.process.send_signal(signal.SIGCONT)
        self.becomes([5], there, "value", key(74, 2))
        os.rename(f"{door}-", door)
        self.becomes([7], there, "value", key(74, 2))

    def test_a_late_answer_does_not_hide_that_a_newer_value_was_not_stored(self):
        restore = add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x708)
        here, other, there, master = self.process(FIRST, 72), self.process(FIRST), self.process(SECOND, 72), daemon_of(NODES[FIRST])
        restore()
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 72, 2, 5))
        self.becomes(True, lambda: "0x480002 = 5\n" in file(SECOND, "rom/swconfig.txt"))
        halt(there)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 72, 2, 5))
        os.kill(master, signal.SIGSTOP)
        here.start("change", EVERYWHERE, CURRENT | PERSISTENT, 72, 2, 7)
        time.sleep(0.5)  # until the master has this request
        other("forge", SECOND << 16 | 0x708, MASTER, AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG, 72, 0)  # to the request before
        os.kill(master, signal.SIGCONT)
        self.assertEqual([0], here.answer())
        there.kill()
        self.process(SECOND, 72)
        self.becomes(True, lambda: "0x480002 = 7\n" in file(SECOND, "rom/swconfig.txt"))

    def test_a_slave_registers_though_messages_get_lost(self):
        there = self.process(SECOND)
        self.addCleanup(add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x701))
        orphan, slave = self.process(SECOND), SECOND << 16 | 0x701
        refused = lambda: f"  0x{AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG:04x}  " in shell("dropped -c", SECOND)
        door = f"{os.environ['QOX_SYSCOM_NET']}/{FIRST:x}.fffe"
        os.rename(door, f"{door}-")
        try:
            there("domain", 91, 4)
            self.becomes(True, refused)
        finally:
            os.rename(f"{door}-", door)
        orphan("forge", slave, slave, AACONFIG_RAD_MASTER_IND_MSG)  # makes it forget its master
        orphan("domain", 92, 4)
        self.becomes([1], there, "synched", 91)
        self.becomes([1], orphan, "synched", 92)

    def test_registrations_do_not_fill_the_pool_while_the_master_stalls(self):
        process, daemon = self.process(), daemon_of(NODES[FIRST])
        os.kill(daemon, signal.SIGSTOP)
        try:
            for domain in range(93, 98):
                process("array", domain, 6000)
            used, = process("pool")
            time.sleep(11)  # the stall itself
            self.assertLess(process("pool")[0], used + 5)
        finally:
            os.kill(daemon, signal.SIGCONT)

    def test_a_node_that_was_off_takes_over_what_it_has_missed(self):
        here, there = self.process(FIRST, 88), self.process(SECOND, 88)
        for node, index, value in ((EVERYWHERE, 1, 5), (EVERYWHERE, 2, 5), (EVERYWHERE, 3, 5), (SECOND, 3, 7)):
            self.assertEqual([0], there("change", node, CURRENT | PERSISTENT, 88, index, value))
        self.assertIn("0x580001 = 5\n0x580002 = 5\n0x580003 = 5\n", file(SECOND, "rom/swconfig.txt"))
        there.end()
        self.restart(SECOND, lambda: self.assertEqual([[0]] * 3, [
            here("change", EVERYWHERE, CURRENT | PERSISTENT, 88, *value) for value in ((1, 9), (2,), (3, 9))]))
        there = self.process(SECOND, 88)
        self.becomes([[9], [0], [9]], lambda: [there("value", key(88, index)) for index in (1, 2, 3)])
        self.becomes(["0x580001 = 9", "0x580003 = 9"], lambda: [
            line for line in file(SECOND, "rom/swconfig.txt").splitlines() if line.startswith("0x58")])

    def test_a_node_gets_what_was_stored_although_all_processes_that_knew_it_have_ended(self):
        here, there = self.process(FIRST), self.process(SECOND)
        self.assertEqual([0], here("array", 69, 6000))  # too many values for one message
        self.becomes([1], here, "synched", 69)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 69, 5999, 5))
        here.end()
        self.assertEqual([0], there("array", 69, 6000))
        self.becomes(True, lambda: "0x45176f = 5\n" in file(SECOND, "rom/swconfig.txt"))

    def test_a_process_gets_what_changed_although_all_others_have_ended(self):
        here, there = self.process(FIRST, 59), self.process(SECOND, 59)
        for index in (2, 3):
            self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 59, index, 5))
        self.becomes(True, lambda: "0x3b0003 = 5\n" in file(SECOND, "rom/swconfig.txt"))
        there.end()
        self.becomes(1, slaves_of, 59)
        for change in ((2, 7), (3,)):
            self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 59, *change))
        here.end()
        late, there = self.process(SECOND), self.process(SECOND, 59)  # they have read the old lines
        self.becomes([[7], [0]], lambda: [there("value", key(59, index)) for index in (2, 3)])
        there("read", SECOND, 59)  # it answers the master's changes first
        late("domain", 59, 4)
        self.becomes([[7], [0]], lambda: [late("value", key(59, index)) for index in (2, 3)])

    def test_a_line_that_changes_before_the_registration_applies(self):
        path = Path(NODES[SECOND], "rom/swconfig.txt")
        lines = file(SECOND, "rom/swconfig.txt")
        path.write_text(lines + "0x390002 = 5\n")
        late = self.process(SECOND)
        path.write_text(lines + "0x390002 = 7\n")
        late("domain", 57, 4)
        self.becomes([1], late, "synched", 57)
        self.assertEqual([7], late("value", key(57, 2)))

    def test_a_node_keeps_its_own_value_though_its_last_process_starts_again(self):
        here, there, stalled = self.process(FIRST, 55), self.process(SECOND, 56), self.process(SECOND, 55)
        halt(stalled)  # because of its missing answer, the master can't tell what its node has got
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 55, 2, 5))
        for node, value in ((EVERYWHERE, 5), (SECOND, 7)):
            self.assertEqual([0], there("change", node, CURRENT | PERSISTENT, 56, 2, value))
        there.end()
        self.becomes(0, slaves_of, 56)
        there = self.process(SECOND, 56)
        there("read", SECOND, 56)  # it answers the master's changes first
        result = there("value", key(56, 2))
        stalled.process.send_signal(signal.SIGCONT)
        self.assertEqual([7], result)

    def test_a_restored_value_does_not_return_with_a_domain_that_is_registered_later(self):
        here, there = self.process(FIRST, 73), self.process(SECOND, 73)
        for index in (2, 3):
            self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 73, index, 5))
        self.becomes(True, lambda: "0x490003 = 5\n" in file(SECOND, "rom/swconfig.txt"))
        late = [self.process(node) for node in NODES]  # they have read the lines
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 73))
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT, 73, 3, 5))
        self.becomes(False, lambda: "0x49" in file(SECOND, "rom/swconfig.txt"))
        there("read", SECOND, 73)  # it answers the master's changes first
        for process, node in zip(late, NODES):
            Path(NODES[node], "rom/own.txt").write_text("0x490001 = 7\n")
            process("load", "/rom/own.txt")
            process("domain", 73, 4)
            self.becomes([1], process, "synched", 73)
            self.becomes([[7], [0], [5]], lambda: [process("value", key(73, index)) for index in (1, 2, 3)])

    def test_a_line_that_was_written_by_hand_stays(self):
        here, path = self.process(FIRST, 78), Path(NODES[SECOND], "rom/swconfig.txt")
        lines = "0x1000a = 7 # by hand\n0x4e0001 = 7\n0x4e0002 = 7\n"
        # Before the line is written, the parameter is set for all nodes. In the second round, it is restored for all nodes.
        for value in ((5,), ()):
            there = self.process(SECOND, 78)
            self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 78, 2, *value))
            self.becomes(bool(value), lambda: "0x4e0002" in path.read_text())
            time.sleep(6)  # changes of the last seconds before the end arrive again, and replace the line
            there.end()
            self.restart(SECOND, lambda: path.write_text(lines))
            self.restart(SECOND)
            there = self.process(SECOND, 78)
            self.assertEqual([[7], [7]], [there("value", own) for own in (0x1000a, key(78))])
            self.assertEqual(lines, path.read_text())
            there.end()
        difference = "Node 0x1021 has 0x7 in its files for R&D parameter 0x4E0001, and the master has 0xA"
        self.assertTrue(difference in log(NODES[FIRST]))

        there = self.process(SECOND, 78)
        here.end()
        self.restart(FIRST)  # the master's file has none of these lines
        self.becomes(1, slaves_of, 78)
        self.assertEqual(([7], lines), (there("value", key(78, 2)), path.read_text()))

    def test_a_slave_that_has_lost_its_master_still_stores_for_all_nodes(self):
        self.addCleanup(add_early_tag(SECOND, "qox.service.aaconfig.rad.slave.cpid", "u16", 0x705))
        here, there, slave = self.process(FIRST), self.process(SECOND, 76), SECOND << 16 | 0x705
        there("forge", slave, slave, AACONFIG_RAD_MASTER_IND_MSG)
        self.becomes([0], there, "synched", 76)
        self.assertIn("written succesfully", shell(f"rad -mpw {key(76)} 5"))
        self.assertNotIn("0x4c0001", file(SECOND, "rom/swconfig_local.txt"))
        self.assertIn("0x4c0001 = 5\n", file(SECOND, "rom/swconfig.txt"))


class Master(ConfigTest):
    def test_the_shell_waits_for_it_after_a_start(self):
        answers = []

        def first_answer():
            with contextlib.suppress(ConnectionRefusedError):
                began = time.monotonic()
                answer = shell("rad -mw 0x10013 1")
                has_waited = time.monotonic() - began > 4.9  # long enough, but this machine is too busy
                return answer if "not a valid command" not in answer and not has_waited else None

        operator = threading.Thread(target=lambda: answers.append(wait_for(first_answer)))
        self.restart(FIRST, operator.start)
        operator.join()
        self.assertEqual(["[0x10013] 'AaProdTest' = 0x1 (1) written succesfully for domain 1\r\n"], answers)

    def test_values_last_as_long_as_requested(self):
        here, there = self.process(FIRST, 72), self.process(SECOND, 72)
        for mask, index in ((CURRENT, 0), (PERSISTENT, 2), (ONE_RESET, 3)):
            self.assertEqual([0], there("change", EVERYWHERE, mask, 72, index, 88))
        self.assertEqual([0], here("value", key(72, 2)))
        for node in NODES:
            self.becomes(True, lambda: "0x480002 = 88\n" in file(node, "rom/swconfig.txt"))
            self.becomes("0x480003 = 88\n", file, node, "rom/swconfig_oneshot.txt")
        there("leave", 72)
        for one_shot in (88, 0):
            here.end()
            self.restart(FIRST)
            here = self.process(FIRST, 72)
            self.assertEqual([[0], [88], [one_shot]], [here("value", key(72, index)) for index in (0, 2, 3)])

        # Processes that were running before the new master have the same values as the master.
        self.becomes(4, slaves_of, 1)
        self.assertEqual([0], here("master", 0x10013, 4))
        self.becomes([4], there, "value", 0x10013)
        self.assertEqual([0], here("change", EVERYWHERE, 7, 72))
        self.assertNotIn("0x48", file(FIRST, "rom/swconfig.txt"))
        here.end()
        self.assertEqual([0], self.process(FIRST, 72)("value", key(72, 2)))

    def test_restored_defaults_of_all_domains_outlast_an_application(self):
        here = self.process(FIRST, 71)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 71, 2, 5))
        here.end()
        self.restart(FIRST)  # the new master reads the value from its file
        here = self.process(FIRST, 71)
        self.assertEqual([[5], [0]], [here("value", key(71, 2)), here("change", EVERYWHERE, CURRENT | PERSISTENT)])
        here.end()
        self.assertEqual([0], self.process(FIRST, 71)("value", key(71, 2)))

    def test_a_value_that_is_no_longer_stored_stays_until_the_next_start(self):
        here = self.process(FIRST, 58)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 58, 2, 5))
        here.end()
        self.restart(FIRST)  # the new master reads the value from its file
        here, late = self.process(FIRST, 58), self.process(FIRST)
        self.assertEqual([0], here("change", EVERYWHERE, PERSISTENT, 58, 2))
        late("domain", 58, 4)
        self.becomes([1], late, "synched", 58)
        self.assertEqual([[5], [5]], [process("value", key(58, 2)) for process in (here, late)])

    def test_a_disabled_master_starts_when_one_is_announced(self):
        undo = add_early_tag(FIRST, "qox.service.aaconfig.rad.master.disabled", "u32", 1)
        self.restart(FIRST)
        undo()
        asker = Process([f"{NODES[FIRST]}/enter"])
        self.addCleanup(asker.end)

        def announced():
            return (asker("send", MASTER, AACONFIG_RAD_MASTER_IND_MSG) +
                    asker("send", MASTER, AACONFIG_RAD_MASTER_IND_REQ_MSG) + asker("receive", 100))

        self.becomes([AACONFIG_RAD_MASTER_IND_MSG, 0], announced)
        self.assertEqual([10], asker("master", 0x10013, 1))
        asker("forge", SECOND << 16 | AACONFIG_RAD_MASTER_CPID, MASTER, AACONFIG_RAD_MASTER_IND_MSG)
        self.becomes([1], asker, "synched", 1)
        self.assertEqual([0], asker("master", 0x10013, 1))
        self.becomes(3, slaves_of, 1)


run(nodes=2)
