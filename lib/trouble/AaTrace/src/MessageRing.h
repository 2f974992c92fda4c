// The newest messages in a piece of shared memory. An entry is a record header that holds only time, frame
// and length, the last two big-endian, and the message. The caller serialises its use.
#pragma once
#include "AaTraceRecord.h"
#include "CBipBuffer.h"
#include <span>

namespace aaTrace {

class MessageRing {
public:
    explicit MessageRing(void* memory) : bytes_(static_cast<CBipBuffer*>(memory)) {}

    // Drops the oldest entries to make room. False for a message that is larger than the ring.
    bool add(const void* message, const SAaTraceTimestamp& time, u32 frame);
    // Header and message; empty when there is none.
    std::span<u8> oldest() const;
    void drop(std::span<const u8> oldest) { CBipBuffer_Decommit(bytes_, u32(oldest.size())); }
    // After a writer died: empties a ring whose bookkeeping was left half changed.
    void repair();

private:
    bool holdsWholeEntries(u32 start, u32 size) const;

    CBipBuffer* bytes_;
};

} // namespace aaTrace
