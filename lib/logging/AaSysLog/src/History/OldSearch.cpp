// Reads a history in the old form, print by print. A search uses the files as they were when it began.
#include "AaSysLogOldHistory.h"
#include "History.h"
#include "OldHistory.h"
#include "SelfPrint.h"

using namespace aaSysLog;
using namespace aaSysLog::logCompression;

namespace {

using Print = HistoryCursor::Print;

// Replaces a search that is already running. The new reader lists and opens the files again, so it
// sees what was written since the last search.
HistoryCursor& beginSearch(OldContainer& container, HistoryCursor::Start start)
{
    return container.search.emplace(std::make_unique<OldHistoryReader>(container.folder, container.name),
                                    start);
}

enum Step { oldest, newer, newest, older };

// If no search is running, a forward step begins one at the oldest print, a backward step at the newest.
Print take(u32 domain, Step step, const char* caller)
{
    OldContainer* container = oldContainerOf(domain, caller);
    if (!container)
        return {};
    const bool isForwards = step == oldest || step == newer;
    if (!container->search) {
        // The direction also picks the end to start from, so the first step below returns the
        // oldest or the newest print itself.
        beginSearch(*container, isForwards ? HistoryCursor::beforeOldest : HistoryCursor::behindNewest);
    } else if (step == oldest || step == newest) {
        // Only a step to one of the ends is refused here; newer and older simply continue the
        // running search, whichever call began it.
        selfPrint(Err, "%s() failed search is already ongoing", caller);
        return {};
    }
    return isForwards ? container->search->newer() : container->search->older();
}

// handOut() runs even when the caller passes no object pointer, so size is handled in either case.
u32 giveObject(const Print& print, const void** object, u32* size)
{
    if (const void* found = handOut(print, size); object)
        *object = found;
    return print.has_value();
}

// Writes one formatted line. A missing print, formatter or line buffer, or a print that cannot be
// parsed, gives length 0 and the result 0.
u32 giveLine(const Print& print, const CSyslogPrint* formatter, char* line, u32* length)
{
    SyslogObjectView view;
    const bool isLine = print && formatter && line && view.parse(print->data(), u32(print->size()));
    if (const u32 written = isLine ? formatter->formatThePrint(line, view) : 0; length)
        *length = written;
    return isLine;
}

// size goes in as the stored size and is read again after the call, as the size of the converted
// print. The result may lie in buffer, so use it before the next conversion into the same buffer.
Print converted(const Print& print, const CSyslogStorage& storage, void* buffer, u32 bufferSize)
{
    u32 size = print ? u32(print->size()) : 0;
    const void* object = print ? storage.convertObject(print->data(), &size, buffer, bufferSize) : nullptr;
    return object ? Print({static_cast<const char*>(object), size}) : std::nullopt;
}

} // namespace

// Succeeds only if the header is valid and at least one print can be read. The local reader serves
// just to check the header and get the quota; each search creates its own.
u32 CSysLogCompression_Open_Old(const CSyslogStorage* storage, const char* logFolder)
{
    if (!storage || !logFolder || storage->domainId >= AASYSLOG_DOMAIN_COUNT)
        return 0;
    const std::string folder = withoutSlash(logFolder) + '/', name = domainNameOf(*storage);
    const OldHistoryReader files(folder, name);
    if (!files.isOpen()) {
        selfPrint(Wrn, "%s(): Open CompressionContainer failed!", __func__);
        return 0;
    }
    // The container gets no writer, so CSysLogCompression_AddLog_Old() refuses prints for it.
    registerOldContainer(storage->domainId, new OldContainer{folder, name, files.quota()});
    if (CSysLogCompression_GetLastLog_Old(storage->domainId, nullptr))
        return 1;
    selfPrint(Err, "%s(): Getting last log failed!", __func__);
    return 0;
}

