/*
 * Writes the history in the old form and manages its files. Creating a buffer maps the buffer file
 * and registers a container for the domain; added prints become records in that mapping. When the
 * next record does not fit, the buffer is compressed into a new chunk file, and the oldest chunk
 * files make room for it. The table of containers is shared with the search functions, which get
 * their domain's entry through oldContainerOf(). Further functions delete a domain's history files
 * or move them into a tar archive.
 */
#include "AaDescriptor.h"
#include "AaFileTar.h"
#include "AaNativePath.h"
#include "AaSysLogOldHistory.h"
#include "AaWire.h"
#include "History.h"
#include "Node/SharedState.h"
#include "OldHistory.h"
#include "SelfPrint.h"
#include "Storage/RuntimeFile.h"
#include <deque>
#include <fcntl.h>
#include <lz4.h>
#include <sys/mman.h>
#include <sys/stat.h>

using namespace aaSysLog;
using namespace aaSysLog::logCompression;

// Appends records to the mapped buffer file and turns full buffers into chunk files. header_
// refers to the mapping itself, so each change to it is a change to the mapped file's header.
class aaSysLog::logCompression::CompressionContainer_Old {
public:
    // stem: the native path of the files without their suffixes. This object owns the mapping of the buffer
    // file.
    CompressionContainer_Old(std::string stem, OldHeader* mapping) : stem_(std::move(stem)), header_(*mapping)
    {
    }
    // The length is read from the mapped header before the mapping goes, so bufferSize must keep
    // the value that the file was created with.
    ~CompressionContainer_Old() { munmap(&header_, sizeof header_ + header_.bufferSize); }

    bool addCompressionObject(const void* object, u32 size)
    {
        // Both size fields have 16 bits, which limits an object to 65535 bytes. That test comes
        // first, so size + recordFrame cannot overflow. An object must also fit into an empty
        // buffer: with 4096 bytes, the largest has 4092.
        if (!object || size == 0 || size > UINT16_MAX || size + recordFrame > header_.bufferSize) {
            selfPrint(Err, "%s(): invalid compression object payloadSize=%u, payload=%p", __func__, size,
                      object);
            return false;
        }
        // With 4000 of 4096 bytes used, an object of 92 bytes still fits exactly, while one of 93
        // needs 4097 and triggers the compression. An empty buffer never gets here, as the check
        // above ensures that the object fits into it.
        if (header_.usedBufferSize + size + recordFrame > header_.bufferSize)
            compressBuffer();
        char* record = records() + header_.usedBufferSize;
        aaStoreBig(record, u16(size));
        memcpy(record + sizeof(u16), object, size);
        aaStoreBig(record + sizeof(u16) + size, u16(size));
        // Raised after the record is complete, so that usedBufferSize covers whole records only.
        header_.usedBufferSize += size + recordFrame;
        return true;
    }

private:
    struct Chunk {
        u32 id;
        u64 diskSize;
    };

    char* records() { return reinterpret_cast<char*>(&header_ + 1); }
    std::string pathOf(u32 id) const
    {
        return stem_ + compressionChunkSufix + '_' + std::to_string(id) + ".lz4";
    }

    void compressBuffer()
    {
        // 0 means "no chunk", so the id after 0xFFFFFFFF is 1.
        const u32 id = std::max(header_.backChunkId + 1, 1u);
        selfPrint(Dbg, "%s(): compressContainer filename=%s", __func__, pathOf(id).c_str());
        const int bound = LZ4_compressBound(int(header_.usedBufferSize));
        std::string content(sizeof header_ + size_t(bound), '\0');
        // Must happen before usedBufferSize is reset: the reader takes the unpacked size of the
        // block from this copy.
        aaStore(content.data(), header_);
        content.resize(sizeof header_ + size_t(LZ4_compress_default(records(), &content[sizeof header_],
                                                                    int(header_.usedBufferSize), bound)));
        int error;
        // Only a full disk is worth another try, and only while there is an older chunk to give
        // up. Until backChunkId moves below, readers ignore the new file and take its prints from
        // the buffer.
        while ((error = writeChunk(id, content)) == ENOSPC && !chunks_.empty()) {
            selfPrint(
                Inf,
                "%s(): no space left on device - removing front compressed chunk, compressionChunkName=%s",
                __func__, pathOf(id).c_str());
            removeFrontChunk();
        }
        if (error)
            selfPrint(Err, "%s(): write failed errno=%d physicalFileName=%s fileSize=%d", __func__, error,
                      pathOf(id).c_str(), int(content.size()));
        // Ends at the latest when no chunk is left, since the sum is then 0. If the limit is
        // smaller than one chunk, even the new one goes.
        while (compressedChunksSize_ > header_.compressedChunksLimit)
            removeFrontChunk();
        // Done after a failed write too, because the caller is about to store its record at the
        // start of the buffer.
        header_.usedBufferSize = 0;
        header_.frontChunkId = chunks_.empty() ? 0 : chunks_.front().id;
        header_.backChunkId = id;
    }

