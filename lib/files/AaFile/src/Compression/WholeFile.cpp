// Compresses or decompresses one file into another. gzip and xz do this in the same steps, but differ in
// their stream calls and print texts.
#include "AaFileHelpers.h"
#include "AaFileStreamFailures.h"
#include "AaFileWriteLock.h"
#include "AaNativePath.h"
#include "Compressed.h"

namespace {

// A print text. After the function's name, it contains these paths.
struct Text {
    // Tells Job::fail() which path to put first after the function's name. A format may have fewer
    // placeholders than fail() has values; the surplus is not printed.
    enum Names { Both, Source, Destination };
    const char* format;
    Names names = Both;
};

// clang-format off
struct Gz {
    // Selects what can't be expressed as a constant or a call: the layout of the read error in
    // pourIn() and the early refusal of an empty source in decompressFile().
    static constexpr bool isXz = false;
    static constexpr auto read = AaFileGzRead;
    static constexpr auto write = AaFileGzWrite;
    static constexpr auto close = AaFileGzClose;
    // A short read can mean the end of the data or an error. pourOut() asks this to tell them
    // apart.
    static constexpr auto hasFailed = aaFileGzHasFailed;
    static auto* open(const char* path) { return AaFileGzOpen(path, "r"); }
    // Accepts a preset without using it, so that compressFile() can call both formats alike.
    static auto* create(const char* path, u32 size, u32) { return AaFileGzOpenExt(path, "w", size); }

