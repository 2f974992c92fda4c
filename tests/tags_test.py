"""Public tags, tag requests and R&D notifications between the processes of a node."""
import os, socket, struct, unittest

from support.ids import *
from support.node import Application, run

GET, SET, DELETE = AACONFIG_TAG_GET_REQ_MSG, AACONFIG_TAG_SET_REQ_MSG, AACONFIG_TAG_DELETE_REQ_MSG


def name(text):
    return text.encode().ljust(80, b"\0")


def ask(*requests, before=()):
    """Sends each (id, format, payload) to the daemon. Returns the format and bytes of each answer, or None."""
    words = [word for number, format, payload in requests
             for word in ("request", hex(number), str(format), payload.hex())]
    application = Application("tags", *before, *words)
    answers = []
    for _ in range(len(before) // 3):
        assert application.line() == "0"
    for _ in requests:
        answer = application.line().split()
        answers.append(None if answer == ["-"] else (int(answer[0]), bytes.fromhex(answer[1])))
    application.end()
    return answers


def daemon_value(tag):
    (_, answer), = ask((GET, 2, name(tag) + struct.pack(">I", 2)))
    return struct.unpack_from(">I", answer, 92)[0] if answer[:4] == bytes(4) else None


class PublicTags(unittest.TestCase):
    def test_a_set_reaches_every_process_and_later_ones(self):
        present = Application("tags", "set", "t.present", "1", "wait", "t.value", "7", "get", "t.private")
        self.assertEqual("0", present.line())
        setter = Application("tags", "wait", "t.present", "1", "setlocal", "t.private", "1", "set", "t.value", "7")
        self.assertEqual((["there", "0", "0"], 0), setter.end())
        self.assertEqual((["there", "-"], 0), present.end())
        self.assertEqual((["7"], 0), Application("tags", "get", "t.value").end())
        self.assertEqual(7, daemon_value("t.value"))

    def test_a_set_right_behind_a_delete_holds(self):
        words = []
        for value in range(20):
            words += ["delete", "t.again", "set", "t.again", str(value)]
        # The other application's answer arrives after all earlier messages.
        setter = Application("tags", "set", "t.again", "99", *words, "delete", "t.end", "set", "t.mark", "1",
                             "wait", "t.echo", "1", "get", "t.again")
        other = Application("tags", "wait", "t.mark", "1", "get", "t.again", "set", "t.echo", "1")
        self.assertEqual((["there", "19", "0"], 0), other.end())
        self.assertEqual("19", setter.end()[0][-1])
        self.assertEqual(19, daemon_value("t.again"))

    def test_two_processes_that_set_the_same_tags_at_once_get_the_same_values(self):
        tags = [f"t.both.{number}" for number in range(200)]
        setters = [Application("tags", "set", f"t.up{own}", "1", "wait", f"t.up{other}", "1",
                               *[word for tag in tags for word in ("set", tag, str(own))],
                               "set", f"t.done{own}", "1", "wait", f"t.done{other}", "1",
                               *[word for tag in tags for word in ("get", tag)]) for own, other in ((1, 2), (2, 1))]
        first, second = (setter.end()[0][-len(tags):] for setter in setters)
        self.assertEqual(first, second)
        self.assertEqual(first, Application("tags", *[word for tag in tags for word in ("get", tag)]).end()[0])

    @unittest.skipIf(os.uname().machine == "aarch64", "this kernel hides a halted thread's system call")
    def test_what_a_process_sets_during_its_start_counts_beside_anothers_set(self):
        other = Application("tags", "wait", "t.started", "1", "set", "t.heard", "1", "get", "early")
        starting = Application("tags", "early", "set", "t.started", "1", "wait", "t.heard", "1", "get", "early")
        self.assertEqual((["0", "there", "2"], 0), starting.end())
        self.assertEqual((["there", "0", "2"], 0), other.end())

    def test_a_delete_reaches_every_process(self):
        other = Application("tags", "set", "t.gone", "1", "wait", "t.after", "1", "get", "t.gone")
        self.assertEqual("0", other.line())
        deleter = Application("tags", "wait", "t.gone", "1", "delete", "t.gone", "set", "t.after", "1")
        deleter.end()
        self.assertEqual((["there", "-"], 0), other.end())

    def test_without_reading_a_subscriber_gets_only_the_newest_values(self):
        # One message for each set would fill the node's pool.
        outcome, messages = Application("tags", "unread", "100000").end()[0]
        self.assertEqual("whole", outcome)
        self.assertLess(int(messages), 10000)

    def test_more_tags_than_the_pool_has_messages(self):
        setter = Application("tags", "many", "20000")
        self.assertEqual("many", setter.line())
        late = [Application("tags", "get", "many.19999") for _ in range(4)]
        self.assertEqual([(["19999"], 0)] * 4, [application.end() for application in late])
        # A new application sets a tag while it still receives the others. Another application's later value must replace it.
        other = Application("tags", "wait", "eager", "1", "set", "eager", "2")
        self.assertEqual((["there"], 0), Application("tags", "eager", "wait", "eager", "2").end())
        self.assertEqual((["there", "0"], 0), other.end())
        Application("tags", "set", "enough", "1").end()
        self.assertEqual(0, setter.end()[1])

    def test_an_application_starts_while_the_pool_is_nearly_full(self):
        greedy = Application("tags", "fill", "92")
        self.assertEqual("full", greedy.line())
        code = Application("tags").end(30)[1]
        greedy.process.kill()
        greedy.end()
        self.assertEqual(0, code)

    def test_a_caller_faster_than_the_daemon_ends_no_process(self):
        callers = [Application("tags", "flood", "100000") for _ in range(2)]
        self.assertEqual([([], 0)] * 2, [caller.end() for caller in callers])

    def test_a_tag_thread_that_sets_tags_does_not_wait_for_itself(self):
        self.assertEqual(([], 0), Application("tags", "requests", "1500", "1500").end())

    def test_tag_threads_that_set_tags_leave_the_daemon_time_to_read(self):
        askers = [Application("tags", "requests", "50000", "50") for _ in range(4)]
        self.assertEqual([([], 0)] * 4, [asker.end() for asker in askers])

    def test_public_sets_do_not_wait_for_a_pool_that_others_fill(self):
        greedy = Application("tags", "fill", "80")
        self.assertEqual("full", greedy.line())
        setters = [Application("tags", "requests", "2000", "10"), Application("tags", *["set", "t.short", "1"] * 2000)]
        codes = [setter.end()[1] for setter in setters]
        greedy.process.kill()
        greedy.end()
        self.assertEqual([0, 0], codes)

    def test_many_public_sets_leave_the_last_of_the_pool(self):
        setters = [Application("tags", "set", "t.ready", "1", "wait", "t.last", "1", *["set", "t.many", "1"] * 10)
                   for _ in range(12)]
        self.assertEqual(["0"] * 12, [setter.line() for setter in setters])
        greedy = Application("tags", "fill", "97", "t.last")
        codes = [setter.end()[1] for setter in setters]
        greedy.process.kill()
        greedy.end()
        self.assertEqual([0] * 12, codes)

    def test_a_halted_process_does_not_keep_its_sets_in_the_pool(self):
        halted = [Application("tags", "halt", "100000") for _ in range(2)]
        for process in halted:
            os.waitpid(process.pid, os.WUNTRACED)
        question = name("t.any") + struct.pack(">I", 2)  # when the daemon answers, it has read all earlier messages
        used = Application("tags", "request", hex(GET), "2", question.hex(), "pool").end()[0][-1]
        for process in halted:
            process.process.kill()
        self.assertLess(int(used), 20)

    def test_without_room_for_its_address_an_application_has_no_public_tags(self):
        greedy = Application("tags", "set", "t.public", "1", "takeaddresses")
        self.assertEqual(["0", "taken"], [greedy.line(), greedy.line()])
        code = Application("tags").end(40)[1]
        greedy.process.kill()
        greedy.end()
        self.assertEqual(0, code)
        self.assertEqual((["1"], 0), Application("tags", "get", "t.public").end())

    def test_a_subscription_in_the_masters_name_makes_no_circle(self):
        outcome, messages = Application("tags", "subscribeothers", "unread", "400").end()[0]
        self.assertEqual("whole", outcome)
        self.assertLess(int(messages), 800)


class TagRequests(unittest.TestCase):
    def test_bytes_of_a_read(self):
        expected = bytes(4) + name("p.x") + bytes.fromhex("00000002 00000004 12345678") + bytes(252)
        answers = ask((GET, 2, name("p.x") + struct.pack(">I", 2)), (GET, 3, name("p.x") + struct.pack("<I", 2)),
                      (GET, 0, name("p.x") + bytes(4)), (GET, 2, name("p.x") + bytes(5)),
                      (GET, 2, name("p.x") + bytes(3)), (GET, 2, name("p.no") + struct.pack(">I", 2)),
                      before=("set", "p.x", "0x12345678"))
        self.assertEqual([(2, expected)] * 2 + [None] * 3, answers[:5])
        self.assertEqual(2, int.from_bytes(answers[5][1][:4], "big"))

    def test_sets_check_type_mode_and_length(self):
        def payload(mode, type, length, value, tag="p.set"):
            return struct.pack(">I", mode) + name(tag) + struct.pack(">II", type, length) + value

        cases = (((1, 2, 4, bytes.fromhex("00000005")), 0), ((1, 2, 2, bytes.fromhex("0102")), 1), ((1, 1, 2, bytes(2)), 0),
                 ((3, 4, 4, bytes(4)), 1), ((0, 2, 4, bytes(4)), 1), ((4, 2, 4, bytes(4)), 1), ((1, 5, 4, bytes(4)), 1),
                 ((1, 0, 4, bytes(4)), 1), ((1, 4, 256, bytes(2)), 1), ((1, 3, 2, b"ab"), 0),
                 ((1, 2, 4, bytes(4), "n" * 80), 1))
        answers = ask(*((SET, 2, payload(*fields)) for fields, _ in cases), (SET, 2, payload(1, 2, 4, b"x")))
        for (fields, status), (format, answer) in zip(cases, answers):
            expected = struct.pack(">I", status) + payload(*fields)
            self.assertEqual((2, expected.ljust(352, b"\0")), (format, answer), fields)
        self.assertIsNone(answers[-1])

    def test_a_delete(self):
        deletion = struct.pack(">I", 1) + name("p.delete")
        little = struct.pack("<I", 1) + name("p.delete") + struct.pack("<III", 2, 4, 5)
        stored, value, first, second = ask((SET, 3, little), (GET, 2, name("p.delete") + struct.pack(">I", 2)),
                                           (DELETE, 2, deletion), (DELETE, 2, deletion))
        self.assertEqual(bytes(4), stored[1][:4])
        self.assertEqual(struct.pack(">II", 4, 5), value[1][88:96])
        self.assertEqual((2, bytes(4) + deletion), first)
        self.assertEqual((2, struct.pack(">I", 2) + deletion), second)

    def test_damaged_messages_disturb_no_process(self):
        Application("tags", "set", "t.untouched", "5").end()
        self.assertEqual(0, Application("tags", "storm", "20000").end(30)[1])
        self.assertEqual((["5"], 0), Application("tags", "get", "t.untouched").end())
        Application("tags", "set", "t.untouched", "6").end()
        self.assertEqual(6, daemon_value("t.untouched"))


class Shell(unittest.TestCase):
    def test_the_command_reads_and_changes_tags(self):
        with socket.create_connection(("127.0.0.1", 15007), 5) as shell:
            def run_command(command):
                shell.sendall(command.encode() + b"\r\n")
                output = b""
                while not output.endswith(b"AaShell> "):
                    output += shell.recv(4096)
                return output.decode().removesuffix("AaShell> ")

            shell.recv(4096)
            for command, expected in (
                    ("tag -2s sh.a 0x10", "'sh.a' = '0x10' set succesfully\r\n"),
                    ("tag -0r sh.a", "sh.a = 0x00000010 (16)\r\n"),
                    ("tag -1r sh.a", "Configuration tag read failed!, result 8\r\n"),
                    ("tag -1ps sh.a 70000", "Configuration tag public set failed!, result 1\r\n"),
                    ("tag -1w sh.a 70000", "Configuration tag write failed!, result 1\r\n"),
                    ("tag -1ps sh.a -1", "'sh.a' = '-1' public set succesfully\r\n"),
                    ("tag -1r sh.a", "sh.a = 0xffff (65535)\r\n"),
                    ("tag -d sh.a", "'sh.a' succesfully deleted\r\n"),
                    ("tag -d sh.a", "'sh.a' could not be deleted, result = 2!\r\n"),
                    ("tag -3w sh.t hello", "'sh.t' = 'hello' written succesfully\r\n"),
                    ("tag -3r sh.t", "sh.t = hello\r\n"),
                    ("tag -fd sh.t", "'sh.t' succesfully deleted\r\n"),
                    ("tag -d sh.a b", "Too many parameters. '-d' command requires one parameter\r\n")):
                self.assertEqual(expected, run_command(command), command)
            self.assertIn("Usage:   tag -<t>s [parameter] [value]\r\n", run_command("tag -s sh.a"))


class Parameters(unittest.TestCase):
    def test_subscribers_are_notified_of_changes_and_updates(self):
        # The return to the default causes the last two notifications: first of the value, then of the domain.
        self.assertEqual((["8d1:10013,5,8d1:10013,0,1b90:1,"], 0), Application("tags", "notify", "0x10013", "5").end())


run()
