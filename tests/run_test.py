"""The runner, as its users see it."""
import os, re, signal, subprocess, sys, tempfile, time, unittest

from support.node import PATIENCE, SEALED, errors, run_each, wait_for

BUILD = os.path.abspath(sys.argv[1])
START = [sys.executable, SEALED, BUILD]
SERVICES = ["AaIPC", "AaStatistics", "AaConfig", "AaTrbl", "AaPostmortem", "AaSysLog", "AaSysTime",
            "AaErrorInitSignalHandling", "AaSysCom", "QOXDaemonExeDispatcher", "AaSysMb", "AaPro", "AaPEXO", "AaSNTP",
            "AaFileListener", "AaMemAdapter", "AaNet", "AaTbts", "AaFileSicFtp", "AaFileFtpClient", "AaTrace",
            "AaLogCollector", "AaSysInfo", "AaStartupTime", "AaTestPort Controller"]


def runs_of(process):
    return [name for name in os.listdir(BUILD) if name.startswith(f"qox-run-{process.pid}-")]


class Run(unittest.TestCase):
    def test_a_command_runs_in_the_node_and_gives_its_code(self):
        command = 'echo "$QOX_CE_NAME"; hostname >/dev/shm/from-node; echo x >/run/from-node; echo x >/etc/from-node; exit 7'
        done = subprocess.run([*START, "sh", "-c", command], env={**os.environ, "PYTHONSAFEPATH": "1"}, capture_output=True,
                              text=True, timeout=90 * PATIENCE)
        self.assertEqual(("node1\n", "", 7), (done.stdout, done.stderr, done.returncode))
        for folder in ("/dev/shm", "/run", "/etc"):
            self.assertFalse(os.path.exists(f"{folder}/from-node"))

    def on_a_machine(self, script):
        """Runs a script on a simulated machine, whose /etc is a mount and whose /var/log is $M/log."""
        with tempfile.TemporaryDirectory(dir=BUILD) as machine:
            make = """mkdir $M/etc $M/log; cp -a /etc/alternatives $M/etc; cp -L /etc/passwd /etc/group /etc/ld.so.cache $M/etc
                      mount --bind $M/etc /etc; mount --bind $M/log /var/log\n"""
            done = subprocess.run(["unshare", "--mount", *["--map-root-user"] * (os.getuid() != 0), "sh", "-ec", make + script, "sh", *START],
                                  env={**os.environ, "M": machine}, capture_output=True, text=True, timeout=90 * PATIENCE)
        self.assertEqual(0, done.returncode, done.stderr)
        return done.stdout

    def test_no_link_and_no_login_record_leads_to_the_machine(self):
        self.assertEqual("", self.on_a_machine("""
            mkdir $M/ssh /etc/pam.d; touch $M/sshd $M/log/btmp; ln -s $M/ssh /etc/ssh; ln -s $M/sshd /etc/pam.d/sshd
            "$@" sh -c 'echo x | tee /etc/ssh/sshd_config /etc/pam.d/sshd /var/log/btmp' >/dev/null
            find $M/ssh $M/sshd $M/log -type f -size +0"""))

    def test_a_machine_whose_etc_is_a_mount_is_not_taken_for_a_node(self):
        call = "import ctypes, sys; sys.exit(ctypes.CDLL(sys.argv[1]).pexo_security_set_shell_timeout(1))"
        self.assertEqual("./board/etc/profile.d/qox.sh\n", self.on_a_machine(f"""
            LD_PRELOAD=$(ldd {BUILD}/libpexo.so | grep -o '/.*lib[at]san[^ ]*' || true) ASAN_OPTIONS=detect_leaks=0 \\
                PEXO_STATE=$M/board $1 -c '{call}' {BUILD}/libpexo.so
            cd $M; find . -name qox.sh"""))

    def test_the_services_start_in_their_order(self):
        done = subprocess.run([*START, "sh", "-c", "cat $QOX_NODE/../syslog $QOX_NODE/log $QOX_NODE/rpram/aasyslog/*"],
                              capture_output=True, text=True, errors="replace", timeout=90 * PATIENCE)
        last = -1
        for service in SERVICES:
            found = re.search(rf"AaStartupCeServiceStart: Starting {service}\b", done.stdout)
            self.assertGreater(found.start() if found else -1, last, service)
            last = found.start()
        self.assertGreater(done.stdout.find("AaStartupCeStartup: QOX CE startup successful"), last)

    def test_two_nodes_reach_each_other(self):
        command = """cd $QOX_NODE; qoxecho >echo & until address=$(grep -o '0x.*' echo); do sleep 0.01; done
                     ../node2/enter ip route get 10.0.0.1 >&2 || exit 1
                     read -r answer < <(../node2/enter qoxtalk $address); echo "$answer" """
        done = subprocess.run([*START, "-n", "2", "bash", "-c", command], capture_output=True, text=True,
                              timeout=90 * PATIENCE)
        self.assertRegex(done.stdout, r"^answer 1 after \d+ us\n$", done.stderr)

    def test_the_printed_shell_command_works_in_a_path_with_a_blank(self):
        with tempfile.TemporaryDirectory(prefix="a b", dir=BUILD) as folder:
            os.symlink(BUILD, f"{folder}/build")
            process = subprocess.Popen([*START[:2], f"{folder}/build"], stdout=subprocess.PIPE, text=True)
            shell = next(line.split(maxsplit=1)[1].strip() for line in process.stdout if line.startswith("  shell "))
            show = lambda: subprocess.run(f"echo proc | {shell} -N", shell=True, capture_output=True, text=True).stdout
            self.assertTrue(wait_for(lambda: "qoxtalk" in show()))
            process.terminate()
            self.assertEqual(0, process.wait(timeout=45 * PATIENCE))
            process.stdout.close()

    def test_a_reboot_starts_the_node_again(self):
        process = subprocess.Popen(START, stdout=subprocess.PIPE, text=True, start_new_session=True)
        self.assertIn("node1 is up", process.stdout.readline())
        node = f"{BUILD}/{runs_of(process)[0]}/node1"
        with open(f"{node}/rom/applications.txt", "w") as file:  # a list of the user's own, which the restart must keep
            file.write("mine;/bin/sh;\"-c 'touch mine'\";0\n")
        os.makedirs(f"{node}/board", exist_ok=True)
        open(f"{node}/board/reboot", "w").close()
        self.assertTrue(any("node1 is up again" in line for line in process.stdout))
        self.assertTrue(wait_for(lambda: os.path.exists(f"{node}/mine")))
        process.terminate()
        self.assertEqual(0, process.wait(timeout=45 * PATIENCE))
        process.stdout.close()

    def test_the_log_of_a_crashed_node_is_shown_and_stays(self):
        process = subprocess.Popen(START, stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True, start_new_session=True)
        self.assertIn("node1 is up", process.stdout.readline())
        node = f"{BUILD}/{runs_of(process)[0]}/node1"
        subprocess.check_call([f"{node}/enter", "sh", "-c", "kill -SEGV $QOX_CE_PID"])
        shown = ""
        while "stays until Ctrl-C" not in shown and (line := process.stderr.readline()):
            shown += line
        self.assertRegex(shown, "(?s)^node1 ended with .*; the end of its log:.*exception report")
        self.assertTrue(os.path.exists(f"{node}/log"))
        process.send_signal(signal.SIGINT)
        process.communicate(timeout=45 * PATIENCE)
        self.assertEqual((1, []), (process.returncode, runs_of(process)))
        done = subprocess.run([*START, "sh", "-c", "kill -SEGV $QOX_CE_PID; while [ -e /proc/$QOX_CE_PID ]; do sleep 0.01; done"],
                              capture_output=True, text=True, timeout=90 * PATIENCE)
        self.assertIn("node1 ended with", done.stderr)

    @unittest.skipUnless(os.getuid() == 0, "runs without root anyway")
    def test_it_needs_no_root(self):
        with tempfile.TemporaryDirectory(dir="/tmp") as folder:
            # Installed, because the other user may have no access to the checkout.
            subprocess.run(["cmake", "--install", BUILD, "--prefix", folder], check=True, stdout=subprocess.DEVNULL)
            subprocess.run(["chown", "-R", "1000:1000", folder], check=True)
            done = subprocess.run(["setpriv", "--reuid=1000", "--regid=1000", "--clear-groups", "bin/qoxrun",
                                   "cat", "/proc/self/uid_map"], capture_output=True, text=True, cwd=folder,
                                  env={**os.environ, "TMPDIR": folder}, timeout=90 * PATIENCE)
            self.assertEqual(["0", "1000", "1"], done.stdout.split(), done.stderr)

    def test_wrong_arguments_print_the_usage(self):
        for words, code in ((["--help"], 0), (["-n", "x"], 2), (["-n"], 2), (["-n", "0"], 2), (["-x"], 2),
                            (["no-such-command"], 127)):
            done = subprocess.run([*START, *words], capture_output=True, text=True, timeout=90 * PATIENCE)
            self.assertEqual(code, done.returncode, words)
            self.assertIn("usage: qoxrun", done.stderr if code else done.stdout)

    def test_a_healthy_start_prints_no_error(self):
        command = "stopping explicit; cat $QOX_NODE/../syslog $QOX_NODE/log $QOX_NODE/rpram/aasyslog/*"
        done = subprocess.run([*START, "sh", "-c", command], capture_output=True, text=True, errors="replace",
                              timeout=90 * PATIENCE)
        self.assertIn("EE level startup  finished.", done.stdout)
        self.assertEqual([], errors(done.stdout))

    def test_what_cannot_start_says_why_in_one_line(self):
        for command, complaint in (("qoxd missing.xml", "missing.xml: No such file or directory"),
                                   ("qoxd .", "empty or unreadable"),
                                   ("echo words >bad.xml; qoxd bad.xml", "bad.xml: not well-formed XML"),
                                   ("head -n 5 early.xml >cut.xml; qoxd cut.xml", "cut.xml: not well-formed XML"),
                                   ("QOX_CE_NAME=a/b qoxd early.xml", "-a/b.lock: No such file or directory"),
                                   ("exec qoxecho", "qoxecho: no node named other is running"),
                                   (">/dev/shm/QOX-AAMEM_SDM_POOL-77-other; exec qoxecho",
                                    "qoxecho: the node named other belongs to user 77"),
                                   ("truncate -s +1 /dev/shm/QOX-AASHELL_PROC_TABLE-*; QOX_CE_NAME=node1 exec qoxecho",
                                    "qoxecho: the node named node1 runs with another version")):
            done = subprocess.run([*START, "sh", "-c", f"cd $QOX_NODE; export QOX_CE_NAME=other; {command}"],
                                  capture_output=True, text=True, timeout=90 * PATIENCE)
            self.assertIn(done.returncode, (1, 2), command)
            self.assertRegex(done.stderr, rf"\A.*{complaint}.*\n\Z")

    def test_an_application_starts_beside_a_daemon_that_has_no_descriptors(self):
        command = """cd $QOX_NODE; export QOX_CE_NAME=other; 
                     stopping explicit & application=$!
                     sh -c 'exec qoxd early.xml <&- >&- 2>&-' & wait $application; echo $?; kill $!"""
        done = subprocess.run([*START, "unshare", "--net", "sh", "-c", command], capture_output=True, text=True,
                              timeout=90 * PATIENCE)
        self.assertEqual(["ready", "third", "second", "first", "stopped", "3"], done.stdout.split(), done.stderr)

    def test_a_signal_to_runner_and_command_ends_both_quietly(self):
        process = subprocess.Popen([*START, "sh", "-c", "echo runs; exec sleep 900"], text=True, start_new_session=True,
                                   stdout=subprocess.PIPE, stderr=subprocess.PIPE)
        self.assertEqual("runs\n", process.stdout.readline())
        os.killpg(process.pid, signal.SIGTERM)  # like the command timeout
        self.assertEqual(("", ""), process.communicate(timeout=45 * PATIENCE))

    def test_a_suspended_program_does_not_keep_the_node(self):
        process = subprocess.Popen(START, stdout=subprocess.PIPE, text=True, start_new_session=True)
        self.assertIn("node1 is up", process.stdout.readline())
        program = subprocess.Popen([f"{BUILD}/{runs_of(process)[0]}/node1/enter", "sh", "-c", "kill -STOP $$"])
        os.waitpid(program.pid, os.WUNTRACED)
        process.send_signal(signal.SIGINT)
        self.assertEqual(0, process.wait(timeout=45 * PATIENCE))
        program.wait()
        process.stdout.close()

    def test_ctrl_c_ends_a_node_that_hangs_while_it_starts(self):
        with tempfile.TemporaryDirectory(dir=BUILD) as folder:
            with open(f"{folder}/qoxd", "w") as file:
                file.write(f"#!/bin/sh\ntouch {folder}/begun; sleep 900")
            os.chmod(file.name, 0o755)
            process = subprocess.Popen([*START[:2], folder, "true"], start_new_session=True)
            self.assertTrue(wait_for(lambda: os.path.exists(f"{folder}/begun")))
            os.killpg(process.pid, signal.SIGINT)
            self.assertEqual(-signal.SIGINT, process.wait(timeout=45 * PATIENCE))

    def test_under_nohup_it_outlives_its_terminal(self):
        process = subprocess.Popen(["nohup", *START, "sh", "-c", "echo up; read end; exit 3"], stdin=subprocess.PIPE,
                                   stdout=subprocess.PIPE, text=True, start_new_session=True)
        self.assertEqual("up\n", process.stdout.readline())
        os.killpg(process.pid, signal.SIGHUP)
        process.communicate("\n", timeout=45 * PATIENCE)
        self.assertEqual(3, process.returncode)

    def test_nothing_is_left_however_it_ends(self):
        for number in (signal.SIGINT, signal.SIGTERM, signal.SIGKILL):
            process = subprocess.Popen(START, stdout=subprocess.PIPE, text=True, start_new_session=True)
            self.assertIn("node1 is up", process.stdout.readline())
            folder = runs_of(process)[0]
            for _ in range(20):  # as if a user pressed Ctrl-C repeatedly
                process.send_signal(number)
            process.wait(timeout=45 * PATIENCE)
            rest = lambda: subprocess.run(["pgrep", "-f", folder], capture_output=True).stdout
            self.assertTrue(wait_for(lambda: not rest(), 12), rest())
            if number != signal.SIGKILL:
                self.assertEqual([], runs_of(process))
            process.stdout.close()
        subprocess.run([*START, "true"], timeout=90 * PATIENCE)  # the next run removes the folder of the killed one
        self.assertEqual([], runs_of(process))

    def test_a_run_inside_a_node_works_and_leaves_the_node_its_files(self):
        command = '"$@" -k test_the_printed_shell_command && cat /etc/passwd $QOX_NODE/early.xml'
        done = subprocess.run([*START, "sh", "-c", command, "sh", sys.executable, __file__, BUILD], capture_output=True,
                              text=True, timeout=90 * PATIENCE)
        self.assertEqual(0, done.returncode, done.stderr)


run_each(sealed=False)
