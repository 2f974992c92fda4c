// The fields of the message header. They are big-endian everywhere: in the pool, on sockets, in drop records.
// Only this file knows their offsets.
#pragma once
#include "AaSysComTypes.h"
#include "AaWire.h"

static_assert(sizeof(SAaSysComMsgHeader) == 16 && offsetof(SAaSysComMsgHeader, flags) == 14,
              "the header travels between nodes");

constexpr u32 aaSysComHeaderSize = sizeof(SAaSysComMsgHeader);
constexpr u32 aaSysComTrailerSize = 8;
constexpr u32 aaSysComMaxPayload = 65392;

enum AaSysComMef : u32 { AaSysComMef_Normal = 0, AaSysComMef_Large = 1, AaSysComMef_Trailer = 3 };
enum AaSysComApf : u32 {
    AaSysComApf_Host = 0,
    AaSysComApf_ForeignWords = 1,
    AaSysComApf_Big = 2,
    AaSysComApf_Little = 3
};

// True for the ids of records that gateways send to their own EUs through the pool. These records have an id
// in bytes 2 and 3, but no other header fields.
constexpr bool aaSysComIsForeign(u16 id)
{
    constexpr u16 ids[] = {0x41B, 0x4FD, 0x4FE,  0x4FF,  0x511,  0x512,  0x513,  0x514, 0x515,
                           0x516, 0xBBB, 0x1163, 0x12F3, 0x12F4, 0x1F20, 0x1F21, 0x7E05};
    for (const u16 foreign : ids)
        if (id == foreign)
            return true;
    return false;
}

namespace aaMsg {
constexpr u16 mefMask = 0x0003;
constexpr u16 apfMask = 0x000C;
constexpr u16 mtmBit = 0x0010;
constexpr u16 traceBit = 0x1000;
constexpr u16 deliveryOrderBit = 0x0008; // in the auxiliary word (also the next two)
constexpr u16 dscpPresentBit = 0x0020;
constexpr u16 dscpMask = 0x0FE0;

template <class T>
T get(const void* message, size_t offset)
{
    return aaLoadBig<T>(static_cast<const u8*>(message) + offset);
}
template <class T>
void set(void* message, size_t offset, T value)
{
    aaStoreBig<T>(static_cast<u8*>(message) + offset, value);
}

inline u16 auxiliary(const void* m)
{
    return get<u16>(m, offsetof(SAaSysComMsgHeader, auxiliary));
}
inline u16 id(const void* m)
{
    return get<u16>(m, offsetof(SAaSysComMsgHeader, id));
}
inline u32 receiver(const void* m)
{
    return get<u32>(m, offsetof(SAaSysComMsgHeader, receiver));
}
inline u32 sender(const void* m)
{
    return get<u32>(m, offsetof(SAaSysComMsgHeader, sender));
}
inline u16 length(const void* m)
{
    return get<u16>(m, offsetof(SAaSysComMsgHeader, length));
}
inline u16 flags(const void* m)
{
    return get<u16>(m, offsetof(SAaSysComMsgHeader, flags));
}

inline void setAuxiliary(void* m, u16 v)
{
    set(m, offsetof(SAaSysComMsgHeader, auxiliary), v);
}
inline void setId(void* m, u16 v)
{
    set(m, offsetof(SAaSysComMsgHeader, id), v);
}
inline void setReceiver(void* m, u32 v)
{
    set(m, offsetof(SAaSysComMsgHeader, receiver), v);
}
inline void setSender(void* m, u32 v)
{
    set(m, offsetof(SAaSysComMsgHeader, sender), v);
}
inline void setLength(void* m, u16 v)
{
    set(m, offsetof(SAaSysComMsgHeader, length), v);
}
inline void setFlags(void* m, u16 v)
{
    set(m, offsetof(SAaSysComMsgHeader, flags), v);
}

inline u32 mef(const void* m)
{
    return flags(m) & mefMask;
}
inline u32 apf(const void* m)
{
    return (flags(m) & apfMask) >> 2;
}
inline bool isLarge(const void* m)
{
    return mef(m) == AaSysComMef_Large && !aaSysComIsForeign(id(m));
}
inline void setMef(void* m, u32 v)
{
    setFlags(m, u16((flags(m) & ~mefMask) | v));
}
inline void setApf(void* m, u32 v)
{
    setFlags(m, u16((flags(m) & ~apfMask) | v << 2));
}

// The bytes after the header, without the trailer. In a large message, this is the descriptor.
inline u8* payload(void* m)
{
    return static_cast<u8*>(m) + aaSysComHeaderSize;
}
inline const u8* payload(const void* m)
{
    return static_cast<const u8*>(m) + aaSysComHeaderSize;
}
inline u32 payloadSize(const void* m)
{
    const u32 overhead = aaSysComHeaderSize + (mef(m) == AaSysComMef_Trailer ? aaSysComTrailerSize : 0);
    const u32 total = length(m);
    return total > overhead ? total - overhead : 0;
}

inline void fill(void* m, u16 id, u32 payloadSize, u32 receiver, u32 sender)
{
    setAuxiliary(m, 0);
    setId(m, id);
    setReceiver(m, receiver);
    setSender(m, sender);
    setLength(m, u16(aaSysComHeaderSize + payloadSize));
    setFlags(m, 0);
}
} // namespace aaMsg

constexpr u16 aaSysComNid(u32 address)
{
    return u16(address >> 16);
}
constexpr u16 aaSysComCpid(u32 address)
{
    return u16(address);
}
constexpr u32 aaSysComAddress(u16 cpid, u16 nid)
{
    return u32(nid) << 16 | cpid;
}
