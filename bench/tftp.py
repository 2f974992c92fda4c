"""Transfers 20 MB by TFTP from and to the node's server and tftpd-hpa, with the same client and block size.
python3 bench/tftp.py BUILD"""
import os, subprocess, sys, time

sys.path.insert(0, os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "tests"))
from support.node import SEALED, peer, text, wait_for
from support.transfer import here, make

SIZE, ROUNDS, OTHER_PORT = 20_000_000, 5, 6900


def seconds(port, *command):
    started = time.perf_counter()
    subprocess.run([*peer("usr/bin/tftp"), "-m", "binary", "127.0.0.1", str(port), "-c", *command], check=True)
    took = time.perf_counter() - started
    assert wait_for(lambda: here("/ram/copy").stat().st_size == SIZE)
    here("/ram/copy").unlink()
    return took


if "QOX_SEALED" not in os.environ:
    os.execv(sys.executable, [sys.executable, SEALED, sys.argv[1], sys.executable, *sys.argv])
make(here("/ram/file"), SIZE)
server = subprocess.Popen([*peer("usr/sbin/in.tftpd"), "-L", "-4", "-c", "-u", "root", "-a", f":{OTHER_PORT}", "-s", here("")])
assert wait_for(lambda: f":{OTHER_PORT:04X} " in text("/proc/net/udp"))
for command in (("get", "/ram/file", here("/ram/copy")), ("put", here("/ram/file"), "/ram/copy")):
    ours, theirs = map(min, zip(*[(seconds(69, *command), seconds(OTHER_PORT, *command)) for _ in range(ROUNDS)]))
    print(f"{command[0]}, blocks of 512: node {ours:.2f} s, tftpd-hpa {theirs:.2f} s, ratio {ours / theirs:.2f}")
server.kill()