    static constexpr const char* name = "gzip";
    static constexpr const char* compressor = "aaFileGzCompress";
    static constexpr const char* decompressor = "aaFileGzDecompress";
    static constexpr Text notCreated{"%s(): Could not open destination gzip file in write mode!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text noSize{"%s(): Could not obtain size of source file = \"%s\"! destFileName = \"%s\""};
    static constexpr Text notWritten{"%s(): Write error for destination gzip file!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notFinished{"%s(): Could not close destination gzip file!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notFinishedInCleanup{"%s(): Could not close destination gzip file in cleanup section!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text plainNotClosed{"%s(): Could not close source file!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text plainNotClosedInCleanup{"%s(): Could not close source file in cleanup section!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notOpened{"%s(): Could not open source gzip file in read mode!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notClosed{"%s(): Could not close source gzip file!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notClosedInCleanup{"%s(): Could not close source gzip stream in cleanup sectionsrcFileName = \"%s\", destFileName = \"%s\""};
};

// Must have the same member names as Gz, because the templates below reach either format through
// them. Here, create() does pass the preset on.
struct Xz {
    static constexpr bool isXz = true;
    static constexpr auto read = AaFileXzRead;
    static constexpr auto write = AaFileXzWrite;
    static constexpr auto close = AaFileXzClose;
    static constexpr auto hasFailed = aaFileXzHasFailed;
    static auto* open(const char* path) { return AaFileXzOpen(path, "r"); }
    static auto* create(const char* path, u32 size, u32 preset) { return AaFileXzOpenExt(path, "w", size, preset); }

    static constexpr const char* name = "xz";
    static constexpr const char* compressor = "aaFileXzCompress";
    static constexpr const char* decompressor = "aaFileXzDecompress";
    static constexpr Text notCreated{"%s(): Could not open destination xz file in write mode!"};
    static constexpr Text noSize{"%s(): Could not obtain size of source file! srcFileName = \"%s\"", Text::Source};
    // This format has room for one path. Without Text::Destination, fail() would put the source
    // first and print it as destFileName.
    static constexpr Text notWritten{"%s(): Write error for destination xz file! destFileName = \"%s\"", Text::Destination};
    static constexpr Text notFinished{"%s(): Could not close destination xz file! destFileName = \"%s\"", Text::Destination};
    static constexpr Text notFinishedInCleanup{"%s(): Could not close destination xz file in cleanup section! destFileName = \"%s\"", Text::Destination};
    static constexpr Text plainNotClosed{"%s(): Could not close source file! srcFileName = \"%s\"", Text::Source};
    static constexpr Text plainNotClosedInCleanup{"%s(): Could not close source xz file in cleanup section! srcFileName = \"%s\"", Text::Source};
    static constexpr Text notOpened{"%s(): Could not open source xz file in read mode!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notClosed{"%s(): Could not close source xz file!srcFileName = \"%s\", destFileName = \"%s\""};
    static constexpr Text notClosedInCleanup{"%s(): Could not close source xz stream in cleanup sectionsrcFileName = \"%s\", destFileName = \"%s\""};
};

// These texts are about the plain output of a decompression, so both formats share them.
constexpr Text resultNotCreated{"%s(): Could not open destination file in write mode!srcFileName = \"%s\", destFileName = \"%s\""};
constexpr Text resultNotWritten{"%s(): Write error for destination file!srcFileName = \"%s\", destFileName = \"%s\""};
constexpr Text resultNotClosed{"%s(): Could not close destination file!srcFileName = \"%s\", destFileName = \"%s\""};
constexpr Text resultNotClosedInCleanup{"%s(): Could not close destination file in cleanup section!srcFileName = \"%s\", destFileName = \"%s\""};
// clang-format on

struct Job {
    // The job borrows its strings. They must stay valid until the whole operation has returned.
    const char* function;
    const char* source;
    const char* destination;
    u32 bufferSize;

    // The result is false, so that a caller can report and give up in one statement. The default
    // severity is an error; afterClose() lowers it to a warning.
    bool fail(const Text& text, u32 severity = Err) const
    {
        // With Text::Source, the values are function, source, destination, and a format with two
        // placeholders leaves out the last. With Text::Destination, the destination is passed
        // twice, so the first path printed is the right one.
        print(severity, text.format, function, shown(text.names == Text::Destination ? destination : source),
              shown(destination));
        return false;
    }
    // Returns whether the job is still good after a close. If it had failed before, a failed close is only a
    // warning.
    bool afterClose(bool good, int closeResult, const Text& text, const Text& inCleanup) const
    {
        // Can turn true into false, but not false into true. For example, good = true with a close
        // result of -1 prints an error and returns false; good = false with the same result prints
        // a warning and stays false.
        return closeResult == 0 ? good : good ? fail(text) : fail(inCleanup, Wrn);
    }
    bool hasUsableFiles() const
    {
        // Must be checked before either file is opened. If both paths led to the same file, the
        // cleanup after a failure would remove the source as well.
        if (aaFileIsSameFile(source, destination))
            return fail({"%s(): Source \"%s\" and destination \"%s\" are the same file!"});
        if (aaFileIsSpecial(source) || aaFileIsSpecial(destination))
            return fail({"%s(): Source \"%s\" or destination \"%s\" is not a regular file!"});
        return true;
    }
    // In a compression, this runs from pourIn(), after both files are open. A job that fails
    // earlier therefore has no such entry in the trace.
    void traceEntry() const
    {
        print.dbg("%s() [ENTRY]: srcFileName = \"%s\", destFileName = \"%s\", bufferSize = %u", function,
                  source, destination, bufferSize);
    }
    // The caller owns the bytes and has to test them, as the result is empty if the allocation
    // failed. The failure is already reported here.
    AaFileBytes buffer(const char* formatName) const
    {
        AaFileBytes bytes = compressedBuffer(bufferSize);
        if (!bytes)
            print.err("%s(): Memory allocation for %s buffer of size %u failed! srcFileName = \"%s\", "
                      "destFileName = \"%s\"",
                      function, formatName, bufferSize, source, destination);
        return bytes;
    }
};

// Stops at the size that the source had at the start. Otherwise, a growing file could keep the caller busy
// forever.
template <class Format>
bool pourIn(const Job& job, SAaFileStream* plain, auto* packed)
{
    job.traceEntry();
    const AaFileBytes buffer = job.buffer(Format::name);
    if (!buffer)
        return false;
    // Taken once, before the first read. It is the limit for the loop below.
    const i64 size = AaFileGetSize(plain);
    if (size < 0)
        return job.fail(Format::noSize);
    for (i64 total = 0;;) {
        // The element size is 1, so the result is a number of bytes and a partly filled buffer is
        // counted exactly.
        const u32 count = u32(AaFileRead(buffer.get(), 1, job.bufferSize, plain));
        total += count;
        // A full buffer needs no check. After a short read, the stream has to be asked, or a read
        // error would pass for the end of the file and leave a cut result that looks complete.
        if (count < job.bufferSize && aaFileHasFailed(plain)) {
            if (Format::isXz)
                print.err("%s(): Read error for source file! (file size: %ld, file name %s total bytes read: "
                          "%ld, bytes read: %u)",
                          job.function, long(size), job.source, long(total), count);
            else
                print.err("%s(): Read error for source file! (file size: %ld, total bytes read: %ld, bytes "
                          "read: %u), srcFileName = \"%s\", destFileName = \"%s\"",
                          job.function, long(size), long(total), count, job.source, job.destination);
            return false;
        }
        // Here 0 means a failed write, so an empty read must not get this far. With an empty
        // source, nothing is written and the loop ends with success at once.
        if (count && Format::write(buffer.get(), count, packed) == 0)
            return job.fail(Format::notWritten);
        // With a size of 10000 and a buffer of 4096, the reads give 4096, 4096 and 1808 bytes, and
        // the total of 10000 ends the loop. If the file has grown meanwhile, the third read may
        // give 4096: the total is 12288 and the loop ends as well, with some of the new bytes
        // included. If the file has shrunk, the short read ends it.
        if (total >= size || count < job.bufferSize)
            return true;
    }
}

template <class Format>
bool compressFile(const Job& job, u32 preset)
{
    if (!job.hasUsableFiles())
        return false;
    // Opened before the destination is created, so a source that can't be read leaves an existing
    // destination as it was.
    SAaFileStream* plain = AaFileOpen(job.source, "r");
    if (!plain)
        return job.fail({"%s(): Could not open source file in read mode!"});
    // Stays in scope until the return, so it spans creating, filling, closing and, after a
    // failure, removing the destination.
    const AaFileWriteLock lock(aaNativePath(job.destination));
    auto* packed = Format::create(job.destination, job.bufferSize, preset);
    // Remembers whether this job has created the destination. If not, a file that is already at
    // that path is not ours to remove.
    const bool begun = packed != nullptr;
    bool good = begun ? pourIn<Format>(job, plain, packed) : job.fail(Format::notCreated);
    // The packed stream is closed even after a failed pourIn(). The result counts only now,
    // because closing an xz stream still writes its last compressed bytes.
    if (begun)
        good = job.afterClose(good, Format::close(packed), Format::notFinished, Format::notFinishedInCleanup);
    // The source is closed on both paths, also if the destination could not be created. A failed
    // close here makes a job that was good so far fail, and its finished output is removed below.
    good = job.afterClose(good, AaFileClose(plain), Format::plainNotClosed, Format::plainNotClosedInCleanup);
    // Has to follow both closes, since either of them can still change the result.
    if (begun && !good)
        AaFileRemove(job.destination);
    return good;
}

// Moves plain data from the packed stream to the destination until a read is short. The buffer
// belongs to the caller and must hold bufferSize bytes.
template <class Format>
bool pourOut(const Job& job, auto* packed, u8* buffer, SAaFileStream* plain)
{
    for (;;) {
        const u32 count = Format::read(buffer, job.bufferSize, packed);
        // The bytes of a short read are written before the stream is asked for an error. Anything
        // less than a complete write counts as a failure.
        if (count && AaFileWrite(buffer, 1, count, plain) != count)
            return job.fail(resultNotWritten);
        // If the data fills the buffer exactly twice, two full rounds are followed by a read of 0
        // bytes, which ends the loop here. The end of the data gives true, a stream error false.
        if (count < job.bufferSize)
            return !Format::hasFailed(packed);
    }
}

// Checks the arguments in order and reports just the first problem. Bad arguments are raised as
// misuse, whereas unsuitable files are only reported by hasUsableFiles().
template <class Format>
bool canDecompress(const Job& job)
{
    if (isEmpty(job.source)) {
        printMisuse(job.function, "Given path for %s source file is NULL or empty!", Format::name);
    } else if (isEmpty(job.destination)) {
        printMisuse(job.function, "Given path for destination file is NULL or empty!");
    } else if (job.bufferSize == 0) {
        print.err("%s(): Given internal buffer size %u is invalid! srcFileName \"%s\", destFileName \"%s\"",
                  job.function, job.bufferSize, job.source, job.destination);
        raiseMisuse(job.function, "Invalid buffer size. Check previous ERR logs.!");
    } else {
        // Comes after the checks above, so both paths are known to be neither null nor empty when
        // they are printed.
        job.traceEntry();
        return job.hasUsableFiles();
    }
    return false;
}

template <class Format>
bool decompressFile(const Job& job)
{
    if (!canDecompress<Format>(job))
        return false;
    // Allocated before any file is open, so this failure needs no cleanup.
    const AaFileBytes buffer = job.buffer(Format::name);
    if (!buffer)
        return false;
    auto* packed = Format::open(job.source);
    if (!packed)
        return job.fail(Format::notOpened);
    const AaFileWriteLock lock(aaNativePath(job.destination));
    // Stays null as long as the destination has not been opened. The steps below use that to
    // decide whether there is anything to close or remove.
    SAaFileStream* plain = nullptr;
    // An empty gzip source is refused before the destination is touched. An empty xz source gets
    // further: its first read misses the magic header and marks the stream as failed, pourOut()
    // returns false, and the new destination is removed. The results of fail() are not needed,
    // because plain is still null.
    if (!Format::isXz && AaFileGetSizeOf(job.source) == 0)
        job.fail({"%s(): Source file \"%s\" is empty!"});
    else if (plain = AaFileOpen(job.destination, "w"); !plain)
        job.fail(resultNotCreated);
    const bool begun = plain != nullptr;
    // Without a destination, pourOut() is skipped and the job counts as failed. The source, which
    // is open by now, is still closed below.
    bool good = begun && pourOut<Format>(job, packed, buffer.get(), plain);
    // Here the packed stream is the source. A failed close makes the job fail even if all data was
    // written.
    good = job.afterClose(good, Format::close(packed), Format::notClosed, Format::notClosedInCleanup);
    if (begun)
        good = job.afterClose(good, AaFileClose(plain), resultNotClosed, resultNotClosedInCleanup);
    // Leaves no partial output behind, and doesn't touch the path if the destination was never
    // opened.
    if (begun && !good)
        AaFileRemove(job.destination);
    return good;
}

// Builds the job under the format's own function name, so the texts below name that and not the
// public function. Only xz makes use of the preset.
template <class Format>
bool compress(const char* source, const char* destination, u32 bufferSize, u32 preset = 0)
{
    // Lives until the exit trace is done, so it also covers closing the files and removing a
    // failed result.
    const AaCancelGuard whole;
    const bool good = compressFile<Format>({Format::compressor, source, destination, bufferSize}, preset);
    print.dbg("%s() [EXIT]: %s", Format::compressor, outcome(good));
    return good;
}

template <class Format>
bool decompress(const char* source, const char* destination, u32 bufferSize)
{
    const AaCancelGuard whole;
    const bool good = decompressFile<Format>({Format::decompressor, source, destination, bufferSize});
    print.dbg("%s() [EXIT]: %s", Format::decompressor, outcome(good));
    return good;
}

// Checks the arguments before compress() sees them, then traces the outcome under the public
// function's name. The return value is made here, without conclude().
i32 compressXz(const Job& job, u32 preset, const char* entryText)
{
    // Only the verdict on the path is used. The place that the check fills in is dropped, and the
    // later steps get the path as the caller gave it.
    auto isValid = [&](const char* path, const char* complaint) {
        AaFilePlace place;
        const bool valid = aaFileCheckPathPortable(job.function, path, place) == EAaFileRet_Ok;
        if (!valid)
            raiseMisuse("AaFileXzCompress", complaint);
        return valid;
    };
    const char *source = job.source, *destination = job.destination;
    bool good = false;
    // Checks stop at the first problem. An invalid path is replaced by a fixed word, which is used
    // just for the exit trace. If the source is invalid, the destination is still unchecked at
    // that point and is printed through shown().
    if (!isValid(source, "Invalid src path. Check previous ERR logs.")) {
        source = "INVALID";
    } else if (!isValid(destination, "Invalid dest path. Check previous ERR logs.")) {
        destination = "INVALID";
    } else if (job.bufferSize == 0) {
        print.err("%s(): Given internal buffer size %u is invalid! src \"%s\" dst \"%s\"", job.function,
                  job.bufferSize, source, destination);
        raiseMisuse("AaFileXzOpenExt", "Invalid size. Check previous ERR logs.");
    } else if (preset > maxXzPreset) {
        // The value is printed as a signed number: a preset of 4294967295 appears as -1.
        print.err(
            "%s(): Given preset value %d is invalid! (Allowed range is [0..9]) src = \"%s\" dst = \"%s\"",
            job.function, int(preset), source, destination);
        raiseMisuse(job.function, "Invalid preset value! Check previous ERR logs.");
    } else {
        print.dbg(entryText, job.function, source, destination);
        // compress() writes entry and exit traces of its own, so a good call is traced on two
        // levels.
        good = compress<Xz>(source, destination, job.bufferSize, preset);
        if (!good)
            print.dbg("%s(): Failed compression! src %s dst %s", job.function, source, destination);
    }
    traceCallstack(job.function);
    print.dbg("%s() [EXIT]: %s src %s dst %s", job.function, outcome(good), source, shown(destination));
    return good ? 0 : -1;
}

} // namespace

i32 AaFileGzCompress(const char* source, const char* destination)
{
    return conclude(__func__, compress<Gz>(source, destination, defaultBufferSize));
}

// The size is used twice: for the chunks read from the source and for opening the gzip stream.
i32 AaFileGzCompressExt(const char* source, const char* destination, u32 bufferSize)
{
    return conclude(__func__, compress<Gz>(source, destination, bufferSize));
}

i32 AaFileGzDecompress(const char* source, const char* destination)
{
    return conclude(__func__, decompress<Gz>(source, destination, defaultBufferSize));
}

// Here the size sets only the chunks of plain data, since the gzip stream is opened without it. A
// size of 0 is refused as misuse.
i32 AaFileGzDecompressExt(const char* source, const char* destination, u32 bufferSize)
{
    return conclude(__func__, decompress<Gz>(source, destination, bufferSize));
}

// Not wrapped in conclude() like its gzip counterpart, because compressXz() does the final trace
// and returns 0 or -1 itself.
i32 AaFileXzCompress(const char* source, const char* destination)
{
    return compressXz({__func__, source, destination, defaultBufferSize}, defaultXzPreset,
                      "%s(): [ENTRY]: srcFileName = \"%s\", destFileName = \"%s\"");
}

i32 AaFileXzCompressExt(const char* source, const char* destination, u32 bufferSize, u32 preset)
{
    return compressXz({__func__, source, destination, bufferSize}, preset,
                      "%s(): [ENTRY]: srcPath = \"%s\", destPath = \"%s\"");
}

i32 AaFileXzDecompress(const char* source, const char* destination)
{
    return conclude(__func__, decompress<Xz>(source, destination, defaultBufferSize));
}

// As with gzip, the size sets the chunks of plain data. The xz stream keeps its default buffer
// size, because it is opened through AaFileXzOpen().
i32 AaFileXzDecompressExt(const char* source, const char* destination, u32 bufferSize)
{
    return conclude(__func__, decompress<Xz>(source, destination, bufferSize));
}
