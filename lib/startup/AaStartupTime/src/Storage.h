// Checkpoints as they are stored and sent: without gaps, each followed by its attributes.
#pragma once
#include "AaFeaturePrint.h"
#include "AaStartupTime.h"
#include <optional>
#include <span>
#include <vector>

namespace AaStartupTime {

constexpr AaFeaturePrint print{aaRadKey("AaStartupTime")};

struct Checkpoint : SAaStartupTimeCheckpoint {
    u32 attributes[AASTARTUPTIME_MAX_ATTRIBUTES];

    size_t size() const { return sizeof(SAaStartupTimeCheckpoint) + attributesCount * sizeof(u32); }
    std::span<const u8> bytes() const { return {reinterpret_cast<const u8*>(this), size()}; }
    void printAttributes(u32 severity) const;
};

// Returns nothing if there are too many attributes.
std::optional<Checkpoint> makeCheckpoint(u32 id, SAaStartupTimeTimestamp timestamp, u16 nodeId,
                                         std::span<const u32> attributes);
// Removes the first checkpoint from the bytes and returns it. Returns nothing if it is incomplete or has too
// many attributes.
std::optional<Checkpoint> takeCheckpoint(std::span<const u8>& bytes);

// When the storage is full, it refuses new checkpoints until it is cleared.
class Storage {
public:
    explicit Storage(size_t capacity) : capacity_(capacity) {}

    EAaStartupTimeRet storeCheckpoint(const Checkpoint& checkpoint);
    std::span<const u8> bytes() const { return bytes_; }
    u32 getCount() const { return count_; }
    void clear() { *this = Storage(capacity_); }

private:
    size_t capacity_;
    std::vector<u8> bytes_;
    u32 count_ = 0;
};

} // namespace AaStartupTime
