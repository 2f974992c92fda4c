"""Do history and compressing devices cost the thread that prints, and how long does a runtime log take?
python3 bench/logs.py BUILD"""
import os, struct, subprocess, sys, time

sys.path.insert(0, os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "tests"))
from support.courier import LOCAL, Courier
from support.logs import NODE, reset
from support.node import SEALED, Application

if "QOX_SEALED" not in os.environ:
    os.execv(sys.executable, [sys.executable, SEALED, sys.argv[1], sys.executable, *map(os.path.abspath, sys.argv)])

UDP = {"udpaddress": 0x7F000001, "udpport": 9}
for name, tags in (("plain UDP", {**UDP, "outputmode": 2}), ("history and LZ4", {**UDP, "outputmode": 7, "compression.enabled": 1})) * 2:
    reset(tags)
    print(f"{name:16}", *Application(f"{sys.argv[1]}/bench/paced_print").end(60)[0])

with Courier() as courier:
    def runtime_log(path):
        started = time.perf_counter()
        courier.ask(LOCAL + 0x601, 0x096F, struct.pack("I240sII", 0, path, 0, 0))
        return 1000 * (time.perf_counter() - started)

    print(f"runtime log: plain {runtime_log(b'/ram/rt.log'):.0f} ms, xz {runtime_log(b'/ram/rt.log.xz'):.0f} ms", end="")
    started = time.perf_counter()
    subprocess.run(["xz", "-0kf", f"{NODE}/ram/rt.log"], check=True)
    print(f"; xz -0 alone on its {os.path.getsize(f'{NODE}/ram/rt.log')} bytes {1000 * (time.perf_counter() - started):.0f} ms")
