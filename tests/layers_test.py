"""Who includes whom: a service knows another one's headers, never its src/, and looks down (ARCHITECTURE.md)."""
import pathlib
import re
import sys
import unittest

TOP = pathlib.Path(__file__).resolve().parent.parent
LIB = TOP / "lib"
LAYERS = re.search(r"set\(SUBSYSTEMS ([^)]*)\)", (TOP / "CMakeLists.txt").read_text())[1].split()

# From anywhere one may print, report, read tags and R&D values, add shell commands and register troubleshooting files.
EVERYBODY = {"AaSysLog", "AaLinuxSysLog", "AaError", "AaConfigTag", "AaTagValues", "AaConfigRad", "AaShell", "AaTrbl"}
# Further calls upwards: (service, header): why.
EXCEPTIONS = {
    ("AaErrorCrash", "AaStartupMonitor"): "an application tells its crash",
    ("AaPEXO", "AaSysCom"): "the board's sockets take SysCom addresses",
    ("AaStatistics", "AaFile"): "a histogram is written to a volume",
    ("AaSysCom", "AaSysComGw"): "SysCom's start creates the gateway EU",
    ("AaSysCom", "AaSysTimer"): "a queue's timers end with it",
    ("AaSysLog", "AaFileSicFtp"): "a node sends its logs to its parent",
    ("AaSysInfo", "AaStartup"): "a process that a signal stops does not wait for its measuring thread",
    ("AaSysLog", "AaLogCollector"): "one output device is a stream of the collector",
    ("AaSysLog", "AaProLoad"): "writes less while the processor is busy",
    ("AaSysTimeBase", "AaSysTimeZone"): "local time follows the zone",
}


def includes():
    """(file, its service, what it includes, that header if a service offers it)"""
    files = [f for f in LIB.rglob("*") if f.suffix in (".h", ".cpp") and "test" not in f.relative_to(LIB).parts]
    offered = {f.name: f for f in files if f.suffix == ".h" and "src" not in f.relative_to(LIB).parts}
    for file in files:
        for path in re.findall(r'^#include "([^"]+)"', file.read_text(), re.M):
            yield file, file.relative_to(LIB).parts[1], path, offered.get(path)


def layer(file):
    return LAYERS.index(file.relative_to(LIB).parts[0])


class Layers(unittest.TestCase):
    maxDiff = None
    between = [(file, service, header) for file, service, _, header in includes()
               if header and layer(header) != layer(file)]
    upwards = [(service, header.stem) for file, service, header in between
               if layer(header) > layer(file) and header.stem not in EVERYBODY]

    def test_nobody_reaches_into_another_service(self):
        def is_known(file, path):
            own = LIB.joinpath(*file.relative_to(LIB).parts[:2], "src")
            return any((folder / path).exists() for folder in (own, file.parent, TOP / "board"))

        self.assertEqual([], [f"{file.relative_to(TOP)}: {path}" for file, _, path, header in includes()
                              if not header and (".." in path or not is_known(file, path))])

    def test_every_call_upwards_has_its_reason(self):
        self.assertEqual(sorted(EXCEPTIONS), sorted(set(self.upwards)))

    def test_calls_upwards_are_rare(self):
        self.assertLess(20 * len(self.upwards), len(self.between))


if __name__ == "__main__":
    unittest.main(argv=sys.argv[:1])
