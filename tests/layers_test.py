"""Checks the includes: a service may use the headers of other services, but not their src/, and only those of its own
or a lower layer (ARCHITECTURE.md)."""
import graphlib
import pathlib
import re
import sys
import unittest

TOP = pathlib.Path(__file__).resolve().parent.parent
LIB = TOP / "lib"
LAYERS = re.search(r"set\(SUBSYSTEMS ([^)]*)\)", (TOP / "CMakeLists.txt").read_text())[1].split()

# Every layer may print, report errors, read tags and R&D values, add shell commands and register troubleshooting files.
FOR_ALL_LAYERS = {"AaSysLog", "AaLinuxSysLog", "AaFeaturePrint", "AaSeverity", "AaError", "AaAssert", "AaReport",
                  "AaConfigTag", "AaTagValues", "AaConfigRad", "AaShell", "AaShellAsker", "AaTrbl", "AaTrblCollected"}
# Other calls to a higher layer, and calls that close a circle of services. (service, header): reason.
EXCEPTIONS = {
    ("AaConfigTagThread", "AaStartup"): "an application that a signal stops does not wait for the daemon's tags",
    ("AaErrorCrash", "AaStartupMonitor"): "an application reports its crash to the daemon",
    ("AaPEXO", "AaSysCom"): "the board's sockets take SysCom addresses",
    ("AaProCommand", "AaNodeStatus"): "a command that ends can change the node's status",
    ("AaProSupervision", "AaStartup"): "a critical thread is missed when a signal ends its application",
    ("AaRTOSApi", "IPC"): "the transport shares types with the calls that lead to it",
    ("AaShm", "AaMem"): "callers release an object's name with AaMemUnRef",
    ("AaStatistics", "AaFile"): "a histogram is written to a volume",
    ("AaSysCom", "AaSysComGw"): "SysCom's start creates the gateway EU",
    ("AaSysCom", "AaSysComLinkInternal"): "routes lead to links, which hand what they receive to the router",
    ("AaSysCom", "AaSysTimer"): "a queue's timers end with it",
    ("AaSysLog", "AaFileSicFtp"): "a node sends its logs to its parent",
    ("AaSysInfo", "AaStartup"): "a process that a signal stops does not wait for its measuring thread",
    ("AaSysLog", "AaLogCollector"): "one output device is a stream of the collector",
    ("AaSysLog", "AaProLoad"): "writes less while the processor is busy",
    ("AaSysTimeBase", "AaSysTimeZone"): "local time follows the zone",
    ("AaTrace", "AaLogCollector"): "a trace can go into the collector's stream, which adds records of its own",
}


def service(file):
    return file.relative_to(LIB).parts[1]


def layer(file):
    return LAYERS.index(file.relative_to(LIB).parts[0])


def includes():
    """Returns for each include: the file, the included name, and the header if a service offers it."""
    files = [f for f in LIB.rglob("*") if f.suffix in (".h", ".cpp") and "test" not in f.relative_to(LIB).parts]
    offered = {f.name: f for f in files if f.suffix == ".h" and "src" not in f.relative_to(LIB).parts}
    for file in files:
        for path in re.findall(r'^#include "([^"]+)"', file.read_text(), re.M):
            yield file, path, offered.get(path)


def circle(uses):
    """Returns a circle of services that use each other, if these pairs (service, used service) contain one."""
    graph = {}
    for user, used in uses:
        graph.setdefault(user, set()).add(used)
    try:
        graphlib.TopologicalSorter(graph).prepare()
    except graphlib.CycleError as e:
        return e.args[1]


class Layers(unittest.TestCase):
    maxDiff = None
    between = [(file, header) for file, _, header in includes() if header and service(header) != service(file)]
    # The lowest layer uses no other layer, not even the services that all other layers may use.
    calls = [(file, header) for file, header in between if header.stem not in FOR_ALL_LAYERS or layer(file) == 0]
    upwards = [(service(file), header.stem) for file, header in calls if layer(header) > layer(file)]

    def test_no_service_includes_files_from_the_src_of_another(self):
        def is_known(file, path):
            own = LIB.joinpath(*file.relative_to(LIB).parts[:2], "src")
            return any((folder / path).exists() for folder in (own, file.parent, TOP / "board"))

        self.assertEqual([], [f"{file.relative_to(TOP)}: {path}" for file, path, header in includes()
                              if not header and (".." in path or not is_known(file, path))])

    def test_every_call_upwards_or_round_a_circle_has_its_reason(self):
        uses = {(service(file), header.stem): (service(file), service(header)) for file, header in self.calls}
        sound = [use for call, use in uses.items() if call not in EXCEPTIONS]
        self.assertIsNone(circle(sound), "a new circle of services")
        closing = [call for call in EXCEPTIONS if call in uses and circle([*sound, uses[call]])]
        self.assertEqual(sorted(EXCEPTIONS), sorted({*self.upwards, *closing}))

    def test_calls_upwards_are_rare(self):
        self.assertLess(20 * len(self.upwards), sum(layer(file) != layer(header) for file, header in self.between))


if __name__ == "__main__":
    unittest.main(argv=sys.argv[:1])
