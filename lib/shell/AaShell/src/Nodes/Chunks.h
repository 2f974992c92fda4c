// A command's output on its way to another node: chunks that each fit a message and can be read alone.
#pragma once
#include "AaMessage.h"
#include "AaShellMsg.h"
#include "Servers/Connection.h"
#include "Shell.h"
#include <semaphore>
#include <string>

static_assert(sizeof(SAaShellCmdExecReq) == 124 && sizeof(SAaShellCmdExecChunk) == 12,
              "they travel between nodes");

constexpr i32 shellBadAnswer = -4;
constexpr i32 shellNoAnswer = -5;
constexpr u32 shellLongestPatienceMs = 20000; // of a requester, from chunk to chunk

bool aaShellMayCompress();

// The calling thread's output for the time of a scope: the answer to a request. While the command runs, empty
// pieces tell the requester to wait on, and it sends them back: with a status once it has given up.
class ChunkOutput : SAaShellOutput {
public:
    ChunkOutput(TAaSysComSicad requester, bool compress);
    ~ChunkOutput();
    ChunkOutput(const ChunkOutput&) = delete;
    ChunkOutput& operator=(const ChunkOutput&) = delete;

    void finish(i32 failure = 0); // sends the last chunk; one with a failure carries no text

private:
    static void write(SAaShellOutput* output, const char* data, u32 length);
    void send(TAaSysComMsgId id);
    void renewPatience();
    static u32 remind(void* output); // the body of an EU of its own
    void endReminder();

    const TAaSysComSicad requester_;
    const bool compress_;
    i32 status_ = 0; // not 0: the rest of the output is given up
    std::string text_;
    std::atomic<bool> requesterHasLeft_{false};
    std::atomic<ShellDeadline> patience_;
    TAaProEuId reminder_ = 0;
    std::binary_semaphore ended_{0};
};

// A chunk as it came, outside the message pool. Nothing in it is believed before it is printed.
class ReceivedChunk {
public:
    explicit ReceivedChunk(const AaMessage& message);
    i32 printToShell() const; // 0, its status, or shellBadAnswer

private:
    i32 printFrame() const;

    SAaShellCmdExecChunk head_;
    std::string data_;
};
