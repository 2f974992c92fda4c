// Fills one history file (Layout.h). If the file cannot be created, addLog does nothing.
#pragma once
#include "Layout.h"
#include <deque>
#include <string>
#include <vector>

namespace aaSysLog::logCompression {

class CompressedDomainWriter {
public:
    // physicalFileName is a native path. The pool must have room for chunkSize bytes that do not compress.
    CompressedDomainWriter(std::string physicalFileName, u32 domain, u32 size, u32 chunkSize);
    ~CompressedDomainWriter();
    CompressedDomainWriter(const CompressedDomainWriter&) = delete;
    CompressedDomainWriter& operator=(const CompressedDomainWriter&) = delete;

    void addLog(const void* object, u32 size);
    void removeFile();
    std::string_view bytes() const { return {file_, file_ ? size_ : 0}; }

private:
    struct Chunk {
        u32 offset, end;
    };

    FileHeader& header() { return *reinterpret_cast<FileHeader*>(file_); }
    char* bufferArea() { return file_ + sizeof(FileHeader); }
    char* pool() { return bufferArea() + chunkSize_; }
    void addChunk();
    u32 getChunkFromPool(u32 needed);
    void deleteOldestChunk();

    std::string physicalFileName_;
    u32 size_, chunkSize_;
    char* file_ = nullptr;
    u32 position_ = 0; // in the buffer area
    std::vector<char> compressed_;
    std::deque<Chunk> chain_; // oldest first
};

} // namespace aaSysLog::logCompression
