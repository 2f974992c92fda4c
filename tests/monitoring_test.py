"""The monitors of a running node, sampling every second. The limits are tested against scripted /proc files."""
import contextlib, glob, io, lzma, os, re, shutil, signal, struct, subprocess, sys, threading, time, unittest, zipfile

from support.courier import LOCAL, Courier, unpack
from support.ids import *
from support.node import log, run_each, text, wait_for
from support.shell import ask
from support.snapshot import snapshot

NODE = os.environ.get("QOX_NODE", "")
BASE = f"{NODE}/rpram/aasysinfo"
RUNTIME = f"{BASE}/runtime"
CPU = AASYSINFO_CPU_OVERLOAD_IND_MSG
CORE_SET = AASYSINFO_CPU_CORE_SET_OVERLOAD_IND_MSG
MEMORY = AASYSINFO_MEMORY_OVERLOAD_IND_MSG
APPLICATION = AASYSINFO_APPLICATION_OVERLOAD_IND_MSG
DIRECTORY = AASYSINFO_FS_OVERLOAD_IND_MSG
BEGIN, END = 0, 1
TIME = r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ;"
CORES = os.sysconf("SC_NPROCESSORS_ONLN")
FAST = {"memory.startup.time": 0, "cpu.startup.time": 0, "memory.sampling.time": 1, "cpu.sampling.time": 1,
        "syscom.sampling.time": 1, "process.discovery.interval": 1, "rad.control.mode": 0}
started = []


def until(condition):
    result = wait_for(lambda: condition() or time.sleep(0.05), 40)
    assert result, "the condition did not become true:\n" + "\n".join([*sorted(os.listdir(RUNTIME)), *log().splitlines()[-30:]])
    return result


def write(path, content):
    with open(path, "w") as file:
        file.write(content)


def stop(how=signal.SIGTERM):
    daemon = int(os.environ["QOX_CE_PID"])
    with contextlib.suppress(ProcessLookupError):
        os.kill(daemon, how)
    for process in started:
        process.wait()
    assert wait_for(lambda: not os.path.exists(f"/proc/{daemon}"), 40)


def restart(period=1000, quota_file=None, extra="", **settings):
    """Starts the node again, with fast monitors that begin a new file every "period" seconds."""
    stop()
    tags = "".join(f'<tag name="qox.service.aasysinfo.{name.replace("_", ".")}" '
                   f'type="{"string" if isinstance(value, str) else "u32"}">{value}</tag>\n'
                   for name, value in (FAST | settings).items())
    write(f"{NODE}/fast.xml", text(f"{NODE}/early.xml").replace("</config>", tags + extra + "</config>"))
    write(f"{NODE}/rom/swconfig.txt", "".join(f"{key}={period}\n" for key in ("0x100AD", "0x100B4", "0x100D9"))
          + "0x100E1=0\n")  # any share of a core counts as busy, because a loaded machine may give a process little time
    if quota_file:
        write(f"{NODE}/ram/SysinfoQuota.xml", f"<service>{quota_file}</service>")
    os.unlink(f"{NODE}/ready")
    with open(f"{NODE}/log", "ab") as output:
        started.append(subprocess.Popen(["qoxd", f"{NODE}/fast.xml"], stdout=output, stderr=output, cwd=NODE,
                                        preexec_fn=os.setpgrp))
    os.environ["QOX_CE_PID"] = str(started[-1].pid)
    assert wait_for(lambda: os.path.exists(f"{NODE}/ready"), 40)


def files(pattern, folder=RUNTIME):
    return sorted(glob.glob(f"{folder}/{pattern}"))


def lines(path):
    with (lzma.open if path.endswith(".xz") else open)(path, "rt") as file:
        return file.read().splitlines()


def rows(series):
    """Returns the rows of the file that is being written."""
    return [row for path in files(f"{series}_*.csv") for row in text(path).splitlines()[1:]]


def more_rows(series, count=2):
    before = len(rows(series))
    until(lambda: len(rows(series)) >= before + count)


