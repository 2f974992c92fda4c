"""The application of the memory tracing tests."""
import os, re, sys

from support.courier import Dialogue
from support.node import text
from support.shell import ask

BUILD = os.path.abspath(sys.argv[1])
RAM = os.path.join(os.environ.get("QOX_NODE", ""), "ram")
# A sanitizer puts its own malloc in front of the library's.
OWN_MALLOC = not re.search(r"^AA_SANITIZE:\w+=(address|thread)", text(f"{BUILD}/CMakeCache.txt"), re.M)


class Probe(Dialogue):
    def __init__(self, *before):
        super().__init__(*before, f"{BUILD}/apps/memprobe")
        self.pid = int(self.greeting)

    def __call__(self, *order):
        return int(self.order(*order))

    def shell(self, line):
        return ask(f"{line} @{self.pid}")
