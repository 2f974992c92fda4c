"""Runs print.cpp in a node whose log volume lies in memory, as on a station, and keeps all prints. On a disk: see logs.py.
python3 bench/print.py BUILD"""
import os, subprocess, sys

sys.path.insert(0, os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "tests"))
from support.logs import NODE, reset
from support.node import SEALED

if "QOX_SEALED" not in os.environ:
    os.execv(sys.executable, [sys.executable, SEALED, sys.argv[1], sys.executable, *map(os.path.abspath, sys.argv)])

reset({"buffersize": 1 << 30, "runtimelogsize": 3 << 28},
      lambda: subprocess.run(["mount", "-t", "tmpfs", "log", f"{NODE}/rpram"], check=True))
sys.exit(subprocess.run([f"{sys.argv[1]}/bench/print"]).returncode)
