"""Runs nodes sealed off from the machine: sealed.py BUILD [-n NODES] [--apart] [COMMAND...]

BUILD is the folder of the programs: a build folder, which then also holds the run's files, or an installed one.
QOX_SETTINGS="TAG=VALUE 0xKEY=VALUE ..." gives the daemons further tags and R&D values to start with.
QOX_OTHER_BUILD names the folder of the programs for all nodes but the first.

Nodes have their own mounts, shared memory, network, processes, accounts and homes. Of the machine's homes and /data,
they see only the folders that the run needs. The outer process only waits. The inner one is the first process in the
new namespaces and starts the nodes. Through a pipe between them, the outer process reports signals. The pipe closes when
the outer process ends for any reason, and then the nodes stop. When the inner process ends, the kernel kills all
processes that are left.
"""
import contextlib, fcntl, os, re, shlex, shutil, signal, socket, subprocess, sys, tempfile, threading, time

sys.dont_write_bytecode = True  # the folder may be an installed one
sys.path.insert(0, os.path.dirname(__file__))  # missing with PYTHONSAFEPATH
import world

os.environ.pop("TZ", None)  # nodes have their own /etc/localtime

HERE = os.path.dirname(os.path.abspath(__file__))
VOLUMES = ["ram", "rom", "rpram", "logs", "ffs", "ffs1", "ffs2", "ffs3", "ffs4", "stb", "pns"]
# Nodes share the machine's clock, so their processes get no right to set it.
NO_CLOCK = ["setpriv", "--bounding-set", "-sys_time", "--inh-caps", "-sys_time"]
STOP_SECONDS = 10
MOST_NODES = 15  # their ids are 0x1011 to 0x10F1
USAGE = f"""usage: qoxrun [-n NODES] [--apart] [COMMAND...]    (in a checkout: ./run)

Starts a fresh node, sealed off from the machine, runs COMMAND in it and exits with its code.
COMMAND finds the node's folder in $QOX_NODE: its log, and its volumes such as ram.
Without a command the node runs until Ctrl-C.

  -n NODES    starts 1 to {MOST_NODES} nodes that can reach each other; COMMAND runs in the first one
  --apart     connects the nodes only by IP (10.0.0.N), so that messages between them need gateway routes"""


def search_path(build):
    return f"{build}:{build}/apps:{os.environ['PATH']}"


# --- outside -----------------------------------------------------------------------------------------------------

@contextlib.contextmanager
def run_folder(runs):
    """Makes a run's folder, and removes it at the end. This process locks the folder before giving it the name that sweep
    looks for, and keeps the lock until it ends."""
    folder = tempfile.mkdtemp(prefix=f"qox-run-{os.getpid()}-", dir=runs)
    fcntl.flock(os.open(folder, os.O_RDONLY), fcntl.LOCK_EX)
    os.rename(folder, root := f"{folder}.locked")
    try:
        yield root
    finally:
        shutil.rmtree(root, ignore_errors=True)


def sweep(runs):
    """Removes the folders of runs that were killed, whose locks are gone. /proc cannot show whether a run lives,
    because it may be in another container, or outside the node in which this process runs."""
    for name in os.listdir(runs):
        if re.fullmatch(r"qox-run-.*\.locked", name):
            path = os.path.join(runs, name)
            with contextlib.suppress(OSError):  # still locked, another user's, or removed meanwhile
                folder = os.open(path, os.O_RDONLY | os.O_DIRECTORY)
                try:
                    fcntl.flock(folder, fcntl.LOCK_EX | fcntl.LOCK_NB)
                    shutil.rmtree(path, ignore_errors=True)
                finally:
                    os.close(folder)


