"""R&D values among the processes of two nodes. Every test has a domain of its own."""
import contextlib, os, subprocess, sys
from pathlib import Path

from support.config import (CURRENT, EVERYWHERE, FIRST, MASTER, NODES, ONE_RESET, PERSISTENT, SECOND, SLAVE, ConfigTest, file,
                    key, shell, slaves_of)
from support.ids import *
from support.node import log, run
from support.snapshot import snapshot


class Values(ConfigTest):
    def test_a_value_reaches_every_process_and_later_ones(self):
        here, there = self.process(FIRST, 70), self.process(SECOND, 70)
        there("watch", key(70))
        for value, setter in ((77, here), (78, there)):
            self.assertEqual([0], setter("master", key(70), value))
            self.becomes([value], here, "value", key(70))
            self.assertEqual([AACONFIG_RAD_CHANGE_NOTIF_MSG, 0, key(70), value], there.receive())
        self.assertEqual([0, 1, 10, 78, 0, 0, CURRENT], there("changed", EVERYWHERE, 70))
        self.assertEqual([5], here("master", key(70, 4), 1))
        later = self.process(SECOND, 70)
        self.assertEqual([78], later("value", key(70)))
        self.assertEqual(3, slaves_of(70))

        # Neither a node without the domain nor a killed process prevents others from setting values.
        later.end()
        here.kill()
        self.becomes(1, slaves_of, 70)
        self.assertEqual([0], there("change", EVERYWHERE, CURRENT, 70, 1))
        self.assertEqual([10], there("value", key(70)))
        there("leave", 70)
        self.becomes([0], there, "synched", 70)
        self.assertEqual([10], there("read", EVERYWHERE, 70))

    def test_values_of_one_node(self):
        here, writer, other = self.process(FIRST, 71), self.process(SECOND, 71), self.process(SECOND, 71)
        self.assertEqual([0], here("change", SECOND, CURRENT | PERSISTENT, 71, 2, 5))
        self.assertIn("0x470002 = 5\n", file(SECOND, "rom/swconfig_local.txt"))
        for process in (writer, other):
            self.becomes([5], process, "value", key(71, 2))
            self.assertEqual([0, 2, 0, 5, 0, 5, 5, 1, 10, 10, 0, 0, 0], process("read", SECOND, 71, 2, 1))
        self.assertEqual([0, 2, 0, 5, 0, 5, 5], here("read", SECOND, 71, 2))
        self.assertEqual(([0], [0]), (here("value", key(71, 2)), here("changed", EVERYWHERE, 71)))
        self.assertEqual([0], here("change", SECOND, 7, 71))
        self.assertNotIn("0x47", file(SECOND, "rom/swconfig_local.txt"))
        self.becomes([0], other, "value", key(71, 2))

    def test_a_persistent_value_outlasts_its_domain(self):
        here = self.process(FIRST, 73)
        self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 73, 1, 6))
        here.end()
        self.assertEqual([6], self.process(SECOND, 73)("value", key(73)))

    def test_a_newer_version_of_a_program_adds_parameters(self):
        old = self.process(SECOND, 72)
        self.assertEqual([0], old("master", key(72), 5))
        self.process(FIRST, 72, 6).end()
        self.assertEqual([0], old("change", EVERYWHERE, CURRENT | PERSISTENT, 72, 5, 7))  # only the old version answers
        new = self.process(FIRST, 72, 6)
        self.assertEqual([[5], [7]], [new("value", key(72, index)) for index in (1, 5)])
        for process in (old, new):
            process.end()
        self.process(SECOND, 72)
        new = self.process(SECOND, 72, 6)
        self.assertEqual([0, 5, 0, 7, 0, 7, 5], new("read", EVERYWHERE, 72, 5))  # the master's file has this value

    def test_several_at_once_lose_nothing(self):
        processes = [self.process(node, 74, 40) for node in (FIRST, FIRST, SECOND, SECOND)]
        for index in range(40):
            processes[index % 4].start("change", (EVERYWHERE, SECOND)[index % 3 == 0], 5, 74, index, 100 + index)
        for index in range(40):
            self.assertEqual([0], processes[index % 4].answer())
        for index in range(40):
            stored = file(SECOND, "rom/swconfig_local.txt") if index % 3 == 0 else file(FIRST, "rom/swconfig.txt")
            self.assertIn(f"{key(74, index):#x} = {100 + index}\n", stored)
            self.becomes([100 + index], processes[3], "value", key(74, index))

    def test_a_domain_that_fits_into_no_message(self):
        here = self.process(FIRST)
        self.assertEqual([0], here("array", 82, 6000))
        self.becomes([1], here, "synched", 82)
        for index in (2723, 2724, 5999):
            self.assertEqual([0], here("change", EVERYWHERE, CURRENT | PERSISTENT, 82, index, 7))
        self.assertEqual([[0], [5]], [here("master", key(82, index), 8) for index in (5998, 6000)])
        self.becomes([8], here, "value", key(82, 5998))
        here("leave", 82)
        there = self.process(SECOND)
        there("array", 82, 6000)
        self.becomes([1], there, "synched", 82)
        self.assertEqual([[7], [7], [7], [0]], [there("value", key(82, index)) for index in (2723, 2724, 5999, 5998)])

    def test_a_node_is_notified_of_its_master(self):
        asker = self.process(SECOND)
        asker("send", SECOND << 16 | AACONFIG_CONFIGURE_CPID, AACONFIG_SET_MASTERNID_REQ_MSG)
        asker("send", SECOND << 16 | AACONFIG_CONFIGURE_CPID, AACONFIG_SET_MASTERNID_REQ_MSG, 0x70000 | FIRST)
        self.assertEqual([AACONFIG_SET_MASTERNID_RESP_MSG, 0, 0, 0x70000 | FIRST], asker.receive())
        self.assertIn("1011", shell("tag -1r qox.service.aasyscom.masternid", SECOND))

    def test_a_snapshot_shows_what_was_changed(self):
        self.assertEqual([0], self.process(FIRST, 83)("master", key(83), 77))
        self.assertIn("succesfully", shell("rad -mw 0x530002 5"))
        files = snapshot("*Rad*", "AaShellrad*")
        self.assertRegex(files["NonDefaultRadMasterParams.log"],
                         rb"(?s)^Timestamp <.*\n\[0x530001\] \(5439489\) Default val = 0xA \(10\); Current val = 0x4D ")
        self.assertRegex(files["AaConfigRadMasterHistory.log"],
                         rb"domain 0x53, from SIC .* dynamic: .*\n.*\[0x530001\] \(0xA\) -> \(0x4D\)\s+.*Status: SUCCESS")
        self.assertIn(b"rad -mw 0x530002 5", files["AaShellradCommandHistory.log"])

    def test_a_read_is_whole_while_values_change(self):
        self.assertEqual([0], self.process(FIRST, 75, 2000)("race", 75, 100))


