// What the servers share.
#pragma once
#include "AaDescriptor.h"
#include "Shell.h"

constexpr char shellPrompt[] = "AaShell> ";

// A socket bound to the address and port that are configured for the operators' servers, or none.
AaDescriptor aaShellOperatorSocket(i32 type, i32 protocol, u16 port, const char* caller);
// Accepts a connection; -1 after a failure, which is printed and, when there is no room for one, awaited.
i32 aaShellAccept(i32 listener, const char* caller);
