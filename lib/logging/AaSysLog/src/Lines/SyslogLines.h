// Reads a block of print lines one by one; each line ends in a NUL. Blocks also come from other nodes and
// from the network, so it never reads past the block, and a last line without NUL ends with the block.
#pragma once
#include "AaBase.h"
#include <algorithm>
#include <cstring>
#include <string_view>

class SyslogLines {
public:
    SyslogLines(const void* block, size_t length) : at_(static_cast<const char*>(block)), end_(at_ + length)
    {
    }

    // The next line without its NUL; false at the end. Empty lines are returned too.
    bool next(std::string_view& line)
    {
        if (at_ >= end_)
            return false;
        size_t rest = size_t(end_ - at_);
        size_t length = strnlen(at_, rest);
        line = {at_, length};
        at_ += std::min(length + 1, rest);
        return true;
    }

private:
    const char* at_;
    const char* end_;
};
