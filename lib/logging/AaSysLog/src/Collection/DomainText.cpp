/*
 * Turns a log domain's stored prints into lines of a text file. DomainPrints presents the
 * history's blocks and the newer prints of the storage as one row of blocks. With a limit,
 * firstWithin formats lines from the newest backwards to find where to begin; writeDomainText then
 * formats forwards from there and counts what it wrote from each source.
 */
#include "DomainText.h"
#include <algorithm>

namespace aaSysLog {

using logCompression::HistoryReader;
using logCompression::Objects;

namespace {

// Blocks of prints, oldest first: the blocks of the history, then the storage as the last one.
class DomainPrints {
public:
    DomainPrints(const CSyslogPrint& formatter, CSyslogStorage& storage, HistoryReader& history)
        : formatter_(formatter), storage_(storage), history_(history), line_(formatter.getMaxLength()),
          converted_(UINT16_MAX + CSyslogStorage::currentObjectSize)
    {
        Objects newest;
        for (size_t block = history.blocks(); block > 0 && newest.empty();)
            newest = history.load(--block);
        const std::string_view lastTaken = newest.empty() ? std::string_view() : newest.back();
        u32 size;
        // Goes back from the newest stored print to the one that ends the history, as older ones
        // are in the history already. If that one is not met, the whole storage is taken.
        for (const void* at = storage.lastLog(&size); at; at = storage.previousLog(&size)) {
            if (CSyslogStorage::objectsEqual(at, size, lastTaken.data(), u32(lastTaken.size())))
                break;
            stored_.emplace_back(static_cast<const char*>(at), size);
        }
        std::ranges::reverse(stored_);
    }

    size_t storageBlock() const { return history_.blocks(); }
    // Loading a history block replaces the one loaded before, so a reference to it lasts until
    // then.
    const Objects& load(size_t block)
    {
        return block == storageBlock() ? stored_ : loaded_ = history_.load(block);
    }

    // The print's line without its NUL; empty for a damaged print.
    std::string_view lineOf(std::string_view object)
    {
        u32 size = u32(object.size());
        const void* current =
            storage_.convertObject(object.data(), &size, converted_.data(), u32(converted_.size()));
        SyslogObjectView print;
        if (!print.parse(current, size))
            return {};
        // The formatted length counts the NUL. The view lies in line_, which the next call
        // overwrites.
        return {line_.data(), formatter_.formatThePrint(line_.data(), print) - 1};
    }

private:
    const CSyslogPrint& formatter_;
    const CSyslogStorage& storage_;
    HistoryReader& history_;
    std::vector<char> line_, converted_;
    Objects stored_, loaded_;
};

struct Place {
    size_t block, print;
};

Place firstWithin(DomainPrints& prints, u64 limit)
{
    // With limit 100 and lines of 30, 50 and 40 bytes, oldest first, the sum grows 40, 90, 120.
    // The result is print 1, so the last two lines are written.
    u64 sum = 0;
    for (size_t block = prints.storageBlock() + 1; limit != allLines && block-- > 0;) {
        const Objects& objects = prints.load(block);
        for (size_t print = objects.size(); print > 0; --print)
            if ((sum += prints.lineOf(objects[print - 1]).size()) > limit)
                return {block, print};
    }
    return {0, 0};
}

} // namespace

DomainTextSummary writeDomainText(TextFile& file, const CSyslogPrint& formatter, CSyslogStorage& storage,
                                  HistoryReader& history, u64 limit)
{
    DomainPrints prints(formatter, storage, history);
    DomainTextSummary summary;
    for (auto [block, print] = firstWithin(prints, limit); file && block <= prints.storageBlock();
         ++block, print = 0) {
        WrittenLines& written = block == prints.storageBlock() ? summary.storage : summary.history;
        // Damaged prints give an empty line; they are neither written nor counted.
        for (const Objects& objects = prints.load(block); print < objects.size(); ++print)
            if (const std::string_view line = prints.lineOf(objects[print]);
                !line.empty() && file.write(line)) {
                ++written.prints;
                written.bytes += u32(line.size());
            }
    }
    return summary;
}

} // namespace aaSysLog
