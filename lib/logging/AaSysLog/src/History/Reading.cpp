/*
 * Gives access to compressed histories through one reader per domain and thread. Opening a history
 * checks its file and places a cursor behind the newest print; each further call for a print steps
 * to an older one. The reader remains until it is deleted or the history is opened again, and a
 * thread sees only the histories that it opened itself. The quota can also be had without a
 * reader, from the history that the service keeps.
 */
#include "AaSysLogHistory.h"
#include "Cursor.h"
#include "Files/FileSteps.h"
#include "History.h"
#include "SelfPrint.h"
#include "Service/Service.h"
#include <map>

using namespace aaSysLog;
using namespace aaSysLog::logCompression;

namespace {

struct OpenHistory {
    // Kept so that the file can still be removed when only the domain is known.
    std::string path;
    HistoryCursor cursor;
};
using Readers = std::map<u32, OpenHistory>; // by domain

// Created when a thread first opens a history, and deleted with its last reader. A plain pointer can still be
// used while the process exits.
constinit thread_local Readers* compressedDomainReaders = nullptr;

OpenHistory* readerOf(u32 domain)
{
    return compressedDomainReaders && compressedDomainReaders->contains(domain)
               ? &compressedDomainReaders->at(domain)
               : nullptr;
}

} // namespace

u32 CSysLogCompression_Open(const CSyslogStorage* storage, const char* logFolder)
{
    if (!storage || !logFolder)
        return 0;
    const std::string path = withoutSlash(logFolder) + "/runtime_" + domainNameOf(*storage) + historySuffix;
    if (!AaFileExists(path.c_str())) {
        selfPrint(Inf, "%s(): stat on file %s failed with errno %d", __func__, path.c_str(), ENOENT);
        return 0;
    }
    auto reader = std::make_unique<CompressedDomainReader>(contentOf(path));
    const std::optional<u32> domain = reader->domain();
    if (!domain)
        return 0;
    if (!compressedDomainReaders)
        compressedDomainReaders = new Readers;
    // The key is the domain in the file's header, not the one in storage. Opening a history again
    // replaces the reader and starts over at the newest print.
    compressedDomainReaders->insert_or_assign(
        *domain, OpenHistory{path, {std::move(reader), HistoryCursor::behindNewest}});
    return 1;
}

const void* CSysLogCompression_GetLog(u32 domain, u32* size)
{
    OpenHistory* history = readerOf(domain);
    const HistoryCursor::Print print = history ? history->cursor.older() : std::nullopt;
    if (history && !print)
        selfPrint(Inf, "%s: No more compressed chunks in domain %d!", "loadChunkPrints", domain);
    return handOut(print, size);
}

u32 CSysLogCompression_GetCompressQuota(u32 domain)
{
    constexpr char name[] = "getDomainSize";
    if (const OpenHistory* history = readerOf(domain)) {
        selfPrint(Dbg, "%s: Domain %d size obtained from domainReaders", name, domain);
        return history->cursor.quota();
    }
    u32 size = 0;
    if (aaSyslogShared()) { // after the node's stop, the service lock stays locked
        // Held only while the size is taken, as aaSyslogHistoryBytes() requires the service lock.
        const ServiceLock lock;
        size = u32(aaSyslogHistoryBytes(domain).size());
    }
    if (size != 0)
        selfPrint(Dbg, "%s: Domain %d size obtained from domainWriters", name, domain);
    else
        selfPrint(Err, "%s: Couldn't obtain %d domain size", name, domain);
    return size;
}

void CSysLogCompression_DeleteBuffer(u32 domain)
{
    if (!readerOf(domain))
        return selfPrint(Inf, "%s: domain %d not registered", "deleteDomain", domain);
    compressedDomainReaders->erase(domain);
    // The pointer becomes null before the map is destroyed, so readerOf() finds nothing and the
    // next open creates a new map.
    if (compressedDomainReaders->empty())
        delete std::exchange(compressedDomainReaders, nullptr);
}

void CSysLogCompression_DeleteBufferAndFiles(u32 domain)
{
    // Removes the file first, because path belongs to the entry that the call below erases.
    // Without a reader in this thread, no file is removed.
    if (const OpenHistory* history = readerOf(domain))
        removeFile("deleteDomainAndFiles", history->path);
    CSysLogCompression_DeleteBuffer(domain);
}
