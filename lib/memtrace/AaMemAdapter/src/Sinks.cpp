/*
 * Provides the syslog and file destinations for dumps and looks up the libraries loaded in this
 * process. A sink is a struct with three function pointers: open fills its context, write uses it
 * and close clears it. logSink() and fileSink() build such a struct and let the exported init
 * functions set the pointers, so callers of the C interface get the same behaviour. A file sink
 * has to be opened before the first write; the syslog sink keeps no state and needs no open.
 */
#include "Sinks.h"
#include "AaFile.h"
#include "AaWire.h"
#include "Settings.h"

#include <filesystem>
#include <link.h>

// The struct is passed through the exported functions below, so its layout is fixed; a change of
// its size or of the context's position stops the build here.
static_assert(sizeof(SAaMemAdapterDumpConfig) == 280 && offsetof(SAaMemAdapterDumpConfig, context) == 248);

namespace aamemadapter {
namespace {

int SysLogOpen(Sink*, ...)
{
    return 0;
}

int SysLogClose(Sink*)
{
    return 0;
}

int SysLogWrite(Sink*, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    AaSysLogVPrintE(EAaSysLogSeverityLevel_Inf, print.featureId, format, arguments);
    va_end(arguments);
    return 0;
}

int FileOpen(Sink* sink, ...)
{
    char path[sizeof sink->fileName];
    aaCopyText(path, sink->fileName);
    sink->context = AaFileOpen(path, sink->append ? "a" : "w");
    if (!sink->context)
        print.wrn("%s: cannot write to %s", __func__, path);
    return sink->context ? 0 : -1;
}

int FileClose(Sink* sink)
{
    // Taking the stream out of the context makes a second close return -1 instead of closing it
    // twice.
    auto* stream = static_cast<SAaFileStream*>(std::exchange(sink->context, nullptr));
    return stream ? AaFileClose(stream) : -1;
}

int FileWrite(Sink* sink, const char* format, ...)
{
    if (!sink->context)
        return -1;
    // Starts empty so that strlen() below is defined even if formatting fails. A text of 600
    // characters is cut to 511.
    char line[512] = "";
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    size_t length = strlen(line);
    // The newline replaces the NUL, at index 511 at most, so the line fits into the 512 bytes.
    // From here on it is no C string, hence the explicit length.
    line[length++] = '\n';
    return AaFileWrite(line, 1, length, static_cast<SAaFileStream*>(sink->context)) == length ? 0 : -1;
}

using Libraries = std::vector<std::pair<std::string, u64>>;

// Returns a copy, because the loader's lock is held during the iteration.
Libraries loadedLibraries()
{
    Libraries libraries;
    dl_iterate_phdr(
        [](dl_phdr_info* object, size_t, void* list) {
            // Returning 0 keeps the iteration going; another value would end it at this library.
            static_cast<Libraries*>(list)->emplace_back(object->dlpi_name ? object->dlpi_name : "",
                                                        object->dlpi_addr);
            return 0;
        },
        &libraries);
    std::error_code error;
    for (auto& [name, address] : libraries)
        if (name.empty()) // only the main program has no name
            name = std::filesystem::read_symlink("/proc/self/exe", error).string();
    return libraries;
}

} // namespace

Sink logSink()
{
    Sink sink{EAaMemAdapterDumpSink_SysLog};
    AaMemAdapter_DumpSysLogInit(&sink);
    return sink;
}

Sink fileSink(const char* path, bool append)
{
    Sink sink{.kind = EAaMemAdapterDumpSink_File, .append = append};
    aaCopyText(sink.fileName, path);
    AaMemAdapter_DumpFileInit(&sink);
    return sink;
}

// The sink has to be open already, since FileWrite() refuses to write without a context. The empty
// line at the end separates the list from what follows.
void AaMemAdapter_Helpers_DumpDynLibInfo(Sink& sink)
{
    sink.write(&sink, "Dynamic Libs:");
    for (const auto& [name, address] : loadedLibraries())
        sink.write(&sink, "%s: %lX", name.c_str(), address);
    sink.write(&sink, "%s", "");
}

bool AaMemAdapter_Helpers_IsDynLibMapped(const char* fileName)
{
    // Compares the part after the last slash, so "/usr/lib/libx.so.1" matches "libx.so.1" but not
    // "libx.so". Without a slash rfind() gives npos, and npos + 1 is 0, which keeps the whole
    // name.
    return std::ranges::any_of(loadedLibraries(), [fileName](const auto& library) {
        return library.first.substr(library.first.rfind('/') + 1) == fileName;
    });
}

} // namespace aamemadapter

using namespace aamemadapter;

u32 AaMemAdapter_DumpSysLogInit(SAaMemAdapterDumpConfig* sink)
{
    if (!sink)
        return EAaMemAdapterRet_Refused;
    sink->open = SysLogOpen;
    sink->close = SysLogClose;
    sink->write = SysLogWrite;
    return EAaMemAdapterRet_Ok;
}

// Sets the three functions and nothing else; the kind, the file name and the append flag remain
// the caller's task.
u32 AaMemAdapter_DumpFileInit(SAaMemAdapterDumpConfig* sink)
{
    if (!sink)
        return EAaMemAdapterRet_Refused;
    sink->open = FileOpen;
    sink->close = FileClose;
    sink->write = FileWrite;
    return EAaMemAdapterRet_Ok;
}