def outside(build, count, command):
    runs = build if os.access(f"{build}/CMakeCache.txt", os.W_OK) else tempfile.gettempdir()
    signals_read, signals_write = os.pipe()
    reported = []

    def report(number, _):
        reported.append(number)
        with contextlib.suppress(BrokenPipeError):  # the nodes have ended
            os.write(signals_write, bytes([number]))
        if number != signal.SIGINT or not command:
            # If a user's program was stopped, so was its nsenter. It would never collect the program's exit code, and
            # the kernel waits for that.
            subprocess.run(["pkill", "-KILL", "--runstates", "T", "-f", f"^nsenter .*/qox-run-{os.getpid()}-"])

    for number in (signal.SIGINT, signal.SIGTERM, signal.SIGHUP):
        if number != signal.SIGHUP or signal.getsignal(number) != signal.SIG_IGN:  # nohup ignores it
            signal.signal(number, report)
    signal.pthread_sigmask(signal.SIG_UNBLOCK, [signal.SIGINT])  # the starting script has blocked it until now
    sweep(runs)
    seal = ["env", "--ignore-signal=INT", "unshare", "--mount", "--net", "--ipc", "--pid", "--fork", "--kill-child",
            "--mount-proc", "--propagation", "private"]
    if os.getuid() != 0:
        seal += ["--user", "--map-root-user"]
    seal += NO_CLOCK
    with run_folder(runs) as root:
        check = subprocess.run([*seal, "ip", "link", "set", "lo", "up"], stderr=subprocess.DEVNULL)
        if check.returncode > 0:  # not if a signal has ended it
            print("a sealed node needs root or user namespaces (sysctl user.max_user_namespaces);\n"
                  "in a container, it needs more than the default rights: docker run --privileged", file=sys.stderr)
            return 1
        inner = subprocess.Popen([*seal, sys.executable, __file__, "--inside", build, root, str(count),
                                  str(signals_read), *command], pass_fds=[signals_read])
        os.close(signals_read)
        write_init_file(root, inner.pid)
        code = inner.wait()
    if code == 128 + signal.SIGINT and signal.SIGINT in reported:
        # A loop in the caller's shell ends only if a signal has ended this process.
        signal.signal(signal.SIGINT, signal.SIG_DFL)
        signal.raise_signal(signal.SIGINT)
    return code if code >= 0 else 128 - code


def write_init_file(root, unshare):
    """Writes the first sealed process's id on the machine to a file, which the scripts named enter read."""
    for _ in range(1000):
        try:
            child = open(f"/proc/{unshare}/task/{unshare}/children").read().split()
        except OSError:
            return
        if child:
            with open(f"{root}/init", "w") as file:
                file.write(child[0])
            return
        time.sleep(0.002)


# --- inside ------------------------------------------------------------------------------------------------------

# Run in each new network namespace, where the kernel's default is 10 datagrams in a UNIX socket. The start of one
# application nearly fills such a queue, and a full queue of the system log blocks all processes that write to it.
LONGER_QUEUES = "{ echo 512 >/proc/sys/net/unix/max_dgram_qlen; } 2>/dev/null || true"

ENTER = """#!/bin/sh
# Runs a command inside this node: {root}/enter COMMAND...
[ "$QOX_SEALED" = {top} ] || exec nsenter -t "$(cat {top}/init)" {user} -m -n -i -p {no_clock} env QOX_SEALED={top} {root}/enter "$@"
cd {root}
exec {network} env -u TZ {environment} "$@"
"""


class Children:
    """Collects the exit codes of all processes, as the first process of a process namespace must. Nothing else may collect
    them. That is why all Popen objects stay in kept: a deleted one would collect its process itself."""

    kept = []

    def __init__(self):
        self.ended, self.changed = {}, threading.Condition()
        threading.Thread(target=self.collect, daemon=True).start()

    def collect(self):
        while True:
            try:
                pid, status = os.waitpid(-1, 0)
            except ChildProcessError:
                time.sleep(0.005)
                continue
            with self.changed:
                self.ended[pid] = os.waitstatus_to_exitcode(status)
                self.changed.notify_all()

    def wait(self, pid, seconds=None):
        """Returns the process's exit code or -signal, or None if it still runs."""
        with self.changed:
            self.changed.wait_for(lambda: pid in self.ended, seconds)
            return self.ended.get(pid)


