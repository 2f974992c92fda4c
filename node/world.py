"""Gives a sealed node its own "/", /dev, /etc, accounts and homes. Runs inside the node's namespaces."""
import ctypes, glob, os, re, shutil, subprocess, sys

HERE = os.path.dirname(os.path.abspath(__file__))
CRASH_HANDLER = next(filter(os.path.exists, (f"{HERE}/crashHandler.sh", f"{HERE}/../board/crashHandler.sh")))

# This process makes the mounts and most files itself: a program for each would take another second of processor time.
LIBC = ctypes.CDLL(None, use_errno=True)
BIND, MOVE, UNBINDABLE, PRIVATE = 1 << 12 | 1 << 14, 1 << 13, 1 << 17, 1 << 18  # BIND includes the mounts below


def mount(source, target, flags=0, kind=None, options=None):
    texts = [text and text.encode() for text in (source, target, kind, options)]
    if LIBC.mount(*texts[:3], ctypes.c_ulong(flags), texts[3]):
        error = ctypes.get_errno()
        raise OSError(error, f"cannot mount {source}: {os.strerror(error)}", target)


def tmpfs(name, target, mode="755"):
    os.makedirs(target, exist_ok=True)
    mount(name, target, kind="tmpfs", options=f"mode={mode}")


def show(entry, place):
    """Shows the entry at that place, which is made if it does not exist."""
    if os.path.isdir(entry):
        os.makedirs(place, exist_ok=True)
    else:
        os.makedirs(os.path.dirname(place), exist_ok=True)
        open(place, "a").close()
    mount(entry, place, BIND)


def mirror(folder, target, apart):
    """Makes target a folder of the node that shows the folder's entries. Subfolders in apart are treated in the same way."""
    os.makedirs(target, exist_ok=True)
    for entry in os.scandir(folder):
        place = f"{target}/{entry.name}"
        if entry.path in apart and entry.is_dir():
            mirror(entry.path, place, apart)
        elif entry.is_symlink():
            os.symlink(os.readlink(entry), place)
        elif entry.is_dir() or entry.is_file():
            show(entry.path, place)


def own_root(root):
    """Gives the node its own "/", which shows all entries of the machine's. It also gets what a station has: /data, and the
    crash handler in /opt/QOX. The daemon can make /raml there."""
    place = os.getcwd()
    tmpfs("qox-root", root)
    mount("", root, UNBINDABLE)  # otherwise, the mount of the folder above would include it
    mirror("/", root, ("/opt", "/opt/QOX"))
    os.makedirs(f"{root}/data", exist_ok=True)
    os.makedirs(f"{root}/opt/QOX", exist_ok=True)
    if not os.path.exists(f"{root}/opt/QOX/crashHandler.sh"):
        shutil.copy(CRASH_HANDLER, f"{root}/opt/QOX")
    os.chdir(root)
    mount("", root, PRIVATE)
    mount(".", "/", MOVE)
    os.chroot(".")
    os.chdir(place)


def own_dev(dev):
    tmpfs("dev", dev)
    for name in ("null", "zero", "full", "random", "urandom", "tty", "pts", "net/tun"):
        if os.path.exists(f"/dev/{name}"):  # the last one may be missing
            show(f"/dev/{name}", f"{dev}/{name}")
    tmpfs("shm", f"{dev}/shm", "1777")
    for name, target in (("ptmx", "pts/ptmx"), ("fd", "/proc/self/fd"), ("stdin", "fd/0"), ("stdout", "fd/1"), ("stderr", "fd/2")):
        os.symlink(target, f"{dev}/{name}")
    mount(dev, "/dev", BIND)


def own_etc(etc, group):
    tmpfs("qox-etc", etc)  # the board and the tests know a sealed node by this name
    subprocess.run(["cp", "-a", "/etc/.", etc], stderr=subprocess.DEVNULL)
    # Copies the files behind links: nodes and tests write here, and a link could lead to the machine's file.
    written = [name for name in ("passwd", "shadow", "group", ".pwd.lock", "ssh", "pam.d", "profile.d", "vsftpd.d",
                                 "vsftpd.chroot_list", "keys.d") if os.path.lexists(f"{etc}/{name}")]
    subprocess.run(["rm", "-rf", *written], cwd=etc, check=True)
    subprocess.run(["cp", "-aL", *written, etc], cwd="/etc", stderr=subprocess.DEVNULL)
    with open(f"{etc}/group", "a+") as file:
        file.seek(0)
        if not re.search("^btssw:", file.read(), re.M):
            print(f"btssw:x:{group}:", file=file)
    os.makedirs(f"{etc}/vsftpd.d", exist_ok=True)
    open(f"{etc}/vsftpd.chroot_list", "a").close()
    mount(etc, "/etc", BIND)


