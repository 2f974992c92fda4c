// The payload of an echo-route request, in host order. Any node can send one, so compare the counts with the
// payload size before you access an entry.
//
//     0   time stamp of the sender, high and low word
//     8   u16 0, u16 size of the echo data
//     12  u8 0, u8 sequence number, u8 receivers, u8 receivers that have stamped it
//     16  for each receiver {u32 address, u32 link id, 0: the usual route}
//         for each receiver {u32 high, u32 low word of its time stamp}
//         echo data
#pragma once
#include "AaWire.h"

class EchoRoute {
public:
    explicit EchoRoute(void* payload) : bytes_(static_cast<u8*>(payload)) {}

    static constexpr u32 head = 16;
    static constexpr u32 perReceiver = 16;
    static bool isWhole(const void* payload, u32 size)
    {
        return size >= head && aaFits(size, head, perReceiver, EchoRoute(const_cast<void*>(payload)).count());
    }

    u16 dataSize() const { return get<u16>(10); }
    u8 sequence() const { return get<u8>(13); }
    u32 count() const { return get<u8>(14); }
    u32 index() const { return get<u8>(15); }
    u64 sendTime() const { return time(0); }
    u32 receiver(u32 i) const { return get<u32>(head + 8 * i); }
    u32 link(u32 i) const { return get<u32>(head + 8 * i + 4); }
    u64 receiveTime(u32 i) const { return time(head + 8 * (count() + i)); }
    u8* data() const { return bytes_ + head + perReceiver * count(); }

    void clearReserved()
    {
        set<u16>(8, 0);
        set<u8>(12, 0);
    }
    void setDataSize(u32 size) { set(10, u16(size)); }
    void setSequence(u32 number) { set(13, u8(number)); }
    void setCount(u32 count) { set(14, u8(count)); }
    void setIndex(u32 index) { set(15, u8(index)); }
    void setSendTime(u64 time) { setTime(0, time); }
    void setReceiver(u32 i, u32 address) { set(head + 8 * i, address); }
    void setLink(u32 i, u32 linkId) { set(head + 8 * i + 4, linkId); }
    void setReceiveTime(u32 i, u64 time) { setTime(head + 8 * (count() + i), time); }

private:
    template <class T>
    T get(size_t offset) const
    {
        return aaLoad<T>(bytes_ + offset);
    }
    template <class T>
    void set(size_t offset, T value)
    {
        aaStore(bytes_ + offset, value);
    }
    u64 time(size_t offset) const { return u64(get<u32>(offset)) << 32 | get<u32>(offset + 4); }
    void setTime(size_t offset, u64 time)
    {
        set(offset, u32(time >> 32));
        set(offset + 4, u32(time));
    }

    u8* bytes_;
};

// Prints a request that goes no further.
void AaSysComControlPrintRouteReq(const void* message);