const void* CSysLogCompression_GetLastLog_Old(u32 domain, u32* size)
{
    OldContainer* container = oldContainerOf(domain, __func__);
    if (!container)
        return handOut({}, size);
    // If a search is already running, take() refuses the step and that search must keep its
    // position. Only a search begun by this call is ended below.
    const bool isOthersSearch = container->search.has_value();
    Print print = take(domain, newest, __func__);
    // The print points into memory of the search's reader, which goes away with the reset below.
    // The copy in the container stays until the next successful call or until the container is
    // replaced.
    if (print)
        print = container->lastPrint.assign(*print);
    if (!isOthersSearch)
        container->search.reset();
    return handOut(print, size);
}

// Places the search so that the following forward steps return the newest prints whose formatted
// lengths fit into limit together, and returns their number. The search stays open for those
// steps.
i32 CSysLogCompression_GetPrintCount_Old(const CSyslogStorage* storage, const CSyslogPrint* formatter,
                                         u32 limit, void* buffer, u32 bufferSize)
{
    OldContainer* container = storage && formatter ? oldContainerOf(storage->domainId, __func__) : nullptr;
    if (!container)
        return 0;
    // No limit: the search starts before the oldest print, and -1 says that nothing was counted.
    if (limit == UINT32_MAX) {
        beginSearch(*container, HistoryCursor::beforeOldest);
        return -1;
    }
    HistoryCursor& search = beginSearch(*container, HistoryCursor::behindNewest);
    i32 count = 0;
    // The sum has 64 bits, so adding lengths cannot wrap below a 32-bit limit. With limit 50 and
    // lengths 30, 20 and 10 from the newest on, the sums are 30, 50 and 60: the third print is too
    // much and the count is 2.
    for (u64 sum = 0; const Print stored = search.older(); ++count) {
        const Print print = converted(stored, *storage, buffer, bufferSize);
        SyslogObjectView view;
        if (!print || !view.parse(print->data(), u32(print->size())) ||
            (sum += formatter->getPrintLength(view)) > limit) {
            // Takes back the step onto the print that did not count, whether it was too long in
            // sum or could not be converted or parsed.
            search.newer();
            break;
        }
    }
    return count;
}

u32 CSysLogCompression_GetLog_Old(u32 domain, const void** object, u32* size)
{
    return giveObject(take(domain, newer, __func__), object, size);
}

u32 CSysLogCompression_GetPreviousLog_Old(u32 domain, const void** object, u32* size)
{
    return giveObject(take(domain, older, __func__), object, size);
}

// Begins a search and leaves it open, so that CSysLogCompression_GetPrint_Old() continues with the
// print after this one. A second call fails until CSysLogCompression_EndGetLog_Old().
u32 CSysLogCompression_GetFirsPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line, u32* length)
{
    return giveLine(take(domain, oldest, __func__), formatter, line, length);
}

u32 CSysLogCompression_GetPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line, u32* length)
{
    return giveLine(take(domain, newer, __func__), formatter, line, length);
}

u32 CSysLogCompression_GetLastPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line, u32* length)
{
    return giveLine(take(domain, newest, __func__), formatter, line, length);
}

u32 CSysLogCompression_GetPreviousPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line,
                                            u32* length)
{
    return giveLine(take(domain, older, __func__), formatter, line, length);
}

// Like CSysLogCompression_GetPrint_Old(), but converts the stored print through the storage before
// it is formatted. buffer must stay untouched until the line is written.
u32 CSysLogCompression_GetPrintPM_Old(const CSyslogStorage* storage, const CSyslogPrint* formatter,
                                      char* line, u32* length, void* buffer, u32 bufferSize)
{
    const Print print =
        storage ? converted(take(storage->domainId, newer, __func__), *storage, buffer, bufferSize)
                : std::nullopt;
    return giveLine(print, formatter, line, length);
}

bool CSysLogCompression_EndGetLog_Old(u32 domain)
{
    OldContainer* container = oldContainerOf(domain, __func__);
    if (!container)
        return false;
    if (!container->search) {
        selfPrint(Err, "CompressionContainer::endSearch failed search is not active");
        return false;
    }
    container->search.reset();
    return true;
}
