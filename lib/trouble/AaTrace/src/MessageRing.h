// The newest messages, in shared memory. An entry is a record header (only time, frame and length are set,
// the last two big-endian) and the message. Don't use a ring from several threads at once.
#pragma once
#include "AaTraceRecord.h"
#include "CBipBuffer.h"
#include <span>

namespace aaTrace {

class MessageRing {
public:
    explicit MessageRing(void* memory) : bytes_(static_cast<CBipBuffer*>(memory)) {}

    // Drops the oldest entries to make room. Returns false if the message is larger than the ring.
    bool add(const void* message, const SAaTraceTimestamp& time, u32 frame);
    // Returns the header and the message, or nothing.
    std::span<u8> oldest() const;
    void drop(std::span<const u8> oldest) { CBipBuffer_Decommit(bytes_, u32(oldest.size())); }
    // Call it after a writer died. It empties the ring if an update was left incomplete.
    void repair();

private:
    bool holdsWholeEntries(u32 start, u32 size) const;

    CBipBuffer* bytes_;
};

} // namespace aaTrace
