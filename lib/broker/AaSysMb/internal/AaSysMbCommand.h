// Reads, checks and answers broker commands. Commands from outside are checked only here.
#pragma once
#include "AaSysMbProtocol.h"

// A received broker command with its header in host order.
struct AaMbCommand {
    void* message;
    TAaSysComMsgId id;
    SAaSysMbHeader header;
    const void* data; // the published payload, header.size bytes
    bool old;         // from an older peer, whose header ends before rsv
    bool whole;       // the payload is complete; otherwise MessageApiParamsCheck refuses the command
};

// Returns false after a print if the payload is incomplete or its byte order invalid. Drop the command then.
bool aaMbRead(void* message, AaMbCommand& command);
// Checks the commands of peers that build them without the client functions, and marks them as wanting an
// answer. Accepts all other commands.
AaMbStatus MessageApiParamsCheck(AaMbCommand& command);
// Answers a command if it wants an answer. The answer's sender is the broker with this CPID.
void AaSysMbSendReplyMsg(const AaMbCommand& command, AaMbStatus status, TAaSysComCpid broker);

bool aaMbIsCommand(TAaSysComMsgId id);
// Replaces the id of a command that only older peers use by today's id.
void BackwardCompatibilityCheck(void* message);

// Creates a command, with header.size bytes of data in a publication or forward. Returns NULL on failure.
void* aaMbCreate(TAaSysComMsgId id, const SAaSysMbHeader& header, TAaSysComSicad receiver,
                 const void* data = nullptr);
