/*
 * Keeps one compressing writer for each log domain in a table indexed by the domain number.
 * CSysLogCompression_CreateBuffer fills an entry, with sizes taken from the runtime configuration
 * and a tag and then corrected by workable. Adding prints and reading the bytes go through the
 * same table, and without an entry they do nothing or return an empty view.
 */
#include "History.h"
#include "AaConfigRad.h"
#include "AaLinuxSysLog.h"
#include "AaNativePath.h"
#include "AaTagValues.h"
#include "Layout.h"
#include "Node/Config.h"
#include "Node/SharedState.h"
#include "SelfPrint.h"
#include "Writer.h"
#include <lz4.h>
#include <memory>
#include <optional>

using namespace aaSysLog::logCompression;

namespace {

std::array<CompressedDomainWriter*, AASYSLOG_DOMAIN_COUNT> compressedDomainWriters;

// Returns sizes with which a chunk fits into the pool even if it does not compress.
HistorySizes workable(HistorySizes sizes)
{
    constexpr u32 leastArea = 16384;
    constexpr HistorySizes whenNoneIsLeft{65536, 4096};
    if (sizes.area < leastArea)
        return whenNoneIsLeft;
    // LZ4 accepts no larger input, and LZ4_COMPRESSBOUND gives 0 beyond this limit, which would
    // make the loop below count too little.
    sizes.chunk = std::min<u32>(sizes.chunk, LZ4_MAX_INPUT_SIZE);
    // The area must hold the header, one raw chunk and its worst compressed result together. If
    // area and chunk are both 65536, the raw chunk alone fills the area, so the chunk is halved at
    // least once.
    while (sizeof(FileHeader) + sizes.chunk + calculateNeededSize(LZ4_COMPRESSBOUND(sizes.chunk)) >=
           sizes.area)
        sizes.chunk /= 2;
    return sizes;
}

} // namespace

bool CSysLogCompression_IsCompressionEnabled()
{
    // An atomic, and not a static that the first call initialises: tag observers also call this. With the tag
    // lock held, they would wait for that first call.
    static std::atomic<std::optional<bool>> isTagSet;
    // This value is read at each call and can switch compression off at any time. The tag is read
    // once and then kept, and a missing tag means disabled.
    if (AaConfigRadGetValue(radCompressionDisable) != 0)
        return false;
    if (!isTagSet.load())
        isTagSet = aaTagU32(SYSLOG_TAG("compression.enabled")).value_or(0) == 1;
    return *isTagSet.load();
}

HistorySizes aaSyslogHistorySizes(u32 domain)
{
    constexpr u32 defaultChunk = 65536;
    const u32 allowed = AaSysLogGetRuntimeLogSize(domain);
    // Taking the smaller value keeps the unsigned subtraction from wrapping: 100 allowed and 150
    // for the binary part leave 0.
    const u32 area = allowed - std::min(allowed, AaSysLogGetRuntimeBinSize(domain));
    return {area, std::min(aaTagU32(SYSLOG_TAG("compression.chunksize")).value_or(defaultChunk), area)};
}

void CSysLogCompression_CreateBuffer(const CSyslogStorage* storage)
{
    const u32 domain = storage->domainId;
    if (domain >= AASYSLOG_DOMAIN_COUNT)
        return selfPrint(Err, "%s: DomainID out of Range; DomainID: %i", __func__, domain);
    selfPrint(Inf, "%s: Creating domain %u", __func__, domain);
    // The old writer is destroyed at the end of this block, before the new one is created for the
    // same domain.
    if (std::unique_ptr<CompressedDomainWriter> old{compressedDomainWriters[domain]}) {
        aaLinuxSysLog(LOG_ERR, "%s: Compressed domain %u already exists. Deleting.", "createDomain", domain);
        old->removeFile();
    }
    const auto [area, chunk] = workable(aaSyslogHistorySizes(domain));
    const std::string path = aaNativePath(aaSyslogShared()->logFolder) + "runtime_" +
                             AaSysLogGetLogDomainName(domain) + historySuffix;
    compressedDomainWriters[domain] = new CompressedDomainWriter(path, domain, area, chunk);
}

bool CSysLogCompression_IsComperessionContainerRegister(u32 domain)
{
    // The range check comes first, so callers may pass any number and may index the table once
    // this returns true.
    return domain < AASYSLOG_DOMAIN_COUNT && compressedDomainWriters[domain];
}

void CSysLogCompression_AddLog(u32 domain, const void* object, u32 size)
{
    if (CSysLogCompression_IsComperessionContainerRegister(domain))
        compressedDomainWriters[domain]->addLog(object, size);
}

std::string_view aaSyslogHistoryBytes(u32 domain)
{
    return CSysLogCompression_IsComperessionContainerRegister(domain)
               ? compressedDomainWriters[domain]->bytes()
               : std::string_view();
}
