"""Who includes whom: a service knows another one's headers, never its src/, and looks down (ARCHITECTURE.md)."""
import pathlib
import re
import sys
import unittest

TOP = pathlib.Path(__file__).resolve().parent.parent
LAYERS = re.search(r"set\(SUBSYSTEMS ([^)]*)\)", (TOP / "CMakeLists.txt").read_text())[1].split()

# What every service may use, whatever its layer.
EVERYBODY = re.compile(r"AaSysLog|AaLinuxSysLog|AaConfigTag|AaConfigRad|AaPro|AaSysTime|AaSysTimer|AaFile\w*|AaShell|"
                       r"AaSysCom|AaSysMb|AaStartup|AaTrbl")
# Further calls upwards, each with its reason.
EXCEPTIONS = {
    ("AaError", "AaStartupMonitor"),  # an application tells its crash
    ("AaSysCom", "AaEuSelf"),  # the thread's id, on the way of every message
    ("AaSysCom", "AaSysComGw"),  # the gateways belong to the router
    ("AaConfig", "AaPostmortem"),  # the last prints of a feature are part of crash reports
    ("AaSysLog", "AaProLoad"),  # writes less while the processor is busy
    ("AaSysLog", "AaLogCollector"),
    ("AaSysLog", "AaZipContainer"),
}


def layer(header):
    return LAYERS.index(header.relative_to(TOP / "lib").parts[0])


class Layers(unittest.TestCase):
    def test_includes(self):
        parts = lambda f: f.relative_to(TOP).parts
        files = [f for f in (TOP / "lib").rglob("*") if f.suffix in (".h", ".cpp") and "test" not in parts(f)]
        offered = {f.name: f for f in files if f.suffix == ".h" and "src" not in parts(f)}
        wrong = []
        for file in files:
            service = file.relative_to(TOP / "lib").parts[1]
            for path in re.findall(r'^#include "([^"]+)"', file.read_text(), re.M):
                name = pathlib.Path(path).stem
                header = offered.get(path)
                if not header:
                    own = TOP / "lib" / file.relative_to(TOP / "lib").parts[0] / service / "src" / path
                    known = own.exists() or (file.parent / path).exists() or (TOP / "board" / path).exists()
                    if not known:
                        wrong.append(f"{file.relative_to(TOP)} reaches into another service: {path}")
                elif (layer(header) > layer(file) and service != "AaStartup" and not EVERYBODY.fullmatch(name)
                      and (service, name) not in EXCEPTIONS):
                    wrong.append(f"{file.relative_to(TOP)} looks up to {path}")
        self.assertEqual([], wrong)


if __name__ == "__main__":
    unittest.main(argv=sys.argv[:1])