def system_log(path):
    listener = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
    listener.bind("/dev/log")
    os.chmod("/dev/log", 0o666)

    def copy():
        with open(path, "ab", buffering=0) as file:
            while True:
                file.write(listener.recv(65536).rstrip(b"\0\n") + b"\n")

    threading.Thread(target=copy, daemon=True).start()


def terminate(pid):
    with contextlib.suppress(ProcessLookupError):
        os.kill(pid, signal.SIGTERM)


class Node:
    children = None  # shared by all nodes; set after their networks have been made

    def __init__(self, build, top, number):
        self.build, self.top, self.number = build, top, number
        self.name = f"node{number}"
        self.root = f"{top}/{self.name}"
        self.log = f"{self.root}/log"
        self.network = []  # the words before a command that run it in this node's network
        for volume in VOLUMES:
            os.makedirs(f"{self.root}/{volume}")
        os.symlink(self.root, f"/run/{self.name}")  # a short name, for the kernel's core pattern
        self.programs = f"/run/{self.name}-programs"  # a name without blanks, for the application definition
        os.symlink(build, self.programs)
        subprocess.run(["mount", "-t", "tmpfs", "ram", f"{self.root}/ram"], check=True)
        for name in ("swconfig.txt", "swconfig_local.txt"):
            open(f"{self.root}/rom/{name}", "w").close()
        values = {"name": self.name, "nid": self.nid(number), "master": self.nid(1), "root": self.root}
        text = open(f"{HERE}/early.xml").read()
        for key, value in values.items():
            text = text.replace(f"@{key}@", value)
        if number > 1:
            text = re.sub(r".*on the master node only.*\n", "", text)
        for key, value in (setting.split("=") for setting in os.environ.get("QOX_SETTINGS", "").split()):
            if key.startswith("0x"):
                with open(f"{self.root}/rom/swconfig.txt", "a") as file:
                    print(f"{key}={value}", file=file)
            else:
                kind = "u32" if re.fullmatch("0x[0-9A-Fa-f]+|[0-9]+", value) else "string"
                text = text.replace("</config>", f'<tag name="{key}" type="{kind}">{value}</tag></config>')
        with open(f"{self.root}/early.xml", "w") as file:
            file.write(text)
        self.environment = {"QOX_CE_NAME": self.name, "QOX_NODE": self.root, "QOX_SEALED": top,
                            "PATH": search_path(build), "LD_LIBRARY_PATH": f"{build}:{build}/../lib",
                            "QOX_READY_FILE": f"{self.root}/ready", "PEXO_STATE": f"{self.root}/board",
                            "QOX_SYSCOM_NET": "/dev/shm/syscom" + (f"-{self.name}" if "QOX_APART" in os.environ else "")}

    @staticmethod
    def nid(number):
        return f"0x{0x1001 + 16 * number:X}"

    def write_enter(self):
        user = "" if os.environ.get("QOX_ROOT") else "-U --preserve-credentials"
        with open(f"{self.root}/enter", "w") as file:
            file.write(ENTER.format(root=shlex.quote(self.root), top=shlex.quote(self.top), user=user,
                                    network=" ".join(self.network), no_clock=" ".join(NO_CLOCK),
                                    environment=shlex.join(f"{k}={v}" for k, v in self.environment.items())))
        os.chmod(f"{self.root}/enter", 0o755)

    def start(self, words, **options):
        process = subprocess.Popen([*self.network, *words], env={**os.environ, **self.environment}, **options)
        Children.kept.append(process)
        return process

    def start_daemon(self, applications):
        self.applications = applications
        words = [f"{self.build}/qoxd", f"{self.root}/early.xml"]
        if applications:
            with contextlib.suppress(FileExistsError), open(f"{self.root}/rom/applications.txt", "x") as file:
                file.writelines(f"{name};{self.programs}/{name};;0;0;\n" for name in applications)
            words.append("/rom/applications.txt")
        # The log begins before the logging service runs. The daemon gets its own process group, because it ends the
        # whole group when it stops.
        self.daemon = self.start(["env", f"QOX_EARLY_LOGFILE={self.log}", *words], cwd=self.root,
                                 stdin=subprocess.DEVNULL, stdout=open(self.log, "ab"), stderr=subprocess.STDOUT,
                                 preexec_fn=lambda: os.setpgid(0, 0)).pid
        self.environment["QOX_CE_PID"] = str(self.daemon)
        self.write_enter()

    def is_up(self, seconds=60 * int(os.environ.get("AA_TEST_PATIENCE", 1))):
        started = time.monotonic()
        deadline = started + seconds
        while not os.path.exists(f"{self.root}/ready"):
            code = self.children.wait(self.daemon, max(0.003, (time.monotonic() - started) / 50))
            if code is not None or time.monotonic() > deadline:
                self.print_log("is not up in time" if code is None else f"ended with {code}")
                return False
        return True

    def print_log(self, why):
        """Also prints the end of the system log, where a daemon reports its own crash."""
        tail = [line for path in (self.log, f"{self.top}/syslog") for line in open(path, errors="replace").readlines()[-40:]]
        print(f"{self.name} {why}; the end of its log:\n", *tail, sep="", file=sys.stderr, flush=True)

    def reboot_if_asked(self):
        """Restarts the node if the device library has made the file "reboot", which stands for a reset of the board."""
        request = f"{self.root}/board/reboot"
        if not os.path.exists(request):
            return
        self.stop()
        self.stopped()
        with contextlib.suppress(FileNotFoundError):  # the node was still starting
            os.unlink(f"{self.root}/ready")
        os.unlink(request)
        self.start_daemon(self.applications)
        if self.is_up():
            print(f"{self.name} is up again after a reboot", flush=True)

    def stop(self):
        terminate(self.daemon)

    def stopped(self):
        code = self.children.wait(self.daemon, STOP_SECONDS)
        if code is None:
            print(f"{self.name} did not stop within {STOP_SECONDS} s", file=sys.stderr)


