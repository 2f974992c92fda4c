"""The application that makes the calls of the time services (apps/clocks.cpp)."""
import subprocess

from support.courier import Dialogue

IN_SYNC, OK, NOT_OK = 1, 2, 3  # the states of a time server


def own_sbin():
    """Replaces the node's /usr/sbin by /run/sbin, which lacks the machine's ntpd."""
    subprocess.run(["sh", "-ec", """mkdir /run/sbin /run/sbin.machine; mount --bind /usr/sbin /run/sbin.machine
                    ln -s /run/sbin.machine/* /run/sbin; rm -f /run/sbin/ntpd; mount --bind /run/sbin /usr/sbin"""],
                   check=True)


class Clocks(Dialogue):
    def __init__(self, *before):
        """before: the words that start a command in another node."""
        super().__init__(*before, "clocks")

    def __call__(self, *order):
        """Returns the words of the answer as a list, or a single word without a list. Numbers are converted."""
        answer = [int(word) if word.lstrip("-").isdigit() else word for word in self.order(*order).split()]
        return answer[0] if len(answer) == 1 else answer