class Failures(ConfigTest):
    def test_a_file_that_cannot_be_written_is_a_failure(self):
        first, second = self.process(FIRST, 76), self.process(FIRST, 76)
        for node, path in ((FIRST, "rpram/swconfig_local_oneshot.txt"), (EVERYWHERE, "rom/swconfig_oneshot.txt")):
            os.mkdir(f"{NODES[FIRST]}/{path}")
            results = [first("change", node, CURRENT | ONE_RESET, 76, 1, 3) for _ in range(10)]
            os.rmdir(f"{NODES[FIRST]}/{path}")
            self.assertEqual([[10]] * 10, results)
        first("readonly", 1)
        self.becomes(True, lambda: "= 0x00000001" in shell("tag -2r sys.fs.persistent.read.only"))
        answer = shell("rad -pw 0x10013 2")
        first("readonly", 0)
        self.assertEqual("Changing parameter failed\r\n", answer)
        self.becomes([2], second, "value", 0x10013)

    def test_a_full_volume_keeps_the_old_files(self):
        here, rom = self.process(FIRST, 84), f"{NODES[FIRST]}/rom"
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=256k", "small", rom], check=True)
        self.addCleanup(subprocess.run, ["umount", "-l", rom], check=True)
        for node, index in ((EVERYWHERE, 1), (EVERYWHERE, 2), (FIRST, 1), (FIRST, 2)):
            self.assertEqual([0], here("change", node, PERSISTENT, 84, index, 3))
        with contextlib.suppress(OSError):
            Path(rom, "filler").write_bytes(bytes(1 << 19))
        for node, name in ((EVERYWHERE, "swconfig.txt"), (FIRST, "swconfig_local.txt")):
            self.assertEqual([[10], [10]], [here("change", node, PERSISTENT, 84, 1, *value) for value in ([4], [])])
            self.assertEqual("0x540001 = 3\n0x540002 = 3\n", file(FIRST, f"rom/{name}"))
        self.assertEqual(["filler", "swconfig.txt", "swconfig_local.txt"], sorted(os.listdir(rom)))
        os.remove(f"{rom}/filler")
        self.assertEqual([0], here("change", EVERYWHERE, PERSISTENT, 84, 1))
        self.assertEqual("0x540002 = 3\n", file(FIRST, "rom/swconfig.txt"))

    def test_a_slave_that_does_not_read_does_not_fill_the_pool(self):
        setter, silent = self.process(FIRST, 86), self.process(FIRST)
        silent("send", MASTER, AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG, 86, 11)
        refused = next(value for value in range(1, 1000) if setter("master", key(86), value) == [10])
        self.assertGreater(refused, 400)
        silent.end()
        self.assertEqual([0], setter("master", key(86), 1))

    def test_wrong_requests_get_their_status(self):
        asker = self.process(FIRST, 78)
        for words, result in (((EVERYWHERE, 0, 78), 1), ((EVERYWHERE, 8), 1), ((EVERYWHERE, 1, 105), 1),
                              ((EVERYWHERE, 1, 99), 10), ((EVERYWHERE, 1, 78, 4, 1), 10), ((0x1031, 1, 78), 10),
                              ((FIRST, 5, 78, 0x10001, 1), 10)):
            self.assertEqual([result], asker("change", *words), words)
        empty = [78, 0] + [0] * 6
        for receiver, id, payload, answer in (
                (MASTER, AACONFIG_RAD_SET_PARAMS_REQ_MSG, (78, 7, 1, 1, 4, 1), [78, 3]),
                (MASTER, AACONFIG_RAD_SET_PARAMS_REQ_MSG, (78, 1, 2, 1, 4, 1), [78, 3]),
                (SLAVE, AACONFIG_RAD_SET_PARAMS_REQ_MSG, (78, 1, 2, 1, 4, 1), [78, 3]),
                (MASTER, AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG, (1, 1, 2, 0, 78, 2, 1, 4, 1), [78, 3]),
                (SLAVE, AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG, (3, 1, 1, AASYSCOM_NODE_LOCAL, 1, 0), [1, 3]),
                (MASTER, AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, (2, 0, 78, 2, 1), empty),
                (MASTER, AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, (2, 0, 78, 1, 4), empty),
                (SLAVE, AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, (1, FIRST, 78, 0, 0), empty),
                (MASTER, AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG, (SLAVE, 79, 11, 2, 0, 4, 0, 0, 0, 0), [79, 1, 1, 0, 0, 0, 0]),
                (MASTER, AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG, (MASTER, 79, 11, 1, 0, 4, 0, 0, 0, 0), [79, 1, 1, 0, 0, 0, 0]),
                (SLAVE, AACONFIG_RAD_GET_PARAMS_REQ_MSG, (0x10001,), [0x10001, 0])):
            asker("send", receiver, id, *payload)
            self.assertEqual([id + 1, 0, *answer], asker.receive(), (hex(id), payload))
        self.assertEqual([10], asker("value", key(78)))

    def test_a_request_without_a_payload_is_only_reported(self):
        asker = self.process(FIRST)
        for receiver, id, report in (
                (SLAVE, AACONFIG_RAD_SET_PARAMS_REQ_MSG, "handleSetRDParamsReq: payLoad error in request message"),
                (SLAVE, AACONFIG_RAD_GET_PARAMS_REQ_MSG, "handleGetRDParamsReq: payLoad error in request message"),
                (SLAVE, AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, "handleExtGetRDParamsReq: payload error in request message"),
                (SLAVE, AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG,
                 "handleNonDefGetRDParamsReq: payload error in request message"),
                (SLAVE, AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG, "handleExtSetRDParamsReq: Failed to get EXT_SET_REQ_MSG payload"),
                (SLAVE, AACONFIG_RAD_DOMAIN_UNREGISTER_RSP_MSG, "handleDomainUnRegisterRsp: payload is NULL"),
                (FIRST << 16 | AACONFIG_SVC_REG_CPID, AACONFIG_SVC_GET_SERVICE_REQ_MSG, "handleSvcGetReq: payload error")):
            asker("send", receiver, id)
            self.becomes(True, lambda: report in log(NODES[FIRST]))
        asker("send", SLAVE, AACONFIG_RAD_GET_PARAMS_REQ_MSG, 0x10001)
        self.assertEqual([AACONFIG_RAD_GET_PARAMS_RESP_MSG, 0, 0x10001, 0], asker.receive())

    def test_a_slave_that_registers_without_values_is_asked_for_them_and_updated(self):
        self.assertEqual([0], self.process(FIRST, 80)("master", key(80, 3), 9))
        slave = self.process()
        slave("send", MASTER, AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG, 80, 11)
        self.assertEqual([AACONFIG_RAD_GET_PARAMS_REQ_MSG, 0, 80], slave.receive())
        slave("send", MASTER, AACONFIG_RAD_GET_PARAMS_RESP_MSG, 80, 1, 0, 4, 0)
        self.assertEqual([AACONFIG_RAD_SET_PARAMS_REQ_MSG, 0, 80, 1, 1, 3, 4, 9], slave.receive())