    int writeChunk(u32 id, const std::string& content) // 0 or errno
    {
        constexpr u64 blockSize = 512;
        AaDescriptor file(open(pathOf(id).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0770));
        if (!file)
            return errno;
        struct stat status;
        // close() belongs to the checks, since a write error may show up only there. errno is
        // saved before unlink() can change it, and no partial chunk file is left to be read.
        if (!aaWriteAll(file.get(), content) || fstat(file.get(), &status) != 0 || !file.close()) {
            const int error = errno;
            unlink(pathOf(id).c_str());
            return error;
        }
        // The limit counts disk space, not file length: 5000 bytes that occupy 16 blocks of 512
        // count as 8192. The file length is the lower bound in case the file system reports fewer
        // blocks.
        chunks_.push_back({id, std::max<u64>(u64(status.st_blocks) * blockSize, content.size())});
        compressedChunksSize_ += chunks_.back().diskSize;
        return 0;
    }

    // Needs at least one chunk. The chunk leaves the list and the sum even if unlink() fails;
    // otherwise the loops in compressBuffer() would not end.
    void removeFrontChunk()
    {
        if (const std::string path = pathOf(chunks_.front().id); unlink(path.c_str()) != 0)
            selfPrint(Err, "%s() unlink failed errno=%d physicalFileName=%s", __func__, errno, path.c_str());
        compressedChunksSize_ -= chunks_.front().diskSize;
        chunks_.pop_front();
    }

    std::string stem_;
    OldHeader& header_;
    std::deque<Chunk> chunks_; // oldest first
    u64 compressedChunksSize_ = 0;
};

namespace {

// Owns the containers, indexed by domain; null where none is registered.
std::array<OldContainer*, AASYSLOG_DOMAIN_COUNT> compressionContainer;

std::string logFolder()
{
    const SAaSysLogShared* shared = aaSyslogShared();
    return shared ? shared->logFolder : "";
}

// Keeps the buffer file and the .lz4 chunks of the domain. The runtime file and the "_CC.bin"
// history of the new form are left out, so that deleting or archiving does not touch them.
std::vector<ListedFile> historyFiles(const std::string& folder, const std::string& domainName)
{
    std::vector<ListedFile> files = filesOfDomain(folder, domainName);
    std::erase_if(files,
                  [](auto& file) { return !isHistoryFile(file.name) || file.name.ends_with(historySuffix); });
    return files;
}

} // namespace

// The caller must have checked the range of domain. Null just removes the container; deleting one
// that has a writer also unmaps its buffer file.
void aaSysLog::logCompression::registerOldContainer(u32 domain, OldContainer* owned)
{
    delete std::exchange(compressionContainer[domain], owned);
}

OldContainer* aaSysLog::logCompression::oldContainerOf(u32 domain, const char* caller)
{
    if (CSysLogCompression_IsComperessionContainerRegister_Old(domain))
        return compressionContainer[domain];
    selfPrint(Err, "%s(): Compression Buffer is not set for domain %d", caller, domain);
    return nullptr;
}

bool CSysLogCompression_IsComperessionTagSet_Old(void)
{
    return CSysLogCompression_IsCompressionEnabled();
}

