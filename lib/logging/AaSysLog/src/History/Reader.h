// Reads a history one block of prints at a time, so that it is never unpacked as a whole. The files may be
// damaged in any way: load() returns the prints before a block's first fault, and prints an error.
#pragma once
#include "Layout.h"
#include <optional>
#include <string>
#include <vector>

namespace aaSysLog::logCompression {

using Objects = std::vector<std::string_view>; // stored prints, oldest first

class HistoryReader {
public:
    virtual ~HistoryReader() = default;
    virtual size_t blocks() const = 0;
    virtual Objects load(size_t block) = 0; // 0 is the oldest; valid until the next call
    virtual u32 quota() const = 0;          // the disk space reserved for the history

protected:
    // Returns the prints in an area, at most count.
    static Objects loadPrintsFromMemory(std::string_view area, u32 count, bool isBigEndian);
    // Unpacks an LZ4 block that should contain size bytes; empty if it does not.
    std::string_view unpack(std::string_view block, u32 size);

private:
    std::string unpacked_;
};

class CompressedDomainReader final : public HistoryReader {
public:
    explicit CompressedDomainReader(std::string file); // the file's content; empty if there is none

    size_t blocks() const override { return chain_.size() + (header_.bufferedPrints != 0); }
    Objects load(size_t block) override;
    u32 quota() const override { return u32(file_.size()); }
    std::optional<u32> domain() const // none when the header is damaged
    {
        return header_.magic == historyMagic ? std::optional(header_.domain) : std::nullopt;
    }

private:
    std::string_view bufferArea() const
    {
        return std::string_view(file_).substr(sizeof header_, header_.chunkSize);
    }
    std::string_view pool() const
    {
        return std::string_view(file_).substr(sizeof header_ + header_.chunkSize);
    }
    void loadChunks();

    std::string file_;
    FileHeader header_{};
    std::vector<u32> chain_;
};

} // namespace aaSysLog::logCompression