def own_world(top, group, in_sight):
    own_root(f"{top}/root")
    own_dev(f"{top}/dev")
    tmpfs("run", "/run")
    if not top.startswith("/tmp") and not os.getcwd().startswith("/tmp"):
        tmpfs("tmp", "/tmp", "1777")
    own_etc(f"{top}/etc", group)
    for name in ("kernel/core_pattern", "fs/suid_dumpable"):
        own = f"{top}/{os.path.basename(name)}"
        with open(own, "w") as file:
            file.write(open(f"/proc/sys/{name}").read())
        mount(own, f"/proc/sys/{name}", BIND)
    if os.path.isdir("/usr/share/zoneinfo"):  # a node compiles the zone of a fixed offset into this folder
        show("/usr/share/zoneinfo", "/run/zones/machine")
        os.mkdir("/run/zones/own")
        for name in os.listdir("/run/zones/machine"):
            os.symlink(f"/run/zones/machine/{name}", f"/run/zones/own/{name}")
        mount("/run/zones/own", "/usr/share/zoneinfo", BIND)
    for folder in ("/run/own/home", "/run/own/data", "/run/sshd", "/run/vsftpd/empty"):
        os.makedirs(folder)
    os.mkdir("/run/own/root", 0o700)
    for entry in in_sight:
        show(entry, f"/run/own{entry}")
    for name in ("btmp", "wtmp", "lastlog"):  # login records, which sshd writes
        if os.path.isfile(f"/var/log/{name}"):
            os.close(os.open(f"/run/own/{name}", os.O_CREAT, 0o600))
            mount(f"/run/own/{name}", f"/var/log/{name}", BIND)
    for folder in ("/root", "/home", "/data"):
        if os.path.isdir(folder):
            mount(f"/run/own{folder}", folder, BIND)
    subprocess.run(["ip", "link", "set", "lo", "up"], check=True)


def needed_in_homes(build, top, command):
    """Returns the entries of the machine's homes and /data that this run needs. .ssh folders are never included."""
    paths = [build, top, HERE, sys.executable, sys.prefix, sys.base_prefix, *os.environ["PATH"].split(":"), *command,
             os.getcwd(), *glob.glob("*")]
    forms = (form(path) for path in paths if os.path.exists(path) for form in (os.path.abspath, os.path.realpath))
    entries = (re.match(r"(/root|/home/[^/]+|/data)/(?!\.ssh(/|$))[^/\n]+", path) for path in forms)
    return sorted({entry[0] for entry in entries if entry})


def add_accounts():
    """Adds a station's users and groups, without passwords, to the node's /etc. All users get a home in the node's /home:
    the account service writes into homes, and those of system users are folders such as /usr/sbin."""
    users, groups = ([line.split(":") for line in open(f"/etc/{name}").read().splitlines() if line.count(":") > 2]
                     for name in ("passwd", "group"))
    free = (str(number) for number in range(900, 60000) if all(entry[2] != str(number) for entry in users + groups))
    for name, shell in (("rcfo0gca", "/bin/sh"), ("serviceuser", "/bin/sh"), ("sshd", "/sbin/nologin"), ("sftpusers4ru", None)):
        number = next(free) if os.environ.get("QOX_ROOT") else "0"  # a user namespace has no other
        if all(group[0] != name for group in groups):
            groups.append([name, "x", number, ""])
        if shell and all(user[0] != name for user in users):
            users.append([name, "x", number, number, "", "", shell])
            with open(os.open("/etc/shadow", os.O_WRONLY | os.O_APPEND | os.O_CREAT, 0o600), "w") as file:
                print(f"{name}:*:19000:0:99999:7:::", file=file)
            os.makedirs(f"/run/own/home/{name}", 0o700, exist_ok=True)
            os.chown(f"/run/own/home/{name}", int(number), int(number))
    for user in users:
        user[5:6] = ["/root" if user[0] == "root" else f"/home/{user[0]}"]
    for name, entries in (("passwd", users), ("group", groups)):
        with open(f"/etc/{name}", "w") as file:
            os.fchmod(file.fileno(), 0o644)
            file.writelines(":".join(entry) + "\n" for entry in entries)