def figures(row):
    return [float(field) for field in row.split(";")[1:-1]]


def stranger(name, code):
    """Starts a process that does not use the library."""
    os.symlink(sys.executable, f"{NODE}/{name}")
    own = text("/proc/thread-self/comm").rstrip()
    # The child inherits the name, because the monitors keep the first name that they read.
    write("/proc/thread-self/comm", name)
    try:
        return subprocess.Popen([sys.executable, "-Sc", code], executable=f"{NODE}/{name}", stdin=subprocess.PIPE)
    finally:
        write("/proc/thread-self/comm", own)


def cover(path, content):
    """Replaces a file of the kernel for this node alone. Returns a function that changes its text."""
    own = f"{NODE}/{os.path.basename(path)}"
    write(own, content)
    subprocess.run(["mount", "--bind", own, path], check=True)
    descriptor = os.open(own, os.O_WRONLY)
    return lambda content: os.pwrite(descriptor, content.encode(), 0)


@contextlib.contextmanager
def subscriber(*ids):
    with Courier() as courier:
        for id in ids:
            courier.subscribe(id, zone=15)
        yield courier


class Monitoring(unittest.TestCase):
    def tearDown(self):
        stop()

    def test_rows_go_on_while_processes_come_and_go(self):
        restart(extra='<tag name="qox.service.aamemadapter.heap.tracing.enable" type="u32">1</tag>')
        daemon = f"/proc/{started[-1].pid}"
        with Courier() as steady:
            series = f"ProcessMemory_courier_{steady.process.pid}"
            more_rows(series)
            self.assertRegex(lines(files(f"{series}_0001_*Z.csv")[0])[0], r"^time stamp;USS.*\(Total:[1-9]\d* kB\);$")
            self.assertRegex(rows(series)[-1], rf"^{TIME}([1-9]\d*;){{2}}(\d+;){{4}}$")
            self.assertRegex(rows("SystemMemory")[-1], rf"^{TIME}(\d+;){{7}}$")
            self.assertRegex(until(lambda: rows("SystemCpu"))[-1], rf"^{TIME}(\d+\.\d;){{{7 * CORES}}}$")
            self.assertRegex(rows("MessagePoolUsage")[-1], rf"^{TIME}\d+;$")

            for victim in [Courier() for _ in range(3)]:
                victim.process.kill()
                victim.end()
            self.assertEqual(0, Courier().end())
            busy = stranger("a b) c", "import time\nheld = b'x' * 30_000_000\n"
                                      "while True: time.sleep(0.1); sum(range(1_000_000))")
            own = f"ProcessMemory_abc_{busy.pid}"
            until(lambda: any(0 < sum(figures(row)) <= 110 for row in rows(f"ProcessCpu_abc_{busy.pid}")))
            until(lambda: any(figures(row)[0] > 30_000 for row in rows(own)))
            more_rows(own, 1)
            self.assertRegex(rows(own)[-1], rf"^{TIME}(\d+;){{3}}$")
            unique = sum(map(int, re.findall(r"Private_(?:Clean|Dirty): +(\d+)", text(f"/proc/{busy.pid}/smaps"))))
            self.assertAlmostEqual(unique, figures(rows(own)[-1])[0], delta=1000)
            volume, row = os.statvfs(f"{NODE}/ram"), ask("sysinfo -s")
            self.assertIn(f"/ram/ usage [kB] (Total:{volume.f_blocks * volume.f_frsize // 1024} kB)", row)
            self.assertRegex(ask("sysinfo -a"), rf"(?s)Uptime.*Cpu0 idle.*\n{busy.pid};abc;3\d{{4}};\d+;(\d+\.\d\d;){{4}}")
            busy.kill()
            busy.communicate()
            until(lambda: len(files("*_abc_*.xz")) == 2 and not files("*_abc_*.csv"))
            self.assertNotIn("_abc_", subprocess.getoutput(f"ls -l {daemon}/fd"))
            more_rows(series)
            self.assertEqual([str(started[-1].pid), str(steady.process.pid)],
                             re.findall(r"\w+;(\d+);[1-9]\d*;", ask("sysinfo -i")))
            for address in re.findall(r"0x(\w+) .* AaSysInfo", ask("cpid -c")):
                steady.send(LOCAL + int(address, 16), 0x7777)
            until(lambda: "AaSysInfo" not in ask("msgpool -C"))
            steady.process.terminate()
            self.assertEqual(0, steady.process.wait())
            self.assertIn("Shutting down at EE level", log())
            self.assertNotIn("is leaking memory", log())  # the open file of its samples must not be reported as a leak either
        self.assertIn("- memorySamplingTime             = 1\r\n", ask("sysinfo -c"))
        self.assertNotIn("Uptime", ask("sysinfo -ls"))

    def test_rotation_keeps_history_and_quota(self):
        restart(period=2, cpu_maximum_files_history=3, syscom_files_quota=20000, syscom_minimum_files_history=1)
        for name in ("SystemCpu_9998_x.csv.xz", "SystemCpu_9999_x.csv.xz", "SystemCpu", "SystemCpu_x_y"):
            write(f"{RUNTIME}/{name}", "stray")
        os.mkfifo(f"{RUNTIME}/SystemCpu_0002_pipe")
        for number in (2, 3, 4):
            write(f"{BASE}/pm_1/MessagePoolUsage_000{number}_x.csv.xz", "x" * 9000)
        # Any file number from 4 on, because older files are removed again.
        for series in ("SystemCpu", "SystemMemory", "MessagePoolUsage"):
            until(lambda: files(f"{series}_000[4-9]_*.xz") or files(f"{series}_00[1-9]?_*.xz"))
        self.assertEqual([], files("SystemCpu_999*"))
        for series in ("SystemCpu", "SystemMemory", "ProcessMemory_QOX_*", "MessagePoolUsage"):
            header, *written = lines(files(f"{series}_000?_*.csv.xz")[0])
            self.assertTrue(header.startswith("time stamp;") and all(re.match(TIME, row) for row in written))
        self.assertEqual([0, 1], [len(files(f"Mess*_{number}_*", f"{BASE}/pm_1")) for number in ("0002", "0004")])
        until(lambda: not files("SystemCpu_0002_*.xz"))
        self.assertTrue(files("SystemCpu_0001_*.xz"))

    def test_generations_and_snapshots(self):
        restart()
        more_rows("SystemMemory")
        stop(signal.SIGKILL)
        crashed = os.path.basename(files("SystemMemory_*")[0])
        os.rmdir(f"{BASE}upload/runtime")
        write(f"{BASE}upload/runtime", "in the way")
        restart(period=1, system_commands="echo a;echo $(id);no-such-program")
        self.assertGreater(len(lines(f"{BASE}/pm_1/{crashed}.xz")), 2)
        self.assertEqual([], files("*.csv", f"{BASE}/pm_1"))
        until(lambda: files("SystemMemory_0002*"))
        taken = snapshot("*sysinfo*")
        self.assertEqual({"runtime_sysinfo.zip", "pm_1_sysinfo.zip", "pm_2_sysinfo.zip", "unrecognized_sysinfo"},
                         set(taken))
        self.assertEqual(b"in the way", taken["unrecognized_sysinfo"])
        archive = zipfile.ZipFile(io.BytesIO(taken["runtime_sysinfo.zip"]))
        members = {name: lzma.decompress(archive.read(name)).decode() for name in archive.namelist()}
        self.assertEqual(len(members), len(archive.namelist()))
        self.assertRegex(members.pop("fsDump.txt.xz"), r"(?s)^ls -lR .* 2>&1\n.*\nmount 2>&1\n.*\ndf 2>&1\n")
        self.assertIn("echo a 2>&1\na\necho $(id) 2>&1\n$(id)\n", members.pop("commandOutputDump.txt.xz"))
        self.assertLessEqual({"SystemMemory_0001", "SystemMemory_0002"}, {name[:17] for name in members})
        self.assertEqual([], files("*sysinfo*.zip", f"{NODE}/ram") + files("*Dump*", f"{NODE}/ram"))
        shutil.rmtree(f"{BASE}/pm_2")
        write(f"{BASE}/pm_2", "in the way")
        restart()
        self.assertTrue(os.path.exists(f"{BASE}/pm_2/{crashed}.xz"))

    def test_a_full_volume_loses_only_its_rows(self):
        stop()
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=1m", "small", BASE], check=True)
        restart(period=4)
        until(lambda: rows("SystemMemory"))  # one row is enough: each file has only four
        subprocess.run("cat /dev/zero >ballast", cwd=BASE, shell=True, stderr=subprocess.DEVNULL)
        number = int(files("SystemMemory_*.csv")[-1].split("_")[-2]) + 1
        reported = lambda what: len(set(re.findall(rf"<(\S+)> .*{what}", log())))  # counts the log lines by their times
        until(lambda: reported("Failed in AaFileFlush .*/SystemMemory_"))
        samples = reported("MemoryCeThread: collected")
        until(lambda: reported("MemoryCeThread: collected") > samples + 3)
        self.assertEqual(1, reported("Failed in AaFileFlush .*/SystemMemory_"))
        os.unlink(f"{BASE}/ballast")
        written = lambda: [text(path) for path in files("SystemMemory_*.csv") if int(path.split("_")[-2]) >= number]
        self.assertRegex(until(lambda: [each for each in written() if re.search(TIME, each)])[0], rf"^time stamp;.*\n{TIME}")

    def test_memory_limits(self):
        meminfo = lambda free: (f"MemTotal: 100000000 kB\nMemFree: {free:9} kB\nBuffers: 0 kB\nCached: 0 kB\n"
                                "SReclaimable: 0 kB\nSUnreclaim: 7 kB\n")
        set_free = cover("/proc/meminfo", meminfo(50_000_000))
        write(f"{NODE}/ram/SysinfoQuota.xml", "<a>" * 100000)
        restart()
        more_rows("SystemMemory")
        self.assertAlmostEqual(50_000_000, figures(rows("SystemMemory")[-1])[1], delta=500_000)
        os.makedirs(f"{NODE}/ram/d" + "/deep" * 300)
        write(f"{NODE}/ram/SysinfoQuota.xml",
              '<service><memory><system maxUsedSystemMemory="50" maxUsedRam="99999999999"/><processes><process '
              'name="hog">20000</process></processes><fs><dir name="/ram/d">100</dir></fs></memory></service>')
        ask("sysinfo -x")
        with subscriber(MEMORY, DIRECTORY, APPLICATION) as courier:
            for id in (0, 1):
                set_free(meminfo(49_000_000))
                self.assertEqual((id, BEGIN, 51, 50), unpack(courier.receive().payload))
                set_free(meminfo(50_000_000))
                self.assertEqual((id, END, 50, 50), unpack(courier.receive().payload))

            reported = lambda layout, id: struct.unpack(layout, courier.receive(id).payload)
            path = courier.path("/ram/d").encode().ljust(240, b"\0")
            with open(f"{NODE}/ram/d/sparse", "w") as file:
                file.truncate(5 << 30)
            self.assertEqual((1, BEGIN, 5 << 20, 100, path), reported("=IIQQ240s", DIRECTORY))
            os.unlink(f"{NODE}/ram/d/sparse")
            self.assertEqual((1, END, 0, 100, path), reported("=IIQQ240s", DIRECTORY))

            hog = stranger("hog", "held = b'x' * 50_000_000\ninput()")
            id, status, pid, pss, limit, name = reported("=IIi4xQQ16s", APPLICATION)
            self.assertEqual((1, BEGIN, hog.pid, True, 20000), (id, status, pid, pss > limit, limit))
            self.assertEqual(b"hog", name.rstrip(b"\0"))
            hog.kill()
            hog.communicate()
            self.assertEqual((1, END, hog.pid), reported("=IIi36x", APPLICATION))

    def test_limits_that_came_after_the_start(self):
        restart(memory_startup_time=8)
        write(f"{NODE}/ram/SysinfoQuota.xml", '<service><memory><system maxUsedRam="51"/></memory></service>')
        until(lambda: "maxUsedRam=51% " in log())

    def test_cpu_limits(self):
        def stat(user, idle):
            line = lambda times: f"{int(user * times):12} 0 0 {int(idle * times):12} 0 0 0 0 0 0\n"
            return f"cpu  {line(CORES)}" + "".join(f"cpu{core} {line(1)}" for core in range(CORES)) + "intr 0\n"

        def tick():
            """Adds the ticks of a whole sample, so that it does not matter how rarely this thread runs."""
            ticks = [0, 0]
            while not time.sleep(0.05):
                ticks[not busy.is_set()] += 10 * os.sysconf("SC_CLK_TCK")
                set_stat(stat(*ticks))

        set_stat, busy = cover("/proc/stat", stat(0, 0)), threading.Event()
        threading.Thread(target=tick, daemon=True).start()
        restart(quota_file='<CPU><system maxUsedTotalCpu="50" maxUsedNormalCpu="9000000" samples="2"/><ClusterCPU_/>'
                           '<ClusterCPU_0#0 maxUsedTotalCpu="50.5" samples="2"/></CPU>')
        with subscriber(CPU, CORE_SET) as courier:
            for id, status in ((0, BEGIN), (0, END), (1, BEGIN)):
                busy.set() if status == BEGIN else busy.clear()
                for message, rest in ((CPU, ()), (CORE_SET, (1, 2) + 64 * (0,))):
                    reported = unpack(courier.receive(message).payload)
                    self.assertEqual((id, status, 0, status == BEGIN, 50, *rest), (*reported[:3], reported[3] > 50, *reported[4:]))
        until(lambda: "top threads CPU usage report [1/10] process=" in log())

    def test_a_filling_pool_is_reported(self):
        restart(syscom_report_threshold="99;30", extra='<tag name="sys.ce.msgpool.size" type="u32">16</tag>')
        with Courier() as courier:
            for _ in range(110):
                courier.send(courier.address, 0x7777, bytes(60000))
            until(lambda: files("MessagePoolUsageReport_0001_*.xz") and not files("MessagePoolUsageReport*.csv"))
        until(lambda: figures(rows("MessagePoolUsage")[-1])[0] < 30)
        report, = files("MessagePoolUsageReport*")
        self.assertRegex("\n".join(lines(report)), r"(?s)^timestamp;reason.*\n\d{8}T\d{6}Z;threshold\(30\);\n\nNr;.*;courier;")

    def test_containers(self):
        os.environ["PATH"] = f"{NODE}:{os.environ['PATH']}"
        write(f"{NODE}/running", "web $(x)\nmute\n")
        write(f"{NODE}/lxc-ls", f"#!/bin/sh\ncat {NODE}/running")
        write(f"{NODE}/lxc-info", "#!/bin/sh\n[ \"$2\" = 'web $(x)' ] && "
                                  "printf 'CPU use: %s\\nMemory use: 123456789\\n' $(($(date +%s%N) / 4))")
        for tool in ("lxc-ls", "lxc-info"):
            os.chmod(f"{NODE}/{tool}", 0o755)
        restart(lxc_monitoring=1, memory_minimum_days_history=1, memory_maximum_days_history=2)
        for time in range(3):  # a container that starts and ends
            write(f"{RUNTIME}/LxcInfo_restless_0001_{time}.csv.xz", "")
        until(lambda: any(re.search(r"\.\d{6}Z;123457;[23]\d;", row) for row in rows("LxcInfo_web*")))
        self.assertEqual([], rows("LxcInfo_mute"))
        write(f"{NODE}/running", "")
        until(lambda: len(files("LxcInfo_[wm]*.xz")) == 2 and not files("LxcInfo_*.csv"))
        more_rows("SystemMemory", 4)


if __name__ == "__main__":
    run_each()
