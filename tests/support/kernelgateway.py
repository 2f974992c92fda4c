"""The classes of gateway.py for tests of the kernel gateway, whose routes need no hops."""
from support.courier import LOCAL, unpack, words
from support.gateway import LONGEST, REG_EXT, REG_LPM, REMOVE_ALL, UP, GatewayCase, Node, entries
from support.ids import *
from support.node import wait_for

KERNEL_GATEWAY, LIST = LOCAL | AASYSCOM_KERNELGW_CPID, AASYSCOM_GW_ROUTE_INFO_EXT_REQ_MSG


class KernelNode(Node):
    def __init__(self, *arguments):
        super().__init__(*arguments)
        assert wait_for(lambda: self.call("kernelonline"), 20)

    def register(self, route):
        if route.prefix is None:
            return unpack(self.ask(KERNEL_GATEWAY, REG_EXT, route.request())[136:148])
        return unpack(self.ask(KERNEL_GATEWAY, REG_LPM, route.request())[140:152])

    def hop(self, address):
        pass

    def watch(self, id):
        """Subscribes to the route's status, and waits until the route is up."""
        assert self.supervise(id) == 0
        while (event := self.link_event()) != (id, UP):
            assert event, "the route does not come up"
        return id

    def remove(self, id):
        return self.call("kernelremove", id)

    def clear(self):
        """Removes the routes one by one, because the removal of all would keep their subscriptions."""
        return sum(not self.remove(route.id) for route in self.routes())

    def remove_all(self):
        return unpack(self.ask(KERNEL_GATEWAY, REMOVE_ALL))[0]

    def frames(self):
        frames = [self.ask(KERNEL_GATEWAY, LIST, words(7, 1))]
        while not unpack(frames[-1][20:24])[0]:
            frames.append(self.receive(LIST + 1).payload)
        return frames

    def routes(self):
        return [entry for frame in self.frames() for entry in entries(frame)]


class KernelGatewayCase(GatewayCase):
    """All tests share their applications, because programs start slowly under load."""

    nodes = {}

    def enter(self, number):
        if number not in self.nodes:
            self.nodes[number] = KernelNode(number)
            self.addClassCleanup(lambda: self.assertEqual(0, self.nodes.pop(number).end()))
        self.addCleanup(self.reset, self.nodes[number])
        return self.nodes[number]

    def reset(self, node):
        self.assertEqual(0, node.clear())
        while node.receive(seconds=0.001):
            pass

    def assertEveryPayloadSizeReturns(self):
        """Checks the smallest size, the largest, and some between."""
        for count, size, step in ((10, 0, 1), (40, LONGEST - 39 * 1676, 1676)):
            self.assertEqual(count, self.node.echo(self.other.nid, count, size, step))

    def join(self, *arguments, **named):
        """Adds both routes, subscribes to them, and waits until they are up."""
        ids = super().join(*arguments, **named)
        return [node.watch(id) for node, id in zip((self.node, self.other), ids)]
