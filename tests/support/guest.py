"""Runs a command under a kernel that has SCTP, Debian's user-mode-linux: guest.py BUILD COMMAND...

A test gets this kernel with run(..., guest=True); its sealed nodes are the same as usual. By hand:

    python3 tests/support/guest.py build python3 node/sealed.py build -n 2 --apart COMMAND

The guest is an ordinary process, which sees the machine's files read-only and has no network to it. It has one CPU and
slow system calls: boot once for a script, start few programs, send hundreds of messages and not thousands."""
import ctypes, glob, json, os, shlex, signal, subprocess, sys

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "..", "node"))
import sealed

MODULES = ["hmac", "ipv6", "sctp", "veth", "bridge"]  # without the first, an SCTP socket cannot listen
SLOWER = 3  # how many times slower than the machine
RESULT = "the guest's command ended with "
# Without new privileges, because an ordinary user's guest would run set-user-ID programs such as mount as nobody.
INIT = """#!/usr/bin/env -S setpriv --no-new-privs sh
export PATH=/usr/sbin:/usr/bin:/sbin:/bin
mount -t proc proc /proc
mkdir /dev/pts; mount -t devpts pts /dev/pts
mount -t tmpfs runs {runs}
{inside}
echo "{result}$?"
echo o >/proc/sysrq-trigger
sleep 60
"""


def outside(build, command):
    peers = f"{build}/peers"
    if not os.path.exists(f"{peers}/usr/bin/linux.uml"):
        sys.exit(f"user-mode-linux is not unpacked in {peers}: ./test does that")
    with sealed.run_folder(build) as scratch:
        os.mkdir(runs := f"{scratch}/runs")
        environment = {**os.environ, "QOX_GUEST": "1", "TMPDIR": runs, "PYTHONDONTWRITEBYTECODE": "1",
                       "AA_TEST_PATIENCE": str(SLOWER * int(os.environ.get("AA_TEST_PATIENCE", 1)))}
        with open(f"{scratch}/order", "w") as file:
            json.dump([peers, os.getcwd(), environment, command], file)
        with open(f"{scratch}/init", "w") as file:
            words = [sys.executable, "-B", os.path.abspath(__file__), "--inside", f"{scratch}/order"]
            file.write(INIT.format(runs=shlex.quote(runs), inside=shlex.join(words), result=RESULT))
        os.chmod(f"{scratch}/init", 0o700)
        return boot(peers, scratch)


def boot(peers, scratch):
    """Runs the kernel in its own process namespace, whose end also ends all its processes. The exit code of the command is
    in the output, because the kernel's exit code has no meaning."""
    seal = ["setpriv", "--pdeathsig", "KILL", "unshare", "--pid", "--fork", "--kill-child",
            *["--user", "--map-root-user"] * (os.getuid() != 0)]
    kernel = [f"{peers}/usr/bin/linux.uml", "mem=1G", "root=/dev/root", "rootfstype=hostfs", "rootflags=/", "ro", "quiet",
              f"init={scratch}/init", "con=null", "con0=null,fd:1", "uml_dir=.", "umid=guest"]
    libraries = ":".join(glob.glob(f"{peers}/usr/lib/*-linux-gnu"))
    # On one CPU, because each system call switches between the kernel's processes.
    os.sched_setaffinity(0, [ctypes.CDLL(None).sched_getcpu()])
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(1))
    # Started by a shell, because the kernel ends itself with signals, which a namespace's first process would not get.
    guest = subprocess.Popen([*seal, "sh", "-c", '"$@"; :', "sh", *kernel], cwd=scratch, start_new_session=True,
                             env={"PATH": os.environ["PATH"], "TMPDIR": "/dev/shm", "LD_LIBRARY_PATH": libraries},
                             stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, errors="replace")
    try:
        for line in guest.stdout:
            output, ended, code = line.partition(RESULT)
            print(output, end="", flush=True)
            if ended:
                return int(code)
        sys.exit("the guest ended before its command")
    finally:
        guest.kill()
        guest.wait()


def load_modules(peers):
    folder, = glob.glob(f"{peers}/usr/lib/uml/modules/*")
    needs = {os.path.basename(line.split(".ko:")[0]): line.replace(":", "").split() for line in open(f"{folder}/modules.dep")}
    libc = ctypes.CDLL(None, use_errno=True)
    for path in dict.fromkeys(path for name in MODULES for path in reversed(needs.get(name, []))):  # or built in
        image = open(f"{folder}/{path}", "rb").read()
        if libc.init_module(image, ctypes.c_ulong(len(image)), b""):
            sys.exit(f"{path}: {os.strerror(ctypes.get_errno())}")


def inside(order):
    peers, folder, environment, command = json.load(open(order))
    load_modules(peers)
    os.chdir(folder)
    os.execvpe(command[0], command, environment)


if __name__ == "__main__":
    if sys.argv[1:2] == ["--inside"]:
        inside(sys.argv[2])
    sys.exit(outside(os.path.abspath(sys.argv[1]), sys.argv[2:]) if sys.argv[2:] else __doc__)
