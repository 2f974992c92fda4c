// Large messages: the message carries a descriptor; the payload follows it inline while it fits into a normal
// message, and otherwise lies in a shared-memory object of its own, which belongs to whoever owns the
// message.
//
// A descriptor names a mapping of the process that looked at the payload last. Only that process may unmap
// it: others see the address as "not mapped". A process that dies with a large message leaves the object to
// the transport's clean-up, which frees it through msgCleanupCallbacksTable.
#pragma once
#include "AaSysComMsg.h"
#include "IPC.h"

struct SAaSysComLargeMsgDescriptor {
    u32 format; // 1
    u32 size;   // of the real payload
    u32 location;
    u32 mapper;  // process id behind address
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

// The real payload of a large message, mapped when needed, or NULL; its size.
void* aaSysComLargePayload(void* message, const char* function);
u32 aaSysComLargePayloadSize(const void* message);
// Copy a piece of a payload that aaSysComLargePayload has found; the caller checks that it lies within. They
// go past the mapping: for who touches each page once, its fault costs many times the copy.
void aaSysComLargeRead(void* message, u32 offset, void* bytes, u32 size);
void aaSysComLargeWrite(void* message, u32 offset, const void* bytes, u32 size);
// Before a large message changes its owner.
void aaSysComLargeRelease(void* message);
u32 aaSysComLargeSupport(); // non-zero when this EU or EE takes large messages

extern const TIpcMsgCleanup msgCleanupCallbacksTable[2];

// Start: the CE first, then every process.
void AaSysComInitLargeMsgs();
void AaSysComInitLargeMsgsEE();
