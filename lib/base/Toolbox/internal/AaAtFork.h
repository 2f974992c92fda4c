#pragma once

// Like pthread_atfork, but the handlers are never removed. exit() removes those of pthread_atfork, and glibc
// then ends the process if another thread forks at that moment.
int aaAtFork(void (*before)(), void (*inParent)(), void (*inChild)());
