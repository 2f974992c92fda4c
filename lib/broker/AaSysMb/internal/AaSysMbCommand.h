// Taking in and answering broker commands: what comes from outside is checked here, once.
#pragma once
#include "AaSysMbProtocol.h"

// A received broker command with its header in host order.
struct AaMbCommand {
    void* message;
    TAaSysComMsgId id;
    SAaSysMbHeader header;
    const void* data; // the published payload, header.size bytes
    bool old;         // from an older peer, whose header ends before rsv
    bool whole;       // false only for a command that aaMbCheckRaw refuses
};

// The payload must lie in the message completely, the byte order be known. False: the command is to be
// dropped, which was printed.
bool aaMbRead(void* message, AaMbCommand& command);
// Commands of peers that build them themselves are marked for their answers and checked; others are accepted.
AaMbStatus aaMbCheckRaw(AaMbCommand& command);
// Answers a command that asked for it, as the broker with that CPID.
void aaMbReply(const AaMbCommand& command, AaMbStatus status, TAaSysComCpid broker);

bool aaMbIsCommand(TAaSysComMsgId id);
// Gives a command of older peers the id that is in use today.
void aaMbModernId(void* message);

// A command with this header and, behind it, header.size bytes of data. NULL when it cannot be created.
void* aaMbCreate(TAaSysComMsgId id, const SAaSysMbHeader& header, TAaSysComSicad receiver,
                 const void* data = nullptr);
