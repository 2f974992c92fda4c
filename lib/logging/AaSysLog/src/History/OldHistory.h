// The history in the form of earlier versions. "runtime_<domain>_CB.bin" holds an OldHeader and the records
// that are not compressed yet; their sizes are big-endian. Each "runtime_<domain>_CC_<id>.lz4" holds a copy
// of the header and one LZ4 block of records. Ids begin at 1, also after 0xFFFFFFFF.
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

// Returns a domain's runtime file and the files of its history, in either form.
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

// The state that the calls of AaSysLogOldHistory.h keep for a domain.
class CompressionContainer_Old;
struct OldContainer {
    std::string folder, name; // the folder with its '/', the domain's name
    u32 quota;
    std::shared_ptr<CompressionContainer_Old> writer{}; // none if the files were only opened for reading
    std::optional<HistoryCursor> search{};
    std::string lastPrint{};
};
void registerOldContainer(u32 domain, OldContainer* owned); // replaces the domain's container
OldContainer* oldContainerOf(u32 domain, const char* caller);

} // namespace aaSysLog::logCompression
