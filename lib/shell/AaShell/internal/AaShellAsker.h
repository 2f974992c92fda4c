// For commands that may wait forever. They must end when their operator has left, to free the shell.
#pragma once

// Returns false when the calling thread's command has lost its operator, or when the shell stops.
bool aaShellAskerWaits();
