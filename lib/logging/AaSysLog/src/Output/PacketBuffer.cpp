#include "PacketBuffer.h"
#include "SelfPrint.h"

static constexpr u32 headSize = 12;

PacketBuffer::~PacketBuffer()
{
    selfPrint(Inf, "%s: removing ring buffer overall bufferedMessages=%u(%lluB), droppedMessages=%u(%lluB)",
              "~RingBuffer", buffered_, static_cast<unsigned long long>(bufferedBytes_), dropped_,
              static_cast<unsigned long long>(droppedBytes_));
}

void PacketBuffer::add(const char* data, u32 size, u32 domain)
{
    const u64 needed = u64(size) + headSize;
    if (needed > capacity_) {
        selfPrint(Err,
                  "%s: Can't get element from CBipBuffer nor reserve space, buffer too small or corrupted!",
                  "prepareSpaceInBuffer");
        return;
    }
    while (held_ + needed > capacity_)
        dropOldest();
    packets_.push_back({std::string(data, size), domain});
    held_ += u32(needed);
    ++buffered_;
    bufferedBytes_ += size;
}

void PacketBuffer::dropOldest()
{
    if (dropped_ == 0)
        selfPrint(Wrn, "%s: Maximum buffer size exceded BUFFER_SIZE=%u, starting to drop oldest packets",
                  "checkIfFirstOverflow", capacity_);
    ++dropped_;
    droppedBytes_ += take().data.size();
}

PacketBuffer::Packet PacketBuffer::take()
{
    Packet packet = std::move(packets_.front());
    packets_.pop_front();
    held_ -= u32(packet.data.size()) + headSize;
    return packet;
}
