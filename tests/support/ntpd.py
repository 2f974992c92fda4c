#!/usr/bin/python3
"""Behaves like ntpd, as the script in /run/ntpd.json says, and adds its arguments to /run/ntpd.runs.
With "serve ADDRESS" it is a time server instead."""
import json, signal, socket, struct, sys, time


def script():
    with open("/run/ntpd.json") as file:
        return json.load(file)


def serve(listener):
    while True:
        request, sender = listener.recvfrom(512)
        now = struct.pack("!Q", int((time.time() + 2208988800) * 2**32) % 2**64)
        listener.sendto(struct.pack("!BBbbII4s", 0x24, 1, 4, -20, 0, 16, b"GPS") + now + request[40:48] + 2 * now, sender)


def answer(opcode, association, names, peers, followed):
    if opcode == 1:
        return b"".join(struct.pack("!HH", 100 + i, 0x9014) for i in reversed(range(len(peers))))
    if association == 0:
        return f'version="a, b", peer={100 + followed},\r\nrefid={peers[followed]["srcadr"]}, stratum=3\r\n'.encode()
    peer = peers[association - 100]
    if names == "filtoffset":
        return b'filtoffset= 0.00 0.\x99,"\xee' + f' {peer["filtoffset"]}'.encode() + 7 * b" 0.25" + b"\r\n"
    return ", ".join(f"{name}={peer.get(name, 0)}" for name in names.split(",")).encode()


def play(listener):
    while True:
        request, sender = listener.recvfrom(2048)
        _, opcode, sequence, _, association, _, count = struct.unpack("!BBHHHHH", request[:12])
        now = script()
        if now.get("hangs"):
            signal.signal(signal.SIGTERM, signal.SIG_IGN)
            continue
        data = answer(opcode, association, request[12:12 + count].decode(), now["peers"], now["followed"])
        for offset in reversed(range(0, len(data), 40)):
            part, more = data[offset:offset + 40], 0x20 * (offset + 40 < len(data))
            header = struct.pack("!BBHHHHH", 0x16, 0x80 | more | opcode, sequence, 0, association, offset,
                                 len(part) + now.get("lies", 0))
            listener.sendto(header + part, sender)


udp = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
if sys.argv[1] == "serve":
    udp.bind((sys.argv[2], 123))
    serve(udp)
if "-q" not in sys.argv:
    udp.bind(("127.0.0.1", 123))
with open("/run/ntpd.runs", "a") as runs:
    print(*sys.argv[1:], file=runs)
sys.exit(script().get("exit", 0)) if "-q" in sys.argv else play(udp)
