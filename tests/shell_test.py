"""The debug shell, with ordinary operators and with broken clients."""
import glob, os, random, re, signal, socket, struct, sys, time, unittest
from concurrent.futures import ThreadPoolExecutor

from support.node import PATIENCE, Application, run, text, wait_for
from support.shell import PROMPT, Operator, ask, receive

SOCKETS = "/dev/shm/QOX-AASHELL-SOCKET-"


class Shell(unittest.TestCase):
    def application(self, *ports):
        application = Application("shell", *map(str, ports))
        self.addCleanup(lambda: (application.process.kill(), application.end()))
        self.assertEqual("ready", application.line())
        self.assertTrue(wait_for(lambda: ask(f"pid@{application.pid}") == f"{application.pid}\r\n"))
        for port, protocol in zip(ports, ("tcp", "udp")):  # the application's threads open them a moment later
            if port:
                self.assertTrue(wait_for(lambda: f":{port:04X} 00000000:0000 " in text(f"/proc/net/{protocol}")))
        return application

    def test_lines_of_an_operator(self):
        with Operator() as operator:
            commands = operator.ask("help -s").split("\r\n")
            self.assertEqual(["Commands:", "---------", "?", "help", "quit", "cmd", "proc"], commands[:7])
            self.assertEqual(["---------", ""], commands[-2:])
            self.assertEqual(commands, operator.ask("he", "lp -s\r").split("\r\n"))
            self.assertEqual("'nosuch' is not a valid command\r\n", operator.ask("nosuch a b"))
            self.assertEqual("", operator.ask("  \t "))
            self.assertIn("\r\nmsgpool\r\n", operator.ask("help -i -c MSG -s"))
            self.assertTrue(operator.ask("help -x").startswith("Unknown '-x' option\r\n\r\nNAME:\r\n"))
            self.assertIn("missing argument for '-c'", operator.ask("help -c"))
            self.assertTrue(operator.ask("x" * 252).endswith("is not a valid command\r\n"))
            operator.connection.sendall(b"x" * 253 + b"\r\n")
            self.assertEqual(b"", receive(operator.connection))
        with Operator() as operator:
            operator.connection.sendall(b"quit\r\n")
            self.assertEqual(b"Terminating session. Bye ...\r\n\0", receive(operator.connection))

    def test_commands_of_the_services(self):
        self.application()
        everywhere = {
            "tag -2r sys.qox.online": "sys.qox.online = 0x00000001 (1)\r\n",
            "tag -a": "sys.qox.online, (4)",
            "msgpool -c": "Different message IDs in pool: ",
            "msghistory -c": "RTOS MSG HISTORY DUMP:",
            "rtoseu -c": "AaShellSrv",
            "aastat -p count x": "0 counters found with x\r\n",
            "mb -nl": "\r\n0x1011\r\n",
            "mb -nlx": " OK\r\n",
            "mb -sl": "\r\nNode 0x1011\r\n",
            "mb -ll": "Server Node ID 0x1011 online=1\r\n",
            "mb -si": "Max processing=",
            "rel -c": "@(#)'QOX",
            "cpid -c": "0x0610  ",
            "link -c": "\r\n0x649    0x649   ",
            "hop -c": "    0xffffffff    0xff     0x649\r\n",
            "dropped -c": "Number of history elements: ",
            "largemsggw -c": "DESTINATION SICAD   TARGET NID\r\n",
            "msgstats -c": "MsgID    SentMsgCount\r\n",
            "syscom -p 0 3 100": "Total time to send/receive 3 mesages ",
            "syscom -f 0 3 100": "Total time to send/receive 3 mesages ",
            "syscom -m 0 3 100 0": "Ping loop test invalid duration argument, ",
        }
        for line, answer in everywhere.items():
            self.assertIn(answer, ask(line))
            self.assertIn(answer, ask(f"{line}@shell"))
        for line, answer in {"error -c": "Core pattern: ", "bind -c": "Number of Binds: "}.items():
            self.assertIn(answer, ask(line))
            self.assertIn("not a valid command", ask(f"{line}@shell"))

    def test_asking_for_help_does_nothing_else(self):
        with Operator() as operator:
            for command in operator.ask("help -s").split("\r\n")[2:-2]:
                self.assertRegex(operator.ask(f"{command} -h"), r"\A\r\nNAME:?\r\n", command)
                # An error message, followed by the help page or a hint to it.
                self.assertRegex(operator.ask(f"{command} -Q"), r"\A(.*\r\n)?\r\nNAME:?\r\n|to show help\.\r\n\Z", command)

    def test_clients_in_a_row(self):
        for number in range(20):
            operator = Operator()
            if number == 7:
                operator.connection.sendall(b"help")  # disconnects in the middle of a line
            elif number == 11:  # resets the connection before the answer arrives
                operator.connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
                operator.connection.sendall(b"help\r\n")
            else:
                self.assertIn("Command ", operator.ask("help"))
            operator.connection.close()

    def test_operators_wait_in_line(self):
        line = [socket.create_connection(("127.0.0.1", 15007)) for _ in range(8)]
        # The operators' established connections. One without a place in the queue would wait forever.
        admitted = r": 0100007F:3A9F 0100007F:\w+ 01 "
        self.assertTrue(wait_for(lambda: len(re.findall(admitted, text("/proc/net/tcp"))) == len(line), 10))
        for operator in line:
            self.assertEqual(PROMPT, receive(operator, PROMPT))
            operator.close()

    @unittest.skipIf("QOX_EMULATED" in os.environ, "the emulator does not say how long ago data arrived")
    def test_only_scripts_that_still_wait_are_served_later(self):
        with Operator():
            scripts = [socket.create_connection(("127.0.0.1", 15007)) for _ in range(2)]
            for script, key in zip(scripts, ("0x1009A", "0x1009B")):
                script.sendall(f"rad -w {key} 1\r\n".encode())
                script.shutdown(socket.SHUT_WR)  # like nc -N
            scripts[1].close()
            time.sleep(5.5)
        self.assertIn(b"succesfully", receive(scripts[0]))
        scripts[0].close()
        self.assertEqual(["0x1009A"], re.findall("0x1009[AB]", ask("rad -a")))

    def test_commands_from_a_file(self):
        with open(f"{os.environ['QOX_NODE']}/ram/commands.txt", "w") as file:
            file.write("\n help -s -c quit\nhelp@QOX\n" + "help -h".rjust(253) + "\n" + "help -s -c  quit\n".rjust(600) +
                       "cmd /ram/commands.txt\nnosuch")
        answer = ask("cmd /ram/commands.txt")
        self.assertTrue(answer.startswith("\r\nExecute command: help -s -c quit\r\nCommands:\r\n"), answer)
        self.assertIn("'help@QOX' is not a valid command\r\n", answer)
        self.assertEqual([8] * 4, [answer.count(f"\r\n{line}") for line in (
            "Execute command: nosuch\r\n", "Execute command: help -h\r\n", "Line is too long: ",
            "Execute command: help -s -c quit\r\n")])
        self.assertEqual("Unable to open file '/ram/none'\r\n", ask("cmd /ram/none"))

    def test_reach_an_application(self):
        application = self.application()
        number = application.pid
        expected = "2: [args] [x]\r\n"
        for target in ("shell", " shell ", number, hex(number), "0" + oct(number)[2:]):
            self.assertEqual(expected, ask(f"args x@{target}"))
        for target in ("QOX", os.environ["QOX_CE_PID"]):  # the daemon also routes a command that names the daemon
            self.assertEqual(expected, ask(f"args x@shell@{target}"))
        self.assertEqual("Process 'none' not registered to AaShell\r\n", ask("args@none"))
        words = ask("args" + " 'a" * 60 + "@shell")
        self.assertTrue(words.startswith("Too many arguments given for a command: max=49\r\n49: [args] ['a]"), words)
        rows = ask("proc -v").split("\r\n")
        self.assertTrue(any(row.startswith(f"shell           | 0x{number:08X} | 0x") for row in rows), rows)
        self.assertIn("shell\r\nCommands:\r\n---------\r\nargs\r\n---------\r\n", ask("proc -s -i -c ARGS -p SHEL"))
        os.kill(number, signal.SIGTERM)
        self.assertEqual(0, application.end()[1])
        self.assertEqual("Process 'shell' not registered to AaShell\r\n", ask("args@shell"))

    def test_reach_an_application_that_was_killed_often(self):
        for _ in range(12):
            application = self.application()
            self.assertEqual(f"{application.pid}\r\n", ask("pid@shell"))
            application.process.kill()
            application.end()
        self.application()
        self.assertTrue(ask("proc").endswith("-\n\rQOX\r\nshell\r\n"))
        self.assertEqual(2, len(glob.glob(f"{SOCKETS}*")))

    def test_processes_that_ask_each_other(self):
        applications = [self.application() for _ in range(3)]
        sockets = glob.glob(f"{SOCKETS}*")
        self.assertEqual(4, len(sockets))

        def ask_process(path):
            longest = 0
            until = time.monotonic() + 1.5
            while time.monotonic() < until:
                started = time.monotonic()
                with socket.socket(socket.AF_UNIX) as connection:
                    connection.connect(path)
                    connection.settimeout(5)
                    connection.sendall(b"proc -c\0")
                    self.assertIn(b"Running processes", receive(connection))
                longest = max(longest, time.monotonic() - started)
            return longest

        with ThreadPoolExecutor(5) as pool:
            asked = [pool.submit(ask_process, path) for path in sockets]
            for line in ("proc -c", "proc@shell", "proc -c@shell") * 2:
                self.assertIn("Running processes", ask(line))
            self.assertLess(max(one.result() for one in asked), 5)
        for application in applications:
            os.kill(application.pid, signal.SIGTERM)
        self.assertEqual([0] * 3, [application.end(10)[1] for application in applications])

    def test_askers_wait_in_line(self):
        before = set(glob.glob(f"{SOCKETS}*"))
        application = self.application()
        (path,) = set(glob.glob(f"{SOCKETS}*")) - before
        os.kill(application.pid, signal.SIGSTOP)
        askers = [socket.socket(socket.AF_UNIX) for _ in range(8)]
        for asker in askers:
            self.addCleanup(asker.close)
            asker.settimeout(10 * PATIENCE)  # without a place in the queue, the connection is refused at once
            asker.connect(path)
            asker.sendall(b"pid\0")
        os.kill(application.pid, signal.SIGCONT)
        self.assertEqual([b"%d\r\n" % application.pid] * 8, [receive(asker) for asker in askers])

    def test_an_operator_who_leaves_during_the_output(self):
        self.application()
        with Operator() as leaving:
            leaving.connection.sendall(b"flood@shell\r\n")
            time.sleep(0.1)
        self.assertIn("[args]", ask("args@shell"))

    def test_a_terminal_that_is_closed_during_a_long_command(self):
        self.application()
        for line in ("prof -p", "hang@shell", "syscom -p 0 4000000000 1"):
            with Operator() as operator:
                operator.connection.sendall(line.encode() + b"\r\n")
                receive(operator.connection, b"\n")
            self.assertIn("QOX", ask("proc"))

    def test_an_operator_who_leaves_before_his_profile_begins(self):
        self.application(15104)
        with Operator(15104) as first:
            first.connection.sendall(b"prof -p\r\n")  # this command takes minutes
            receive(first.connection, b"\n")
            with Operator() as leaving:
                leaving.connection.sendall(b"prof -p@shell\r\n")
                receive(leaving.connection, b"\n")
            self.assertIn("[args]", ask("args@shell"))

    def test_a_hanging_process_does_not_block_the_shell(self):
        application = self.application()
        with Operator() as operator:
            operator.connection.sendall(b"args@shell\r\n")
            receive(operator.connection, PROMPT)
            os.kill(application.pid, signal.SIGSTOP)
            operator.connection.sendall(b"args@shell\r\n")
            operator.connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self.assertIn("QOX", ask("proc"))

    def test_random_bytes(self):
        application = self.application(15101, 15102)
        generator = random.Random(int(os.environ.get("SEED", 1)))
        datagrams = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.addCleanup(datagrams.close)
        for _ in range(200):
            data = generator.randbytes(generator.randrange(1, 400)) + generator.choice([b"", b"\0", b"\r\n"])
            datagrams.sendto(data, ("127.0.0.1", 15102))
            for address in (("127.0.0.1", 15007), ("127.0.0.1", 15101), *glob.glob(f"{SOCKETS}*")):
                family = socket.AF_UNIX if isinstance(address, str) else socket.AF_INET
                with socket.socket(family) as connection:
                    connection.connect(address)  # without a time limit, because earlier clients are served first
                    connection.settimeout(5)
                    connection.sendall(data)
        self.assertIn("[args]", ask("args@shell"))
        self.assertEqual(str(application.pid), ask("pid@shell").strip())

    def test_datagrams(self):
        self.application(0, 15102)
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as operator:
            operator.settimeout(5)
            operator.connect(("127.0.0.1", 15102))
            for line, answer in ((b"quit", []), (b"nosuch", [b"'nosuch' is not a valid command\r\n"]),
                                 (b"y" * 300, [b"'" + b"y" * 255 + b"' is not a valid command\r\n"])):
                operator.send(line)
                self.assertEqual([*answer, PROMPT], [operator.recv(1000) for _ in range(len(answer) + 1)])

    def test_stop_with_clients(self):
        application = self.application(15103)
        path = max(glob.glob(f"{SOCKETS}*"), key=os.path.getmtime)
        with Operator(15103) as operator, socket.socket(socket.AF_UNIX) as hanging:
            hanging.connect(path)
            hanging.sendall(b"hang\0")
            self.assertEqual(b"hanging\r\n", receive(hanging, b"\n"))
            started = time.monotonic()
            os.kill(application.pid, signal.SIGTERM)
            self.assertEqual(b"Terminating session. Bye ...\r\n\0", receive(operator.connection))
            self.assertEqual(0, application.end()[1])
            self.assertLess(time.monotonic() - started, 30)  # the command hangs for 60


run()
