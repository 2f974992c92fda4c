// Writes text of the log into a new file: plain, as an xz stream, or as the only entry of a zip.
#pragma once
#include "AaFileXz.h"
#include "FileSteps.h"

namespace aaSysLog {

class TextFile {
public:
    enum Type : u32 { none = 0, plain = 1, zip = 2, xz = 3 };

    static Type typeOf(const std::string& path);
    TextFile(const std::string& path, Type type);
    ~TextFile() { close(); }
    TextFile(const TextFile&) = delete;
    TextFile& operator=(const TextFile&) = delete;

    explicit operator bool() const { return isGood_; } // the file is open, and nothing has failed
    bool write(std::string_view text);
    // Writes a block of lines, each ended by a NUL. Returns false before the first line that would make the
    // text longer than maximumSize.
    bool writeLines(std::string_view block, u32 maximumSize);
    bool flush();
    bool close(); // true if the file contains everything that was written
    u32 bytesWritten() const { return bytesWritten_ + u32(pending_.size()); }

private:
    SAaFileStream* plain_ = nullptr;
    TAaXzFile* xz_ = nullptr;
    zipFile zip_ = nullptr;
    std::string pending_;
    u32 bytesWritten_ = 0;
    bool isGood_;
};

} // namespace aaSysLog
