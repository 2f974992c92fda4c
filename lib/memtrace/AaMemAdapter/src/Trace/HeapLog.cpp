// The lines are written inside malloc. The file service and the time service could wait there for a lock that
// the caller holds. So use a plain descriptor, and the time zone at the time of opening.
#include "Trace/HeapLog.h"
#include "AaDescriptor.h"
#include "AaNativePath.h"
#include "AaSysTimeZone.h"
#include "AaWire.h"
#include "Sinks.h"

#include <fcntl.h>

namespace aamemadapter {
namespace {

char fileName[sizeof(Sink::fileName)] = "";
constinit std::atomic<i32> zoneMinutes{0};

constinit std::mutex fileLock; // guards the next two; take no other lock while you hold it
int file = -1;
bool hasLostLines = false;

} // namespace

void AaMemAdapter_TracePool_mallocToFile_SetDumpFileName(const char* path)
{
    aaCopyText(fileName, path);
}

// Writes the library list through a sink first, then opens the same file again with O_APPEND, so
// the event lines follow the list. If closing the sink fails, the file isn't opened again. Call
// the exit hook before the next entry, because the assignment to file doesn't close an older
// descriptor.
void AaMemAdapter_TracePool_mallocToFile_EntryHook()
{
    if (!*fileName)
        AaMemAdapter_TracePool_mallocToFile_SetDumpFileName("/rpram/mema_dump.log");
    Sink sink = fileSink(fileName, false);
    sink.open(&sink);
    AaMemAdapter_Helpers_DumpDynLibInfo(sink);
    AaDescriptor opened;
    if (sink.close(&sink) == 0)
        opened.reset(open(aaNativePath(fileName).c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    if (!opened)
        return print.err("%s: failed to open dump file %s!", __func__, fileName);
    print.inf("%s: opened dump file %s for writing", __func__, fileName);
    zoneMinutes = AaSysTimeTimezoneGetOffset();
    const AaMutexLock lock(fileLock);
    file = opened.release();
    hasLostLines = false;
}

void AaMemAdapter_TracePool_mallocToFile_ExitHook()
{
    AaDescriptor closing;
    {
        // Once file is -1, no writer changes hasLostLines any more, so it can be read below
        // without the lock. Closing also happens outside it, so that no thread in malloc waits for
        // that.
        const AaMutexLock lock(fileLock);
        closing.reset(std::exchange(file, -1));
    }
    if (!closing)
        return;
    if (closing.close() && !hasLostLines)
        print.inf("%s: closed dump file %s", __func__, fileName);
    else
        print.err("%s: failed to close dump file %s!", __func__, fileName);
}

[[gnu::noinline]] void logHeapEvent(Block block, std::optional<size_t> size)
{
    if (Untraced::holds())
        return;
    const Untraced untraced;
    // The caller of malloc or free must not see an errno that was set by the logging.
    const int errorBefore = errno;
    const Origin origin = captureOrigin();
    char frames[180], line[256];
    AaMemAdapter_Helpers_MakeBacktraceString(frames, origin);
    const auto time = timeText(origin.time, zoneMinutes);
    const void* user = block.user();
    // The EU number of a free is 13 wide, which is 7 + 2 + 4: the size, the separator and the EU
    // number of an allocation. So the columns after it line up.
    const int wanted = size ? snprintf(line, sizeof line, "%s, M, %14p, %7lu, %4X, %14s, %-s\n", time.data(),
                                       user, *size, origin.eu.id, origin.eu.name.data(), frames)
                            : snprintf(line, sizeof line, "%s, F, %14p, %13X, %14s, %-s\n", time.data(), user,
                                       origin.eu.id, origin.eu.name.data(), frames);
    // snprintf returns the length it wanted. If that is 300, length becomes 255 and the newline
    // replaces the last character kept, so a cut line still ends properly.
    const size_t length = std::min(size_t(wanted), sizeof line - 1);
    line[length - 1] = '\n';
    // The descriptor is tested and used under one lock, so the exit hook can't close it in
    // between. A failed write is just noted here and reported when the file is closed.
    if (const AaMutexLock lock(fileLock); file >= 0 && !aaWriteAll(file, line, length))
        hasLostLines = true;
    errno = errorBefore;
}

} // namespace aamemadapter