def connect(nodes):
    """Node 1 lives in the first network, with a bridge to one network for each further node."""
    run = lambda *words: subprocess.run(words, check=True)
    # Without an address of its own, the bridge takes its ports' lowest one, which changes when they come and go.
    run("ip", "link", "add", "lan", "address", "02:00:00:00:00:01", "type", "bridge")
    run("ip", "addr", "add", "10.0.0.1/24", "dev", "lan")
    run("ip", "link", "set", "lan", "up")
    for node in nodes[1:]:
        Children.kept.append(subprocess.Popen(["unshare", "--net", "sleep", "infinity"]))
        holder = Children.kept[-1].pid
        own = os.readlink("/proc/self/ns/net")
        while os.readlink(f"/proc/{holder}/ns/net") == own:
            time.sleep(0.001)
        node.network = ["nsenter", "-t", str(holder), "-n"]
        port = f"port{node.number}"
        run("ip", "link", "add", port, "type", "veth", "peer", "name", "lan", "netns", str(holder))
        run("ip", "link", "set", port, "master", "lan", "up")
        inside = [*node.network, "ip"]
        run(*node.network, "sh", "-c", LONGER_QUEUES)
        run(*inside, "link", "set", "lo", "up")
        run(*inside, "addr", "add", f"10.0.0.{node.number}/24", "dev", "lan")
        run(*inside, "link", "set", "lan", "up")


