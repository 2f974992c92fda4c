/*
 * Finds and reads the files of a domain's history in the old form. The constructor reads the
 * buffer file, then uses the id range in its header to pick the chunk files and sort them by age.
 * After that, load() reads one chunk file at a time, oldest first, with the buffered records as
 * the last block. Without a valid header the reader stays closed and has no blocks.
 */
#include "AaWire.h"
#include "OldHistory.h"
#include "SelfPrint.h"
#include <map>

namespace aaSysLog::logCompression {

bool isHistoryFile(std::string_view name)
{
    return contains(name, ".lz4") || contains(name, historySuffix) || contains(name, compressionBufferSufix);
}

std::vector<ListedFile> filesOfDomain(const std::string& folder, const std::string& domainName)
{
    const std::string stem = "runtime_" + domainName;
    std::vector<ListedFile> files = listFiles(folder, stem);
    std::erase_if(files, [&](const ListedFile& file) { // files of domains with longer names
        const std::string rest = file.name.substr(stem.size());
        // For a domain named A, the file runtime_AB.bin also begins with the stem, but its rest is
        // "B.bin", so it is dropped.
        return rest != ".bin" && rest != historySuffix && rest != compressionBufferSufix &&
               !(rest.starts_with("_CC_") && rest.ends_with(".lz4"));
    });
    return files;
}

OldHistoryReader::OldHistoryReader(const std::string& folder, const std::string& domainName)
{
    constexpr char name[] = "Open";
    const std::string bufferName = "runtime_" + domainName;
    const std::string file = contentOf(folder + bufferName + compressionBufferSufix);
    if (file.empty())
        selfPrint(Wrn, "%s() CSysLogRingBufferLinux_ReadFile() returned null for physicalFileName=%s", name,
                  (folder + bufferName + compressionBufferSufix).c_str());
    const auto header = file.size() >= sizeof header_ ? aaLoad<OldHeader>(file.data()) : OldHeader{};
    if (header.identifier != oldIdentifier) {
        selfPrint(Err, "%s() buffer corrupted identifier=%d compressionBuffer=%d", name, oldIdentifier,
                  header.identifier);
        selfPrint(Wrn, "%s() FAILED logFolder=%s bufferName=%s", name, folder.c_str(), bufferName.c_str());
        return;
    }
    header_ = header;
    // A usedBufferSize that reaches beyond the file yields just the bytes that exist, because
    // substr stops at the end.
    buffer_ = file.substr(sizeof header, header.usedBufferSize);
    selfPrint(Dbg, "%s() Compression buffer open=%s CC_front=%u CC_back=%u", name, bufferName.c_str(),
              header.frontChunkId, header.backChunkId);

    // The folder is listed, because a damaged header could name four billion ids. The distance from the first
    // id stays correct when ids wrap.
    const std::string prefix = bufferName + compressionChunkSufix + '_';
    std::map<u32, std::string> byAge;
    for (const ListedFile& chunk : listFiles(folder, prefix)) {
        const u32 id = u32(strtoul(chunk.name.c_str() + prefix.size(), nullptr, 10));
        // Unsigned distances work across the wrap. With front 0xFFFFFFFE and back 2 the range is
        // 4: id 1 has distance 3 and belongs to it, id 3 has distance 5 and does not.
        if (id != 0 && id - header.frontChunkId <= header.backChunkId - header.frontChunkId)
            byAge[id - header.frontChunkId] = chunk.path;
    }
    u32 expected = 0;
    for (auto& [age, path] : byAge) {
        const u32 missing = header.frontChunkId + expected;
        if (age != expected && missing != 0) // reports the first of each gap
            selfPrint(Err, "%s() file=%s does not exist", name,
                      (folder + prefix + std::to_string(missing) + ".lz4").c_str());
        selfPrint(Dbg, "%s() add CC file=%s", name, path.c_str());
        chunkFiles_.push_back(path);
        expected = age + 1;
    }
}

Objects OldHistoryReader::load(size_t block)
{
    constexpr u32 all = UINT32_MAX;
    if (block == chunkFiles_.size())
        return loadPrintsFromMemory(buffer_, all, true);
    const std::string file = contentOf(chunkFiles_[block]);
    std::string_view records;
    // The header copy in front of the block still holds the size of the unpacked records. unpack()
    // keeps its output in a member, so the prints outlive the local file content.
    if (file.size() > sizeof(OldHeader))
        records = unpack(std::string_view(file).substr(sizeof(OldHeader)),
                         aaLoad<OldHeader>(file.data()).usedBufferSize);
    if (records.empty())
        selfPrint(Err, "%s() failed to open file=%s", __func__, chunkFiles_[block].c_str());
    return loadPrintsFromMemory(records, all, true);
}

} // namespace aaSysLog::logCompression
