// Reading and writing of the shell's servers. Whatever waits here ends when the shell stops.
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

constexpr std::chrono::seconds shellLongestStall{10}; // of a peer that doesn't read

// The event that ends every wait; once set it stays set.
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
// Until the socket has one of the poll events.
EShellWait aaShellWait(i32 socket, i16 events, ShellDeadline deadline = shellWaitsForever);
// The same for a command, whose asker may hang up or give up meanwhile.
EShellWait aaShellWaitInCommand(i32 socket, i16 events, ShellDeadline deadline);
// Until when the asker of the calling thread's commands waits, if it can't hang up; NULL for one that can.
void aaShellSetAskersPatience(const std::atomic<ShellDeadline>* deadline);

// AaShellGetCmd with a time limit.
i32 aaShellReadLine(i32 socket, char* buffer, u64 size, ShellDeadline deadline);

// False when the peer is gone or has not taken anything for too long.
bool aaShellSend(i32 socket, const char* data, size_t length);

// Owns a connection and is the calling thread's output for the time of a scope.
class ConnectionOutput {
public:
    explicit ConnectionOutput(i32 socket);
    ~ConnectionOutput();
    ConnectionOutput(const ConnectionOutput&) = delete;
    ConnectionOutput& operator=(const ConnectionOutput&) = delete;

    static i32 socketOfThread(); // of the calling thread's output, -1 when that is no connection

private:
    SAaShellOutputFile output_{};
};
