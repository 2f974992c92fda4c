// Holds packets of print lines until they can be sent; when it is full, the oldest are dropped. Use it with
// the service lock held.
#pragma once
#include "AaBase.h"
#include <deque>
#include <string>

class PacketBuffer {
public:
    struct Packet {
        std::string data;
        u32 domain;
    };

    explicit PacketBuffer(u32 capacity) : capacity_(capacity) {}
    ~PacketBuffer();
    PacketBuffer(const PacketBuffer&) = delete;
    PacketBuffer& operator=(const PacketBuffer&) = delete;

    void add(const char* data, u32 size, u32 domain);
    Packet take(); // the oldest packet; there must be one
    bool isEmpty() const { return packets_.empty(); }
    u32 size() const { return held_; }

private:
    void dropOldest();

    std::deque<Packet> packets_;
    u32 capacity_;
    u32 held_ = 0; // bytes, with a head for each packet
    u32 buffered_ = 0, dropped_ = 0;
    u64 bufferedBytes_ = 0, droppedBytes_ = 0;
};
