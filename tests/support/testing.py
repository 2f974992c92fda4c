"""The application tests/apps/testing.cpp, on the first or the second node."""
import os

from support.courier import Dialogue
from support.node import wait_for
from support.shell import ask

NODE1, NODE2 = 0x1011, 0x1021
ENTER_NODE2 = f"{os.environ.get('QOX_NODE')}/../node2/enter"


class Testing(Dialogue):
    def __init__(self, remote=False):
        super().__init__(*[ENTER_NODE2] * remote, "testing")
        self.pid = int(self.greeting)
        self.route = f"@{self.pid}" + f"#{NODE2:#x}" * remote
        assert wait_for(lambda: self.ask("lines 1 1") == "0\n", 20)

    def ask(self, line):
        return ask(line + self.route)
