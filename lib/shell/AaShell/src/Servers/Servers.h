// Shared by the shell's servers.
#pragma once
#include "AaDescriptor.h"
#include "Shell.h"

constexpr char shellPrompt[] = "AaShell> ";

// Returns a socket bound to the address and port configured for the operators' servers, or none.
AaDescriptor aaShellOperatorSocket(i32 type, i32 protocol, u16 port, const char* caller);
// Calls serve for each new connection until the shell stops. tellFailure gets the text of an error.
void aaShellServeConnections(i32 listener, void (*serve)(i32 connection),
                             void (*tellFailure)(const char* error));
