// A thread's crash leaves a report only when the thread has its own stack for signal handlers, or a stack
// overflow finds none, and lets the fatal signals through.
#pragma once

// Sees to both for the calling thread; the stack lasts until it ends. Again and again is fine.
void aaSignalStackSet();
