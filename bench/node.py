"""What does a node cost? Prints the time until daemon and application are up, idle CPU use and private memory.
python3 bench/node.py BUILD"""
import os, subprocess, sys, time

sys.path.insert(0, os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "tests"))
from support.node import SEALED, Application, text, wait_for

IDLE_SECONDS = 20


def cpu_ms(pid):
    fields = text(f"/proc/{pid}/stat").rsplit(")", 1)[1].split()
    return (int(fields[11]) + int(fields[12])) * 1000 / os.sysconf("SC_CLK_TCK")


def wake_ups(pid):
    return sum(int(line.split()[1]) for task in os.listdir(f"/proc/{pid}/task")
               for line in text(f"/proc/{pid}/task/{task}/status").splitlines() if "ctxt_switches" in line)


def private_kb(pid):
    return sum(int(line.split()[1]) for line in text(f"/proc/{pid}/smaps_rollup").splitlines()
               if line.startswith("Private"))


def start_daemon():
    ready = f"{os.environ['QOX_NODE']}/bench-ready"
    started = time.perf_counter()
    process = subprocess.Popen(["unshare", "--net", "qoxd", f"{os.environ['QOX_NODE']}/early.xml"],
                               env={**os.environ, "QOX_CE_NAME": "bench", "QOX_READY_FILE": ready},
                               stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
    wait_for(lambda: os.path.exists(ready), 60)
    took = time.perf_counter() - started
    process.terminate()
    process.wait()
    os.unlink(ready)
    return took


def start_application():
    started = time.perf_counter()
    application = Application("stopping", "functions")
    application.line()
    return time.perf_counter() - started, application


if "QOX_SEALED" not in os.environ:
    os.execv(sys.executable, [sys.executable, SEALED, sys.argv[1], sys.executable, *sys.argv])
print(f"daemon up after       {1000 * min(start_daemon() for _ in range(3)):8.1f} ms")
took, applications = zip(*[start_application() for _ in range(3)])
print(f"application up after  {1000 * min(took):8.1f} ms")
time.sleep(1)
for name, pid in (("daemon", int(os.environ["QOX_CE_PID"])), ("application", applications[0].pid)):
    before = cpu_ms(pid), wake_ups(pid)
    time.sleep(IDLE_SECONDS)
    after = cpu_ms(pid), wake_ups(pid)
    print(f"idle {name:12}     {(after[0] - before[0]) / IDLE_SECONDS / 10:8.2f} % CPU, "
          f"{(after[1] - before[1]) / IDLE_SECONDS:.0f} wake-ups/s, {private_kb(pid)} kB private memory, "
          f"{len(os.listdir(f'/proc/{pid}/task'))} threads")
