/*
 * Builds checkpoints, reads them back from bytes and appends them to a storage of limited size. A
 * record is the fixed head followed by just the attributes in use, so its length follows from
 * attributesCount. Both makeCheckpoint and takeCheckpoint therefore check that count before they
 * copy attributes into the fixed array.
 */
#include "Storage.h"
#include "AaConfigRad.h"
#include "AaFormat.h"
#include "AaWire.h"
#include <algorithm>

namespace AaStartupTime {

void Checkpoint::printAttributes(u32 severity) const
{
    // Leaves before the text is built, as storeCheckpoint calls this for every stored checkpoint.
    if (severity == Dbg && !AaConfigRadGetValue(print.featureId))
        return;
    std::string text = aaFormat("ID = %u, count = %u", id, attributesCount);
    for (u32 i = 0; i < attributesCount; ++i)
        text += aaFormat(",[%u]=%u", i, attributes[i]);
    print(severity, "%s: %s", __func__, text.c_str());
}

std::optional<Checkpoint> makeCheckpoint(u32 id, SAaStartupTimeTimestamp timestamp, u16 nodeId,
                                         std::span<const u32> attributes)
{
    if (attributes.size() > AASTARTUPTIME_MAX_ATTRIBUTES)
        return {};
    // The size was checked above, before it is narrowed to u16. Attributes that are not given
    // become 0.
    Checkpoint checkpoint{{id, timestamp, u16(attributes.size()), nodeId}};
    std::ranges::copy(attributes, checkpoint.attributes);
    return checkpoint;
}

std::optional<Checkpoint> takeCheckpoint(std::span<const u8>& bytes)
{
    constexpr size_t head = sizeof(SAaStartupTimeCheckpoint);
    if (bytes.size() < head)
        return {};
    Checkpoint checkpoint{aaLoad<SAaStartupTimeCheckpoint>(bytes.data())};
    // The count must be checked first, because size() is computed from it. With 3 attributes, 12
    // bytes must follow the head. On failure the caller's span stays unchanged.
    if (checkpoint.attributesCount > AASTARTUPTIME_MAX_ATTRIBUTES || bytes.size() < checkpoint.size())
        return {};
    std::memcpy(checkpoint.attributes, bytes.data() + head, checkpoint.size() - head);
    bytes = bytes.subspan(checkpoint.size());
    return checkpoint;
}

EAaStartupTimeRet Storage::storeCheckpoint(const Checkpoint& checkpoint)
{
    const auto record = checkpoint.bytes();
    // Cannot wrap, because a record is added only if it fits. With capacity 100 and 90 bytes used,
    // 10 remain, and a record of 24 bytes is refused without changing anything.
    const size_t remained = capacity_ - bytes_.size();
    if (record.size() > remained) {
        print.err("%s: Not enough space to store checkpoint with size %zu, remained = %u", "write",
                  record.size(), u32(remained));
        return EAaStartupTimeRet_NoSpace;
    }
    bytes_.insert(bytes_.end(), record.begin(), record.end());
    ++count_;
    print.dbg("%s: Written %zu bytes, used = %u, remained = %u", "write", record.size(), u32(bytes_.size()),
              u32(remained - record.size()));
    print.dbg("%s: size = %zu, ID = %u, nodeId = 0x%x, total = %u, bcn = 0x%llx, msCounter = %llu", __func__,
              record.size(), checkpoint.id, checkpoint.nodeId, count_,
              (unsigned long long)checkpoint.timestamp.bcn, (unsigned long long)checkpoint.timestamp.cpuMs);
    checkpoint.printAttributes(Dbg);
    return EAaStartupTimeRet_Ok;
}

} // namespace AaStartupTime
