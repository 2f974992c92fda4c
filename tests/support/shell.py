"""The node's debug shell: ask("proc -c") returns the command's output."""
import os, socket, subprocess, sys, time

from support.node import PATIENCE

PROMPT = b"AaShell> "


def receive(connection, end=None):
    """Returns all text up to "end", or up to the end of the connection."""
    data = b""
    while end is None or not data.endswith(end):
        try:
            piece = connection.recv(65536)
        except ConnectionResetError:
            break
        if not piece:
            break
        data += piece
    return data


class Operator:
    def __init__(self, port=15007):
        self.connection = socket.create_connection(("127.0.0.1", port), timeout=40 * PATIENCE)
        assert receive(self.connection, PROMPT) == PROMPT

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.connection.close()

    def ask(self, line, *rest):
        for piece in (line + ("" if rest else "\r\n"), *rest):
            self.connection.sendall(piece.encode())
            if rest:
                time.sleep(0.02)
        return receive(self.connection, PROMPT).decode().removesuffix(PROMPT.decode())


def ask(line, enter=()):
    """enter: the words that run a command in another node, to ask its shell."""
    if enter:
        script = "import sys; from support.shell import ask; sys.stdout.buffer.write(ask(sys.argv[1]).encode())"
        return subprocess.check_output([*enter, sys.executable, "-Bc", script, line],
                                       env={**os.environ, "PYTHONPATH": f"{os.path.dirname(__file__)}/.."}).decode()
    with Operator() as operator:
        return operator.ask(line)
