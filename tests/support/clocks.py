"""The application that makes the calls of the time services (apps/clocks.cpp)."""
import subprocess

from courier import Dialogue

IN_SYNC, OK, NOT_OK = 1, 2, 3  # the states of a time server


def own_sbin():
    """The node gets a /usr/sbin of its own, which is /run/sbin, without the machine's ntpd."""
    subprocess.run(["sh", "-ec", """mkdir /run/sbin /run/sbin.machine; mount --bind /usr/sbin /run/sbin.machine
                    ln -s /run/sbin.machine/* /run/sbin; rm -f /run/sbin/ntpd; mount --bind /run/sbin /usr/sbin"""],
                   check=True)


class Clocks(Dialogue):
    def __init__(self, *before):
        """before: words that bring it into another node."""
        super().__init__(*before, "clocks")

    def __call__(self, *order):
        """The words of its answer, numbers as numbers; one alone without a list."""
        answer = [int(word) if word.lstrip("-").isdigit() else word for word in self.order(*order).split()]
        return answer[0] if len(answer) == 1 else answer
