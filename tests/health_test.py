"""The daemon's supervision of applications, processor load, memory and the board's watchdog."""
import os, re, select, signal, socket, struct, subprocess, time, unittest

from support.courier import words
from support.gateway import message
from support.ids import *
from support.node import PATIENCE, Application, log, run_each, text, wait_for
from support.shell import ask


class KernelFile:
    """Replaces a file of /proc, for this node alone, by one with the test's text."""

    def __init__(self, name, text):
        path = f"{os.environ['QOX_NODE']}/{name}"
        self.file = os.open(path, os.O_WRONLY | os.O_CREAT)
        self.set_text(text)
        subprocess.run(["mount", "--bind", path, f"/proc/{name}"], check=True)

    def set_text(self, text):
        os.pwrite(self.file, text.ljust(200).encode(), 0)


def ticks(busy, idle, cores=(0,)):
    return "".join(f"cpu{core} {busy:9} 0 0 {idle:9} 0 0 0 0 0\n" for core in (" ", *cores))


def memory(percent):
    return f"MemTotal: {10**9} kB\nMemFree: {(100 - percent) * 10**7:10} kB\n"


class Health(unittest.TestCase):
    def application(self, mode, greeting):
        application = Application("supervised", mode)
        self.addCleanup(application.process.__exit__, None, None, None)
        self.addCleanup(application.process.kill)
        self.assertEqual(greeting, self.next_line(application, seconds=60))
        return application

    def next_line(self, application, meanwhile=lambda: None, seconds=15):
        def has_line():
            meanwhile()
            return select.select([application.process.stdout], [], [], 0.02)[0]

        return application.line() if wait_for(has_line, seconds) else None

    def test_only_silence_ends_an_application(self):
        timer, unregistration = str(AAPRO_SUPERVISION_TIMER_MSG), str(AAPRO_SUPERVISION_UNREG_REQ_MSG)
        self.assertEqual((["registered", "0"], 0), Application("supervised", "ended").end())
        killed = self.application("silent", "registered 0")
        killed.process.kill()
        stopped = self.application("critical", "registered 0")
        stopped.process.terminate()
        halted = self.application("silent", "registered 0")
        os.kill(halted.pid, signal.SIGSTOP)
        pinging, twice = [self.application(mode, "registered 0") for mode in ("pinging", "twice")]
        started = time.monotonic()
        silent = self.application("silent", "registered 0")
        forgers = [Application("supervised", "forging", message, str(victim.pid))
                   for message, victim in ((timer, pinging), (unregistration, silent))]
        self.assertEqual([(["served"], 0)] * 2, [forger.end() for forger in forgers])
        self.assertEqual([-signal.SIGABRT] * 2, [each.end()[1] for each in (silent, halted)])
        self.assertGreater(time.monotonic() - started, 3.5)
        self.assertEqual([None, None], [application.process.poll() for application in (pinging, twice)])
        line = r"> (\w+) ERR/QOX/AaPro, "

        def reports():  # other prints may stand between the lines of one report
            printed = log()
            pids = dict(re.findall(rf"{line}PID: (\d+)\n", printed))
            return {(status, pids.get(eu))
                    for eu, status in re.findall(rf"{line}.* Exit status of command: ?\((.*)\).*\n", printed)}

        expected = {*(("unknown", str(eu.pid)) for eu in (killed, stopped)),
                    *(("Command killed", str(eu.pid)) for eu in (halted, silent))}
        wait_for(lambda: reports() == expected)
        self.assertEqual(expected, reports())

    def test_no_peer_gets_the_daemon_killed(self):
        """Another node must not register an EU of the daemon, which never pings, for supervision. Neither may it send an EU
        the order to end."""
        supervision, echo = 0x1011 << 16 | AAPRO_SUPERVISION_CPID, 0x1011 << 16 | AASYSCOM_CONTROL_ECHO_CPID
        tasks = f"/proc/{os.environ['QOX_CE_PID']}/task"
        eu = next(int(eu) for eu in os.listdir(tasks) if text(f"{tasks}/{eu}/comm") == "AaSysComControl\n")
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as peer:
            peer.connect(f"{os.environ['QOX_SYSCOM_NET']}/1011.fffe")
            for receiver, sender in ((supervision, echo), (echo, supervision)):
                peer.send(message(AAPRO_SUPERVISION_REG_REQ_MSG, receiver, sender, words(2000000, eu, 2, 1) + b"echo\0\0\0\0"))
            # Asks the broker to publish the order to the echo service.
            for id, subscriber, size in ((AASYSMB_SUBS_CMD_MSG, echo, 0), (AASYSMB_PUBL_CMD_MSG, 0x10210700, 4)):
                order = (words(0xFFFF, 0, 0, 1, subscriber) + struct.pack("=2HI", size, AASYSCOM_EU_SHUTDOWN_MSG, 0) +
                         bytes(2 * size))
                peer.send(message(id, 0x1011 << 16 | AASYSMB_LOCAL_CPID, 0x10210700, order))
        # Not from the log, which names only the first refused message.
        refused = lambda: set(re.findall("0x0a8b +0x(\\w+) .* 7 +65535", ask("dropped -c")))
        self.assertTrue(wait_for(lambda: refused() == {"10110610", "10110615"}))
        self.assertTrue(wait_for(lambda: "Publication ID=0x0C0A from 0x10210700 to 0x10110610 refused" in log()))

    def test_a_process_measures_the_load(self):
        stat = KernelFile("stat", ticks(1000, 1000, cores=(0, 1, 31)))
        application = self.application("load", "begun")
        stat.set_text(ticks(1030, 1070, cores=(1, 2, 31)))  # core 0 was switched off, and core 2 on
        os.kill(application.pid, signal.SIGUSR1)
        self.assertEqual(f"1 30 0 30 0{' 0' * 28} 30 0", application.line())

    def test_overload_of_the_processors_comes_and_goes(self):
        stat, counted = KernelFile("stat", ticks(0, 0)), [0, 0]

        def work(percent):
            def tick():
                counted[:] = counted[0] + percent, counted[1] + 100 - percent
                stat.set_text(ticks(*counted))
            return tick

        application = self.application("cpu", "registered")
        self.assertEqual("B49 1 overload 90", self.next_line(application, work(90)))
        early = self.next_line(application, work(78), 1.5 / PATIENCE)  # not yet 5 % below the level
        self.assertIn(early, (None, "B49 1 over 0"))  # 0: this test got no processor time for an interval
        self.assertRegex(early or self.next_line(application, work(10)), r"^B49 1 over \d+$")

    def test_overload_of_the_memory_comes_and_goes(self):
        meminfo = KernelFile("meminfo", memory(50))
        application = self.application("memory", "registered")
        meminfo.set_text(memory(90))
        self.assertEqual("B4A 1 overload 90", self.next_line(application))
        meminfo.set_text(memory(78))
        self.assertIsNone(self.next_line(application, seconds=1 / PATIENCE))
        meminfo.set_text(memory(10))
        self.assertEqual("B4A 1 over 10", self.next_line(application))

    def test_a_supervision_ends_with_the_process_that_asked_for_it(self):
        application = self.application("cpu", "registered")
        application.process.kill()
        self.assertTrue(wait_for(lambda: f"Process {application.pid} is gone, ending its supervision" in log()))

    def test_the_watchdog_is_fed(self):
        def registers():
            try:
                with open(f"{os.environ['PEXO_STATE']}/registers", "rb") as file:
                    return struct.unpack_from("=8xQI", file.read())  # the last ping, the period
            except (OSError, struct.error):
                return 0, 0

        pings = set()
        self.assertTrue(wait_for(lambda: pings.add(registers()[0]) or len(pings - {0}) == 3, 15))
        first, _, third = sorted(pings - {0})
        self.assertEqual(10, registers()[1])
        self.assertTrue(3.5e9 < third - first < 10e9 * PATIENCE, third - first)


run_each()
