// A thread needs its own stack for signal handlers, or a stack overflow ends the process without a report.
#pragma once

// Gives the calling thread one that lasts until it ends. Again and again is fine.
void aaSignalStackSet();