class Shell(ConfigTest):
    def test_the_command(self):
        here, there = self.process(FIRST), self.process(SECOND)
        written = "[0x10013] 'AaProdTest' = 0x{0:X} ({0}) written succesfully for domain 1\r\n".format
        self.assertEqual(written(19), shell("rad -mpw 0x10013 19", SECOND))
        self.assertIn("0x10013 = 19\n", file(FIRST, "rom/swconfig.txt"))
        self.becomes([19], there, "value", 0x10013)
        self.becomes([19], here, "value", 0x10013)
        self.assertEqual(written(77), shell(f"rad -xnw {SECOND} QOX/AaProdTest 77"))
        self.becomes([77], there, "value", 0x10013)
        self.assertEqual([19], here("value", 0x10013))
        for line, answer in (
                (f"rad -cxr {SECOND} 1 77", "[0x10013] (65555) 'AaProdTest' = 0x4D (77)"),
                ("rad -mnsr prodtestcbist", "[0x10014] 'AaProdTestCBist' = 0x0"),
                ("rad -mbnr QOX 19", ""),
                ("rad -r 99", "No parameter found for domain 99"),
                ("rad -nw QOX/none 1", "No matching QOX/none found"),
                ("rad -w 0x690000 1", "Given domain id 105 is out of <0, 105) range"),
                ("rad -w 1 2x", "Given value 2x is not in decimal, hexadecimal and octal format"),
                ("rad -mx", "Use either 'node' or 'master' option"),
                ("rad -xa", "'node' option not allowed in this context"),
                ("rad -d", "Currently registered domains:\r\n[1] 'QOX'\r\n[35] 'EXTLOG'\r\n[63] 'QOX'")):
            self.assertEqual(answer and answer + "\r\n", shell(line), line)
        self.assertIn("Usage:   rad -r [domain] [value]\r\n", shell("rad -r"))
        self.assertIn("Usage:   rad -w [parameter] [value]\r\n", shell("rad -wp 0x10013 2"))
        self.assertIn("[0x10013] Default val = 0x0; Current val = 0x13\r\n", shell("rad -u"))
        self.assertIn("Domain 'QOX' (id=63) Parameters:\r\n", shell("rad -ma"))
        self.assertEqual("Restoring parameters done succesfully\r\n", shell("rad -mf"))
        self.becomes([0], there, "value", 0x10013)
        for node in NODES:
            self.becomes("", file, node, "rom/swconfig.txt")


os.environ["QOX_SETTINGS"] = " ".join(f"qox.service.aaconfig.rad.{log}.log.size=100000"
                                      for log in ("master.change", "shell.change", "nondefault"))
run(nodes=2)
