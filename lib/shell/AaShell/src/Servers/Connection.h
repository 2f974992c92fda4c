// Reading and writing for the shell's servers. Every wait here ends when the shell stops.
#pragma once
#include "AaDescriptor.h"
#include "Shell.h"
#include <atomic>
#include <chrono>

using ShellDeadline = std::chrono::steady_clock::time_point;
constexpr ShellDeadline shellWaitsForever = ShellDeadline::max();
inline ShellDeadline aaShellWithin(std::chrono::milliseconds time)
{
    return std::chrono::steady_clock::now() + time;
}

constexpr std::chrono::seconds shellLongestStall{10}; // how long a peer may read nothing

// The event that ends every wait. Once set, it stays set.
void aaShellStopEventOpen();
bool aaShellStopEventIsOpen();
bool aaShellStopEventSet();
void aaShellStopEventClose();

enum EShellWait : i32 {
    EShellWait_Ready = 0,
    EShellWait_Stop = -6,
    EShellWait_Failed = -7,
    EShellWait_TimeOut = -8,
    EShellWait_AskerGone = -9
};
// Waits until the socket has one of the poll events.
EShellWait aaShellWait(i32 socket, i16 events, ShellDeadline deadline = shellWaitsForever);
// Like aaShellWait, for a command: it also ends when the operator hangs up or stops waiting.
EShellWait aaShellWaitInCommand(i32 socket, i16 events, ShellDeadline deadline);
// Sets how long the requester of the calling thread's commands waits; NULL if it can hang up.
void aaShellSetAskersPatience(const std::atomic<ShellDeadline>* deadline);

// AaShellGetCmd with a time limit.
i32 aaShellReadLine(i32 socket, char* buffer, u64 size, ShellDeadline deadline);

// Returns false when the peer is gone or has read nothing for too long.
bool aaShellSend(i32 socket, const char* data, size_t length);

// Owns a connection. While the object exists, the calling thread's output goes there.
class ConnectionOutput {
public:
    explicit ConnectionOutput(i32 socket);
    ~ConnectionOutput();
    ConnectionOutput(const ConnectionOutput&) = delete;
    ConnectionOutput& operator=(const ConnectionOutput&) = delete;

    static i32 socketOfThread(); // the socket of the calling thread's output; -1 if that is no connection

private:
    SAaShellOutputFile output_{};
};
