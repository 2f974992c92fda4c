// The stream operations of the plain volumes. Each one has two forms. The traced form also prints before and
// after the native call. An R&D parameter selects the form; the plain one is the default.
#include "AaAssert.h"
#include "AaFilePrint.h"
#include "Stdio.h"
#include <unistd.h>

namespace {

template <class... Arguments>
void trace(const char* format, Arguments... arguments)
{
    print.vip(format, arguments...);
}

// The operations rely on all three pointers, the path only for messages. AaFileStdio_fclose() does
// not use this check, because it accepts a stream without a FILE.
[[gnu::always_inline]] inline void check(const SAaFileStream* aafile)
{
    AA_ASSERT(0 != aafile);
    AA_ASSERT(0 != aafile->filePtr);
    AA_ASSERT(0 != aafile->absPath);
}

// Prints "call() failed" with the severity that this operation uses.
[[gnu::cold, gnu::noinline]] int failed(const char* function, const char* call, const SAaFileStream* stream,
                                        EAaSysLogSeverityLevel severity = Err)
{
    // Comes first, so that neither fileno() nor printing can replace the errno of the failed call.
    const Failure failure;
    print(severity, "%s(): %s() failed! file %s, fd %d, Reason %s (errno = %d)", function, call,
          stream->absPath, fileno(stream->filePtr), failure.reason, failure.error);
    return -1;
}

// The name that a form prints.
#define FORM(function) (traced ? #function "_MorePrints" : #function)

// The form is a template parameter, so the plain form contains no trace code and no test for it.
// FORM needs a parameter with the name traced in scope, here as in the other operations.
template <bool traced>
size_t AaFileStdio_fread(void* buffer, size_t size, size_t count, SAaFileStream* stream)
{
    check(stream);
    FILE* file = stream->filePtr;
    if (traced)
        trace("%s(): Before reading from \"%s\", fd = %d size = %u nmemb = %u", FORM(AaFileStdio_fread),
              stream->absPath, fileno(file), u32(size), u32(count));
    const size_t done = fread(buffer, size, count, file);
    // A short count at the end of the file is normal. Only the error mark makes it a failure, and
    // the caller gets the count in either case.
    if (done != count && ferror(file))
        failed(FORM(AaFileStdio_fread), "fread", stream);
    if (traced)
        trace("%s(): After reading from \"%s\", fd = %d size = %d nmemb = %d ret = %u",
              FORM(AaFileStdio_fread), stream->absPath, fileno(file), int(size), int(count), u32(done));
    return done;
}

template <bool traced>
size_t AaFileStdio_fwrite(const void* buffer, size_t size, size_t count, SAaFileStream* stream)
{
    check(stream);
    FILE* file = stream->filePtr;
    if (traced)
        trace("%s(): Before writing to \"%s\", fd = %d size = %d nmemb = %d", FORM(AaFileStdio_fwrite),
              stream->absPath, fileno(file), int(size), int(count));
    const size_t done = fwrite(buffer, size, count, file);
    // With size 0, fwrite returns 0 whatever the count is, and nothing has failed.
    if (done < count && size)
        failed(FORM(AaFileStdio_fwrite), "fwrite", stream);
    if (traced)
        trace("%s(): After writing to \"%s\", fd = %d size = %d nmemb = %d : %d", FORM(AaFileStdio_fwrite),
              stream->absPath, fileno(file), int(size), int(count), int(done));
    return done;
}

template <bool traced>
int AaFileStdio_fseek(SAaFileStream* stream, i64 offset, int origin)
{
    check(stream);
    FILE* file = stream->filePtr;
    // Any origin other than the two named ones seeks from the start of the file.
    const int whence = origin == AAFILE_SEEK_CUR ? SEEK_CUR : origin == AAFILE_SEEK_END ? SEEK_END : SEEK_SET;
    auto tell = [&](const char* format) {
        if (traced)
            trace(format, FORM(AaFileStdio_fseek), stream->absPath, fileno(file), static_cast<void*>(file),
                  long(offset), whence);
    };
    tell("%s(): Before fseek(): file %s, fd %d stream %p offset %ld stdioWhence %d");
    if (fseeko(file, offset, whence))
        return failed(FORM(AaFileStdio_fseek), "fseek", stream);
    tell("%s(): After fseek() succeeded: file %s, fd %d stream %p offset %ld stdioWhence %d");
    return 0;
}

template <bool traced>
i64 AaFileStdio_ftell(SAaFileStream* stream)
{
    check(stream);
    FILE* file = stream->filePtr;
    if (traced)
        trace("%s(): Before ftell(): file %s, fd %d stream %p", FORM(AaFileStdio_ftell), stream->absPath,
              fileno(file), static_cast<void*>(file));
    const i64 position = ftello(file);
    // The -1 from failed() widens to i64, so callers can test for a negative position.
    if (position < 0)
        return failed(FORM(AaFileStdio_ftell), "ftell", stream);
    if (traced)
        trace("%s(): After ftell(): file %s, fd %d stream %p ret %ld", FORM(AaFileStdio_ftell),
              stream->absPath, fileno(file), static_cast<void*>(file), long(position));
    return position;
}

// Common frame for the operations that need nothing but the FILE. The name comes from the caller,
// because FORM used here would print the name of this helper. Any result of run other than 0 is a
// failure, reported as a warning.
template <bool traced>
int checked(const char* function, const char* call, SAaFileStream* stream, int (*run)(FILE*))
{
    check(stream);
    FILE* file = stream->filePtr;
    if (traced)
        trace("%s(): Before %s(): file %s, fd %d stream %p", function, call, stream->absPath, fileno(file),
              static_cast<void*>(file));
    if (run(file))
        return failed(function, call, stream, Wrn);
    if (traced)
        trace("%s(): After %s(): file %s, fd %d stream %p", function, call, stream->absPath, fileno(file),
              static_cast<void*>(file));
    return 0;
}

// Moves the data from the stdio buffer to the system, which does not yet mean that they are on the
// disk.
template <bool traced>
int AaFileStdio_fflush(SAaFileStream* stream)
{
    return checked<traced>(FORM(AaFileStdio_fflush), "fflush", stream, fflush);
}

template <bool traced>
int AaFileStdio_fsync(SAaFileStream* stream)
{
    // fsync works on the descriptor and does not see data that are still in the stdio buffer, so
    // they must be flushed first.
    return checked<traced>(FORM(AaFileStdio_fsync), "fsync", stream,
                           [](FILE* file) { return fsync(fileno(file)); });
}

// Measures by seeking to the end and back. In a file of 100 bytes at position 10 it returns 100
// and leaves the position at 10. Between the two seeks the position is wrong for anyone else who
// uses the stream.
template <bool traced>
i64 AaFileStdio_GetSize(SAaFileStream* stream)
{
    check(stream);
    FILE* file = stream->filePtr;
    auto mark = [&](int step) {
        if (traced)
            trace("%s(): Mark %d: file %s, fd %d stream %p", FORM(AaFileStdio_GetSize), step, stream->absPath,
                  fileno(file), static_cast<void*>(file));
    };
    mark(1);
    const i64 position = ftello(file);
    // Streams that cannot seek, such as pipes, end here, before anything has been moved.
    if (position < 0)
        return failed(FORM(AaFileStdio_GetSize), "ftell", stream);
    mark(2);
    if (fseeko(file, 0, SEEK_END))
        return failed(FORM(AaFileStdio_GetSize), "fseek", stream);
    mark(3);
    const i64 size = ftello(file);
    // No return here, because the position must be restored first. The negative size is returned
    // at the end.
    if (size < 0)
        failed(FORM(AaFileStdio_GetSize), "ftell", stream);
    mark(4);
    // If the way back fails, the caller gets -1 although the size is known, since the next read or
    // write would happen at the wrong place.
    if (fseeko(file, position, SEEK_SET))
        return failed(FORM(AaFileStdio_GetSize), "fseek", stream);
    return size;
}

// After a failed write, stdio drops the data, and fclose may still succeed. Only the error mark shows the
// loss.
bool lostData(const SAaFileStream* stream)
{
    // A stream that is not writable may carry the mark from a failed read, which loses no data.
    return stream->attributes & AAFILE_ATTR_WRITABLE && ferror(stream->filePtr);
}

// Ends the use of the stream: closes the FILE if there is one and releases the path. The
// SAaFileStream itself is not freed here. Without a FILE the result is 0.
template <bool traced>
int AaFileStdio_fclose(SAaFileStream* stream)
{
    AA_ASSERT(0 != stream);
    int result = 0;
    if (FILE* file = stream->filePtr) {
        // Taken now, because the messages after fclose() can no longer ask the FILE for it.
        const int fd = fileno(file);
        auto tell = [&](EAaSysLogSeverityLevel severity, const char* format) {
            const Failure now;
            print(severity, format, FORM(AaFileStdio_fclose), stream->absPath, fd, now.reason, now.error);
        };
        if (traced)
            tell(Vip, "%s(): Before fclose() file %s, fd %d, Reason %s (errno = %d)");
        // The error mark lives in the FILE and must be read before fclose() destroys it.
        const bool lost = lostData(stream);
        if (lost)
            print.err("%s(): written data were lost! file %s, fd %d", FORM(AaFileStdio_fclose),
                      stream->absPath, fd);
        if (fclose(file)) {
            tell(Err, "%s(): fclose() failed! file %s, fd %d, Reason %s (errno = %d)");
            result = -1;
        } else if (traced) {
            tell(Vip, "%s(): After fclose() succeeded file %s, fd %d, Reason %s (errno = %d)");
        }
        // Cleared after a failed fclose() as well, because the FILE is gone in either case and
        // must not be used again.
        stream->filePtr = nullptr;
        // Turns even a successful fclose() into a failure, so the caller learns that the file is
        // incomplete.
        if (lost)
            result = -1;
    }
    // Comes last, because the messages above print the path.
    AaMemUnRef(&stream->absPath);
    return result;
}

using Table = SAaFileStreamOperations;

// Puts the plain or the traced form of one operation into the table.
struct Selector {
    const char* name;
    void (*select)(Table&, bool traced);
};
// The lambda captures nothing and therefore converts to the plain function pointer in Selector.
#define SELECTOR(name, entry, function)                                                                      \
    {                                                                                                        \
        name, [](Table& table, bool traced) { table.entry = traced ? function<true> : function<false>; }     \
    }
// The order fixes the meaning of the parameter in AaFileStdio_ChangeNotif(): "Close" uses bits 0
// and 1, "Read" bits 2 and 3, and so on up to "GetSize" with bits 14 and 15. Moving an entry
// changes which operation a given value traces.
constexpr Selector selectors[] = {
    SELECTOR("Close", close, AaFileStdio_fclose), SELECTOR("Read", read, AaFileStdio_fread),
    SELECTOR("Write", write, AaFileStdio_fwrite), SELECTOR("Seek", seek, AaFileStdio_fseek),
    SELECTOR("Tell", tell, AaFileStdio_ftell),    SELECTOR("Flush", flush, AaFileStdio_fflush),
    SELECTOR("Sync", sync, AaFileStdio_fsync),    SELECTOR("GetSize", getSize, AaFileStdio_GetSize)};

} // namespace

