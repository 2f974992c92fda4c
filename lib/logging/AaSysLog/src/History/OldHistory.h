// The history as earlier versions kept it. "runtime_<domain>_CB.bin" is an OldHeader and the records that are
// not compressed yet; their sizes are big-endian. Each "runtime_<domain>_CC_<id>.lz4" is the header as it
// was, and one LZ4 block of records. Ids count from 1, and 1 follows 0xFFFFFFFF.
#pragma once
#include "Cursor.h"
#include "Files/FileSteps.h"

namespace aaSysLog::logCompression {

constexpr char compressionBufferSufix[] = "_CB.bin", compressionChunkSufix[] = "_CC";
constexpr u32 oldIdentifier = 0x01335368;

struct OldHeader {
    u32 backChunkId; // the newest, 0: none
    u32 frontChunkId;
    u32 bufferSize;
    u32 usedBufferSize;
    u32 compressedChunksLimit;
    u32 identifier;
};
static_assert(sizeof(OldHeader) == 24);

// A runtime file of the domain and the files of its history, in either form.
std::vector<ListedFile> filesOfDomain(const std::string& folder, const std::string& domainName);
bool isHistoryFile(std::string_view name);

class OldHistoryReader final : public HistoryReader {
public:
    OldHistoryReader(const std::string& folder, const std::string& domainName);

    bool isOpen() const { return header_.identifier == oldIdentifier; }
    size_t blocks() const override { return chunkFiles_.size() + !buffer_.empty(); }
    Objects load(size_t block) override;
    u32 quota() const override { return header_.bufferSize + header_.compressedChunksLimit; }

private:
    OldHeader header_{};
    std::string buffer_;
    std::vector<std::string> chunkFiles_;
};

// What the calls of AaSysLogOldHistory.h know of a domain.
class CompressionContainer_Old;
struct OldContainer {
    std::string folder, name; // the folder with its '/', the domain's name
    u32 quota;
    std::shared_ptr<CompressionContainer_Old> writer{}; // none when the files were opened
    std::optional<HistoryCursor> search{};
    std::string lastPrint{};
};
void registerOldContainer(u32 domain, OldContainer* owned); // in place of the one that the domain has
OldContainer* oldContainerOf(u32 domain, const char* caller);

} // namespace aaSysLog::logCompression
