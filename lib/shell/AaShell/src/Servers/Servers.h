// The EUs through which command lines enter a process. Each gives 0 when the shell has stopped, and a
// negative result when it can't serve.
#pragma once
#include "AaDescriptor.h"
#include "Shell.h"

u32 AaShellSrv(void*);                  // lines of the node's other processes
u32 AaShellRouterStreamSrv(void* port); // operators by TCP
u32 AaShellRouterDgramSrv(void* port);  // and by UDP

constexpr char shellPrompt[] = "AaShell> ";

// A socket bound to the address and port that are configured for the operators' servers, or none.
AaDescriptor AaShellInitInetSocket(i32 type, i32 protocol, u16 port, const char* caller);
// Accepts a connection; -1 after a failure, which is printed and, when there is no room for one, awaited.
i32 aaShellAccept(i32 listener, const char* caller);
