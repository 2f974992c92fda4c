// For commands that wait without a limit: one whose operator has left must not keep the shell from others.
#pragma once

// False once nobody waits any more for what the calling thread's command prints, or the shell stops.
bool aaShellAskerWaits();
