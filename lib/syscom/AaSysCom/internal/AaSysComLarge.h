// Large messages contain a descriptor of their payload. A payload that fits into a normal message follows the
// descriptor (inline). Any other payload is a shared-memory object, which belongs to the owner of the
// message.
//
// The descriptor contains the address at which a process has mapped the object. It is valid only in this
// process (mapper), and only this process unmaps it. If the owner of a large message dies, the transport's
// clean-up frees the object through msgCleanupCallbacksTable.
#pragma once
#include "AaSysComMsg.h"
#include "IPC.h"

struct SAaSysComLargeMsgDescriptor {
    u32 format; // 1
    u32 size;   // of the real payload
    u32 location;
    u32 mapper;  // the process in which address is valid
    u64 address; // 0: not mapped
    char id[256];
};
static_assert(sizeof(SAaSysComLargeMsgDescriptor) == 280 &&
                  offsetof(SAaSysComLargeMsgDescriptor, address) == 16 &&
                  offsetof(SAaSysComLargeMsgDescriptor, id) == 24,
              "every process of the node reads it");

enum AaSysComLargeLocation : u32 { AaSysComLargeLocation_Inline = 0, AaSysComLargeLocation_Object = 1 };
constexpr u32 aaSysComLargeInlineHead = 32; // an inline payload begins here
constexpr u32 aaSysComLargeMaxInline = aaSysComMaxPayload - aaSysComLargeInlineHead;

enum AaSysComLargeResult : u32 {
    AaSysComLargeResult_Ok = 0,
    AaSysComLargeResult_PoolExhausted = 2,
    AaSysComLargeResult_SystemCall = 3,
    AaSysComLargeResult_NoName = 4,
    AaSysComLargeResult_Malformed = 8,
    AaSysComLargeResult_NullDescriptor = 9,
    AaSysComLargeResult_RemoveFailed = 10
};

// Buffers of the pool are aligned, so descriptors are used in place.
u32 AaSysComLargePayloadAlloc(SAaSysComLargeMsgDescriptor* descriptor);
u32 AaSysComLargePayloadFree(SAaSysComLargeMsgDescriptor* descriptor);
u32 AaSysComLargePayloadLookup(SAaSysComLargeMsgDescriptor* descriptor);
u32 AaSysComLargePayloadUnlookup(SAaSysComLargeMsgDescriptor* descriptor);
int aaSysComLargePayloadOpen(const SAaSysComLargeMsgDescriptor& descriptor); // its object, or -1
void AaSysComLargePoolUnreserve(u32 bytes);
u32 AaSysComCheckAndUnmapLargeMsgPayload(void* message);
u32 AaSysComLargeMsgSanityCheck(const void* message, u32 severity, u32 feature, const char* text);

// The payload of a large message, mapped if necessary, or NULL; and its size.
void* aaSysComLargePayload(void* message, const char* function);
u32 aaSysComLargePayloadSize(const void* message);
// Copy a part of a payload that aaSysComLargePayload has returned. The caller checks the range. They access
// the object as a file, because page faults of a mapping that is used only once cost much more than the copy.
void aaSysComLargeRead(void* message, u32 offset, void* bytes, u32 size);
void aaSysComLargeWrite(void* message, u32 offset, const void* bytes, u32 size);
// Unmaps the payload. Call this before the message gets another owner.
void aaSysComLargeRelease(void* message);
u32 aaSysComLargeSupport(); // non-zero when this EU or EE takes large messages

extern const TIpcMsgCleanup msgCleanupCallbacksTable[2];

// Start: the CE first, then every process.
void AaSysComInitLargeMsgs();
void AaSysComInitLargeMsgsEE();
