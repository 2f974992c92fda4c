// A position between two prints of a history, for callers that read it print by print.
#pragma once
#include "Reader.h"
#include <memory>
#include <optional>

namespace aaSysLog::logCompression {

class HistoryCursor {
public:
    enum Start { beforeOldest, behindNewest };
    using Print = std::optional<std::string_view>; // valid until the next step

    HistoryCursor(std::unique_ptr<HistoryReader> reader, Start start) : reader_(std::move(reader))
    {
        if (start == behindNewest)
            block_ = reader_->blocks();
        else if (reader_->blocks() != 0)
            prints_ = reader_->load(0);
    }

    u32 quota() const { return reader_->quota(); }

    Print newer()
    {
        while (at_ == prints_.size()) {
            if (block_ + 1 >= reader_->blocks())
                return {};
            prints_ = reader_->load(++block_);
            at_ = 0;
        }
        return prints_[at_++];
    }

    Print older()
    {
        while (at_ == 0) {
            if (block_ == 0)
                return {};
            prints_ = reader_->load(--block_);
            at_ = prints_.size();
        }
        return prints_[--at_];
    }

private:
    std::unique_ptr<HistoryReader> reader_;
    size_t block_ = 0, at_ = 0;
    Objects prints_; // the prints of block_
};

// For the C interface: returns the print and sets its size, or returns NULL and sets 0.
inline const void* handOut(const HistoryCursor::Print& print, u32* size)
{
    if (size)
        *size = print ? u32(print->size()) : 0;
    return print ? print->data() : nullptr;
}

} // namespace aaSysLog::logCompression
