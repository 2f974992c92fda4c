#pragma once

// What pthread_atfork does, for good. Its entries go at exit(), and glibc ends a process in which another
// thread forks just then.
int aaAtFork(void (*before)(), void (*inParent)(), void (*inChild)());