// Filled by position, so the order must match the members of SAaFileStreamOperations.
#define PLAIN_OPERATIONS                                                                                     \
    {                                                                                                        \
        AaFileStdio_fclose<false>, AaFileStdio_fread<false>, AaFileStdio_fwrite<false>,                      \
            AaFileStdio_fseek<false>, AaFileStdio_ftell<false>, AaFileStdio_fflush<false>,                   \
            AaFileStdio_fsync<false>, AaFileStdio_GetSize<false>                                             \
    }
// Not const, because AaFileStdio_ChangeNotif() rewrites its entries. Streams point to this table,
// so a change also reaches files that are already open, with their next operation. constinit has
// it ready before any constructor runs.
constinit SAaFileStreamOperations stdioStreamOperations = PLAIN_OPERATIONS;

// Moves the stream to a constant table, so later changes of the parameter no longer affect it.
// Streams with other operations keep theirs.
void aaFileLeaveUntraced(SAaFileStream* stream)
{
    static constinit const SAaFileStreamOperations untracedOperations = PLAIN_OPERATIONS;
    if (stream->operations == &stdioStreamOperations)
        stream->operations = &untracedOperations;
}

// Reads two bits for each operation, 0 for plain and 1 for traced. The value 20 is binary 010100,
// so "Read" and "Write" are traced and the others are plain.
u32 AaFileStdio_ChangeNotif(u32 traceConfig)
{
    static constexpr u32 rangeError = 34;
    for (const Selector& selector : selectors) {
        const u32 value = traceConfig & 3;
        // Two bits can also hold 2 and 3, which are refused. The entries before the refused one
        // have then already been set: with 9, binary 1001, "Close" becomes traced and "Read" ends
        // the loop.
        if (value > 1)
            return print.fail(rangeError, "%s(): Invalid trace ID (%d) for %s(). Must be in range [0..%d)",
                              __func__, int(value), selector.name, 2);
        selector.select(stdioStreamOperations, value);
        // Brings the next operation's bits down to the lowest place. Bits above the last operation
        // are never looked at.
        traceConfig >>= 2;
    }
    return 0;
}
