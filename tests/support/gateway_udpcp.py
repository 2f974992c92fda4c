"""For the tests of UDPCP. Node 1 has the default settings; node 2 uses checksums and single-ack mode."""
import os

from support.gateway import *
from support.node import PATIENCE

OWN = (HOST, 4021)
ACK_MODE, CRC_IN_USE = 0x1005D, 0x1005E
TAGS = {"aaudpcp.retransmit_timer": 150 * PATIENCE, "aaudpcp.sbit": 0, "aaudpcp.senddelay": 2, "aaudpcp.burstsize": 20,
        "aasyscom.gw.udpcp.packets_priority": 5, "aasyscom.gw.udpcp.task.scheduler": 1}
os.environ["QOX_SETTINGS"] = " ".join(f"qox.service.{name}={value}" for name, value in TAGS.items())


def setUpModule():
    with Node(2) as node:
        node.parameter(ACK_MODE, 2)  # the parameter overrides the tag
        node.parameter(CRC_IN_USE, 2)
