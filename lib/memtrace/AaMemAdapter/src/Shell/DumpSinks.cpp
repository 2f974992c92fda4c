// The context contains the open archive or stream.
#include "AaFileGz.h"
#include "AaFormat.h"
#include "AaWire.h"
#include "AaZip.h"
#include "Shell/Commands.h"

namespace aamemadapter {
namespace {

constexpr int sinkFailed = 2, defaultLevel = -1;
// With the newline that fileLine() adds, a line in a zip or gzip dump takes at most 255 bytes.
constexpr size_t longestFileLine = 254;
constexpr char zipEntry[] = "mema_dump.txt";

int fail(const std::string& what)
{
    shellLine("DUMP ERROR: %s", what.c_str());
    return sinkFailed;
}

// Turns a put function, which wants a finished line, into a function with the printf-like
// signature of Sink::write. Each put function gives its own instance, so the result is a plain
// function pointer without extra state.
template <int (*put)(Sink&, std::string)>
int writeWith(Sink* sink, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::string line = aaFormatV(format, arguments);
    va_end(arguments);
    return put(*sink, std::move(line));
}

// Cuts without notice: a line of 300 characters keeps its first 254, then the newline follows.
std::string fileLine(const std::string& line)
{
    return line.substr(0, longestFileLine) + '\n';
}

// A path that doesn't fit leaves fileName empty, and openZip() and openGzip() turn an empty name
// into an error.
Sink userSink(const char* path, decltype(Sink::open) open, decltype(Sink::close) close,
              decltype(Sink::write) write)
{
    Sink sink{.kind = EAaMemAdapterDumpSink_User, .open = open, .close = close, .write = write};
    if (strlen(path) < sizeof sink.fileName - 1) // a truncated name could be that of another file
        aaCopyText(sink.fileName, path);
    return sink;
}

int putInShell(Sink&, std::string line)
{
    shellLine("%s", line.c_str());
    return 0;
}

// The dump becomes a single entry of the archive, so the entry has to be open before putInZip()
// can write. If only the entry fails, the archive stays in the context, where closeZip() still
// finds it.
int openZip(Sink* sink, ...)
{
    sink->context = *sink->fileName ? AaZipOpen(sink->fileName, AAZIP_CREATE) : nullptr;
    if (!sink->context)
        return fail(aaFormat("could not open zip archive %s", sink->fileName));
    if (AaZipOpenNewFileInZip(sink->context, zipEntry, AAZIP_DEFLATED, defaultLevel) != 0)
        return fail(aaFormat("could not open %s in zip archive %s", zipEntry, sink->fileName));
    return 0;
}

int putInZip(Sink& sink, std::string line)
{
    if (!sink.context)
        return fail("tried to write in a zip archive that never was openend");
    line = fileLine(line);
    return AaZipWrite(sink.context, line.data(), u32(line.size())) < 0
               ? fail("could not write in zip archive")
               : 0;
}

// Clears the context before closing, so a second call reports an error instead of closing the same
// archive twice. The entry has to be closed before its archive.
int closeZip(Sink* sink)
{
    const zipFile archive = std::exchange(sink->context, nullptr);
    if (!archive)
        return fail("tried to close a zip archive that never was opened");
    AaZipCloseFileInZip(archive);
    return AaZipClose(archive) != 0 ? fail("could not close zip archive") : 0;
}

int openGzip(Sink* sink, ...)
{
    sink->context = *sink->fileName ? AaFileGzOpen(sink->fileName, "w") : nullptr;
    return sink->context ? 0 : fail("could not open gzip file");
}

int putInGzip(Sink& sink, std::string line)
{
    if (!sink.context)
        return fail("tried to write in a gzip file that never was openend");
    line = fileLine(line);
    // The newline makes the length at least 1, so a result of 0 can't stem from an empty line and
    // means failure.
    return AaFileGzWrite(line.data(), u32(line.size()), static_cast<SAaFileGzStream*>(sink.context)) == 0
               ? fail("could not write to gzip file")
               : 0;
}

int closeGzip(Sink* sink)
{
    auto* stream = static_cast<SAaFileGzStream*>(std::exchange(sink->context, nullptr));
    if (!stream)
        return fail("tried to close a gzip file that never was openend");
    return AaFileGzClose(stream) != 0 ? fail("close error for gzip file") : 0;
}

} // namespace

// Borrows open and close from the log sink, where both just return 0, because the shell needs
// neither.
Sink shellSink()
{
    const Sink plain = logSink();
    return userSink("", plain.open, plain.close, writeWith<putInShell>);
}

Sink zipSink(const char* path)
{
    return userSink(path, openZip, closeZip, writeWith<putInZip>);
}

Sink gzipSink(const char* path)
{
    return userSink(path, openGzip, closeGzip, writeWith<putInGzip>);
}

} // namespace aamemadapter