def inside(build, top, count, signals, command):
    started = time.monotonic()
    on_signal = lambda number: os._exit(128 + number)  # while the nodes start

    def listen():
        while number := os.read(signals, 1):
            on_signal(number[0])
        on_signal(signal.SIGTERM)  # the outer process has ended

    threading.Thread(target=listen, daemon=True).start()
    world.own_world(top, "990" if os.environ.get("QOX_ROOT") else "0", world.needed_in_homes(build, top, command))
    world.add_accounts()
    subprocess.run(["sh", "-c", LONGER_QUEUES])
    system_log(f"{top}/syslog")
    other = os.environ.get("QOX_OTHER_BUILD", build)
    nodes = [Node(other if number > 1 else build, top, number) for number in range(1, count + 1)]
    if count > 1:
        connect(nodes)
    Node.children = children = Children()
    for node in nodes:
        node.start_daemon([] if command else ["qoxecho", "qoxtalk"])
    try:
        if not all(node.is_up() for node in nodes):
            return 1
        if command:
            try:
                pid = nodes[0].start(command, restore_signals=True,
                                     preexec_fn=lambda: signal.signal(signal.SIGINT, signal.SIG_DFL)).pid
            except OSError as error:  # not a program, or in a folder that the node does not see, such as /tmp
                return refuse(f"cannot run {command[0]} in the node: {error.strerror}", 126)
            on_signal = lambda number: number == signal.SIGINT or terminate(pid)  # Ctrl-C also reaches COMMAND itself
            code = children.wait(pid)
            for node in nodes:  # tests kill daemons with SIGKILL
                if (end := children.wait(node.daemon, 0)) not in (None, 0, -signal.SIGKILL):
                    node.print_log(f"ended with {end}")
            return code if code >= 0 else 128 - code
        ended = threading.Event()
        on_signal = lambda _: ended.set()
        for node in nodes:
            print(f"{node.name} is up after {time.monotonic() - started:.1f} s\n"
                  f"  log    tail -f {shlex.quote(node.log)}\n"
                  f"  shell  {shlex.quote(f'{node.root}/enter')} nc localhost 15007", flush=True)
        print(f"two applications talk to each other: tail -f {shlex.quote(f'{top}/syslog')}\n"
              "Ctrl-C stops and removes it all", flush=True)
        reported = set()
        while not ended.wait(0.2):
            for node in nodes:
                node.reboot_if_asked()
                if node.daemon not in reported and (code := children.wait(node.daemon, 0)) is not None:
                    reported.add(node.daemon)
                    node.print_log(f"ended with {code}")
                    print(f"{node.root} stays until Ctrl-C", file=sys.stderr, flush=True)
        return 1 if reported else 0
    finally:
        for node in nodes:
            node.stop()
        for node in nodes:
            node.stopped()


def refuse(reason, code):
    print(reason, USAGE, sep="\n", file=sys.stderr)
    return code


def main(words):
    if words[:1] == ["--inside"]:
        build, top, count, signals, *command = words[1:]
        return inside(build, top, int(count), int(signals), command)
    build, *words = words
    build, count = os.path.abspath(build), 1
    if words[:1] == ["-n"]:
        count, words = "".join(words[1:2]), words[2:]
        if count not in map(str, range(1, MOST_NODES + 1)):
            return refuse(f"-n takes a number from 1 to {MOST_NODES}", 2)
    os.environ.pop("QOX_APART", None)  # inherited inside a node of --apart
    if words[:1] == ["--apart"]:
        os.environ["QOX_APART"], words = "1", words[1:]
    if words[:1] in (["-h"], ["--help"]):
        print(USAGE)
        return 0
    if words and words[0].startswith("-"):
        return refuse(f"unknown option {words[0]}", 2)
    if words and not shutil.which(words[0], path=search_path(build)):
        return refuse(f"no such command: {words[0]}", 127)
    if os.getuid() == 0:
        os.environ["QOX_ROOT"] = "1"
    return outside(build, int(count), words)


if __name__ == "__main__":
    code = main(sys.argv[1:])
    sys.stdout.flush()
    os._exit(code) if sys.argv[1:2] == ["--inside"] else sys.exit(code)
