"""Reads the log of the node in which the test runs, and restarts the node with other settings of the logging service."""
import os, re, signal, subprocess

from support.node import text, wait_for

NODE = os.environ.get("QOX_NODE")
STARTUP = f"{NODE}/ram/startup_DEFAULT.log"
daemons = []


def log():
    return text(f"{NODE}/log")


class Since:
    """Reads the text that is added to a file from now on, by default to the node's log."""

    def __init__(self, path=f"{NODE}/log"):
        self.path, self.end, self.text = path, os.path.getsize(path), ""

    def read(self):
        with open(self.path, "rb") as file:
            file.seek(self.end)
            self.text += file.read().decode(errors="replace")
            self.end = file.tell()
        return self.text

    def has(self, text):
        return text in self.read()


def kill():
    old = int(os.environ["QOX_CE_PID"])
    os.killpg(old, signal.SIGKILL)
    assert wait_for(lambda: daemons and daemons[-1].poll() is not None or not os.path.exists(f"/proc/{old}"))


def start(tags={}):
    """Starts a killed node with these tags of the logging service."""
    lines = "".join(f'<tag name="qox.service.aasyslog.{name}" type="{"u32" if isinstance(value, int) else "string"}">'
                    f"{value}</tag>\n" for name, value in tags.items())
    write(f"{NODE}/changed.xml", text(f"{NODE}/early.xml").replace("</config>", lines + "</config>").encode())
    if os.path.exists(f"{NODE}/ready"):
        os.unlink(f"{NODE}/ready")
    write(STARTUP, b"")
    with open(f"{NODE}/log", "w") as output:
        daemons.append(subprocess.Popen(["qoxd", f"{NODE}/changed.xml"], stdin=subprocess.DEVNULL, stdout=output,
                                        stderr=output, preexec_fn=os.setpgrp))
    os.environ["QOX_CE_PID"] = str(daemons[-1].pid)


def reset(tags={}, meanwhile=lambda: None):
    """Kills the node, and starts it with these tags of the logging service."""
    kill()
    meanwhile()
    start(tags)
    done = "Remaining pm steps: 0"
    # While the log volume is full, the node prints to the system log, which also has the lines of earlier daemons.
    outside = re.compile(rf"QOX\[{os.environ['QOX_CE_PID']}\].*{done}")
    assert wait_for(lambda: os.path.exists(f"{NODE}/ready") and (
        done in log() + text(STARTUP) or outside.search(text(f"{os.path.dirname(NODE)}/syslog")))), log()[-3000:]


def write(path, content):
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "wb") as file:
        file.write(content)
