// Sends a command's output to another node in chunks. Each chunk fits a message and can be read alone.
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
constexpr u32 shellLongestPatienceMs = 20000; // the longest time that a requester waits for the next chunk

bool aaShellMayCompress();

// While it exists, the calling thread's output goes to the requester. Until the command ends, empty chunks
// ask the requester to keep waiting. It returns them, with a status other than 0 if it has given up.
class ChunkOutput : SAaShellOutput {
public:
    ChunkOutput(TAaSysComSicad requester, bool compress);
    ~ChunkOutput();
    ChunkOutput(const ChunkOutput&) = delete;
    ChunkOutput& operator=(const ChunkOutput&) = delete;

    void finish(i32 failure = 0); // sends the last chunk; after a failure it has no text

private:
    static void write(SAaShellOutput* output, const char* data, u32 length);
    void send(TAaSysComMsgId id);
    void renewPatience();
    static u32 remind(void* output); // runs in its own EU
    void endReminder();

    const TAaSysComSicad requester_;
    const bool compress_;
    i32 status_ = 0; // not 0: the rest of the output is dropped
    std::string text_;
    std::atomic<bool> requesterHasLeft_{false};
    std::atomic<ShellDeadline> patience_;
    TAaProEuId reminder_ = 0;
    std::binary_semaphore ended_{0};
};

// A copy of a received chunk, outside the message pool. It is checked before it is printed.
class ReceivedChunk {
public:
    explicit ReceivedChunk(const AaMessage& message);
    i32 printToShell() const; // returns 0, the chunk's status, or shellBadAnswer

private:
    i32 printFrame() const;

    SAaShellCmdExecChunk head_;
    std::string data_;
};