void CSysLogCompression_CreateBuffer_Old(const CSyslogStorage* storage)
{
    constexpr u32 whenNoneIsLeft = 4096;
    // A null storage becomes a domain number out of range and ends in the same error.
    const u32 domain = storage ? storage->domainId : AASYSLOG_DOMAIN_COUNT;
    if (!AaSysLogIsDomainRegisteredInCe(domain))
        return selfPrint(Err, "%s(): DomainID out of Range; DomainID: %i", __func__, domain);
    const auto [area, chunk] = aaSyslogHistorySizes(domain);
    // Buffer and chunk files share the area: with an area of 100000 and chunks of 16384 bytes,
    // 83616 remain for the files, and the quota is the whole area. If nothing is left, both parts
    // get 4096 bytes.
    const OldHeader header{
        0, 0, area ? chunk : whenNoneIsLeft, 0, area ? area - chunk : whenNoneIsLeft, oldIdentifier};
    const std::string stem = aaNativePath(logFolder()) + "runtime_" + AaSysLogGetLogDomainName(domain);
    const std::string path = stem + compressionBufferSufix;
    const u32 size = header.bufferSize + u32(sizeof header);
    void* address = nullptr;
    if (u32 result = CSysLogRingBufferLinux_CreateSharedLogFile(path.c_str(), size, &address))
        return selfPrint(
            Err, "%s() failed to create shared log file physicalFileName=%s, sharedObjectSize=%u, ret=%d",
            __func__, path.c_str(), size, result);
    // The header is constructed inside the mapping. make_shared also stores how to destroy the
    // writer, so code that knows only the class's declaration can delete an OldContainer.
    auto writer = std::make_shared<CompressionContainer_Old>(stem, new (address) OldHeader(header));
    registerOldContainer(domain, new OldContainer{logFolder(), AaSysLogGetLogDomainName(domain),
                                                  header.bufferSize + header.compressedChunksLimit, writer});
}

bool CSysLogCompression_IsComperessionContainerRegister_Old(u32 domain)
{
    return domain < AASYSLOG_DOMAIN_COUNT && compressionContainer[domain];
}

u32 CSysLogCompression_AddLog_Old(u32 domain, const void* object, u32 size)
{
    const OldContainer* container = oldContainerOf(domain, __func__);
    if (container && container->writer && container->writer->addCompressionObject(object, size))
        return 1;
    selfPrint(Err, "%s(): Log not added to compression buffer!", __func__);
    return 0;
}

u32 CSysLogCompression_GetCompressQuota_Old(u32 domain)
{
    const OldContainer* container = oldContainerOf(domain, __func__);
    return container ? container->quota : 0;
}

// Returns 1 if no container is registered or all files are gone.
u32 CSysLogCompression_DeleteBufferAndFiles_Old(u32 domain)
{
    if (!CSysLogCompression_IsComperessionContainerRegister_Old(domain))
        return 1;
    // Listed before the container is deleted, because the folder and the name are stored in it.
    const std::vector<ListedFile> files =
        historyFiles(compressionContainer[domain]->folder, compressionContainer[domain]->name);
    registerOldContainer(domain, nullptr);
    bool isGone = true;
    // A file that cannot be removed does not stop the loop; the others are still tried.
    for (const ListedFile& file : files)
        isGone &= removeFile(__func__, file.path);
    if (!isGone)
        selfPrint(Err, "%s(): Remove compression files for domain %d failed!", __func__, domain);
    return isGone;
}

void CSysLogCompression_CompressCorruptedFiles_Old(const CSyslogStorage* storage)
{
    if (!storage)
        return;
    const std::vector<ListedFile> files = historyFiles(logFolder(), domainNameOf(*storage));
    // These pointers refer to the strings in files, which must stay unchanged until the archive is
    // written.
    std::vector<const char*> items;
    for (const ListedFile& file : files)
        items.push_back(file.path.c_str());
    const std::string tar = logFolder() + "pm_" + domainNameOf(*storage) + "_CB_CC.tar";
    if (i32 result = AaFileTarItemArray(tar.c_str(), items.data(), u32(items.size()), logFolder().c_str()))
        return selfPrint(Dbg, "%s(): Compress corrupted files failed tarFileName=%s fileRet=%d", __func__,
                         tar.c_str(), result);
    selfPrint(Dbg, "%s(): Compress corrupted files succeeded tarFileName=%s", __func__, tar.c_str());
    // The files go only after the archive was written; when that fails, they stay.
    for (const ListedFile& file : files)
        removeFile(__func__, file.path);
}
