"""The library's message ids and CPIDs by the names that they have in its headers: from support.ids import *
python3 tests/support/ids.py lists the ids in use: id, name, file."""
import os, re, subprocess

HEX = "0x[0-9A-Fa-f]{3,4}"
CONSTANTS = (rf"[A-Z][A-Z0-9]*_\w+[ =]+{HEX}", rf"\w+Cpid = {HEX}", r"\w+_CPID [0-9]{3}",
             rf"(u16|TAaSysComMsgId) \w+(Id|Msg|Message|Request|Response) = {HEX}")


def taken():
    """Returns (id, name, file) of each id in use."""
    found = subprocess.run(["env", "LC_ALL=C", "grep", "-rEo", "--include=*.h", "--include=*.cpp", "--exclude-dir=test",
                            rf"\b({'|'.join(CONSTANTS)})\b", "lib"],
                           cwd=f"{os.path.dirname(__file__)}/../..", stdout=subprocess.PIPE, text=True, check=True).stdout
    return sorted((int(id, 0), name, file) for file, name, id in re.findall(r"(.+?):.*?(\w+)[ =]+(\w+)\n", found))


TAKEN = taken()
MESSAGES = [row for row in TAKEN if not re.search("_(CPID|CP|NODE)(_|$)|Cpid$", row[1])]
NAMED = {name: id for id, name, file in TAKEN if file.endswith(".h")}
__all__ = list(NAMED)
globals().update(NAMED)

if __name__ == "__main__":
    for id, name, file in TAKEN:
        print(f"0x{id:04X}  {name:54}  {file}")
