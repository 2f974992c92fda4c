// Reads an R&D parameter file line by line.
#pragma once
#include "AaConfigRadFiles.h"
#include "AaGuards.h"

class RadFile {
public:
    explicit RadFile(const char* path); // NULL: as if the file did not exist
    ~RadFile();
    RadFile(const RadFile&) = delete;
    RadFile& operator=(const RadFile&) = delete;

    bool isOpen() const { return stream_; }
    int error() const { return error_; } // errno of opening the file
    bool next();
    bool wasReadWhole() const; // false after a read error, or if a damaged line ended the reading
    bool hasReadError() const; // the file itself may be undamaged

    bool isParameter() const { return kind_ == RadLine_Parameter || kind_ == RadLine_LastParameter; }
    u32 kind() const { return kind_; }
    u32 domain() const { return domain_; }
    u32 index() const { return index_; }
    u32 key() const { return domain_ << 16 | index_; }
    u32 value() const { return value_; }
    const char* line() const { return line_; } // including its line feed

private:
    AaCancelGuard cancel_; // keeps a cancelled thread from ending in the destructor
    SAaFileStream* stream_ = nullptr;
    int error_ = 0;
    i64 size_ = 0;
    u32 kind_ = RadLine_Empty, domain_ = 0, index_ = 0, value_ = 0;
    char line_[350];
};
