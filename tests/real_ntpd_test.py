"""The network time service with the real ntpd, whose attempts to set the clock do nothing."""
import os, shlex, subprocess, time, unittest

from support import node
from support.clocks import IN_SYNC, NOT_OK, Clocks, own_sbin
from support.courier import dialogue
from support.node import wait_for

SCRIPTED = os.path.join(node.TOP, "tests", "support", "ntpd.py")


class RealNtpd(unittest.TestCase):
    def test_the_real_ntpd_follows_a_server(self):
        own_sbin()
        clocks = dialogue(self, Clocks)
        own = 991 if os.environ.get("QOX_ROOT") else 0
        for name, line in (("passwd", f"ntp:x:{own}:{own}::/:/bin/false"), ("group", f"ntp:x:{own}:")):
            with open(f"/etc/{name}", "a") as file:
                print(line, file=file)
        with open("/run/sbin/ntpd", "w") as file:
            print("#!/bin/sh\nexec clocks", shlex.join(node.peer("usr/sbin/ntpd")), '"$@"', file=file)
        os.chmod("/run/sbin/ntpd", 0o755)
        server = subprocess.Popen(["/run/node2/enter", SCRIPTED, "serve", "10.0.0.2"])
        self.addCleanup(lambda: (server.kill(), server.wait()))
        self.assertEqual(0, clocks("configure", 0, "10.0.0.2", "10.0.0.77"))
        self.assertTrue(wait_for(lambda: clocks("connected"), 40), node.log()[-4000:])
        self.assertTrue(wait_for(lambda: time.sleep(0.3) or clocks("states")[1::3] == [IN_SYNC, NOT_OK], 40),
                        node.log()[-4000:])
        self.assertEqual(0, clocks("stop"))


if __name__ == "__main__":
    node.run(nodes=2)
