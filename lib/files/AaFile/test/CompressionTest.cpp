// Compares compressed streams with the programs xz and gzip.
#include "AaFileStreamFailures.h"
#include "AaRunProgram.h"
#include "Volumes.h"
#include <random>

namespace {

// Hides the two stream types behind void*, so that the same tests run for both formats. A stream
// must go back to the functions of the format that opened it.
struct Format {
    // The name of the program to run, which also becomes the suffix of the test names.
    const char* program;
    void* (*open)(const char* path, const char* mode, u32 bufferSize);
    u32 (*read)(void* buffer, u32 length, void* stream);
    u32 (*write)(const void* buffer, u32 length, void* stream);
    i32 (*close)(void* stream);
    // read returns 0 both at the end and after an error. This call tells the two apart.
    bool (*hasFailed)(void* stream);
};

// The order matters: the test parameter is the index, and the tests take 0 for xz.
const Format formats[] = {
    {"xz",
     [](const char* path, const char* mode, u32 size) -> void* {
         // Opening xz takes a fourth argument that gzip doesn't have, so it is fixed here to fit
         // the common signature.
         return AaFileXzOpenExt(path, mode, size, 1);
     },
     [](void* buffer, u32 length, void* stream) {
         return AaFileXzRead(buffer, length, static_cast<TAaXzFile*>(stream));
     },
     [](const void* buffer, u32 length, void* stream) {
         return AaFileXzWrite(buffer, length, static_cast<TAaXzFile*>(stream));
     },
     [](void* stream) { return AaFileXzClose(static_cast<TAaXzFile*>(stream)); },
     [](void* stream) { return aaFileXzHasFailed(static_cast<TAaXzFile*>(stream)); }},
    {"gzip",
     [](const char* path, const char* mode, u32 size) -> void* { return AaFileGzOpenExt(path, mode, size); },
     [](void* buffer, u32 length, void* stream) {
         return AaFileGzRead(buffer, length, static_cast<SAaFileGzStream*>(stream));
     },
     [](const void* buffer, u32 length, void* stream) {
         return AaFileGzWrite(buffer, length, static_cast<SAaFileGzStream*>(stream));
     },
     [](void* stream) { return AaFileGzClose(static_cast<SAaFileGzStream*>(stream)); },
     [](void* stream) { return aaFileGzHasFailed(static_cast<SAaFileGzStream*>(stream)); }}};

// Data that compresses to about half its size.
std::string sample(size_t size)
{
    // The fixed seed gives the same data in each run. 16 letters carry 4 bits each but take 8 bits
    // in the text, hence about half the size.
    std::minstd_rand random(1);
    std::string text(size, ' ');
    for (char& c : text)
        c = char('a' + random() % 16);
    return text;
}

} // namespace

class AaFileCompression : public Volumes, public testing::WithParamInterface<int> {
protected:
    const Format& format = formats[GetParam()];

    std::string compressedByTheProgram(std::string_view data)
    {
        write("ram/plain", data);
        std::string compressed;
        // With -c, the program writes to its standard output, which is captured, and leaves the
        // plain file in place.
        EXPECT_EQ(0, aaProgramRun({format.program, "-c", native("ram/plain")}, &compressed));
        return compressed;
    }
    // Returns all data, read with this size.
    std::pair<std::string, bool> readAll(const char* path, u32 bufferSize, u32 step)
    {
        void* stream = format.open(path, "r", bufferSize);
        EXPECT_TRUE(stream);
        std::string data, block(step, '\0');
        // The loop ends at the first 0, be it the end or a failure. hasFailed must be asked before
        // the stream is closed.
        while (const u32 count = format.read(block.data(), step, stream))
            data.append(block, 0, count);
        const bool failed = format.hasFailed(stream);
        // Closing a reader succeeds even if its data was damaged, so the tests with bad files pass
        // through here too.
        EXPECT_EQ(0, format.close(stream));
        return {data, failed};
    }
};
INSTANTIATE_TEST_SUITE_P(, AaFileCompression, testing::Values(0, 1),
                         [](const auto& info) { return std::string(formats[info.param].program); });

TEST_P(AaFileCompression, ProgramReadsWhatIsWritten)
{
    // The values are size, step and buffer size. They cover no data, a single byte, pieces smaller
    // than the buffer, pieces as large as the buffer, and pieces far larger than it. With 300000
    // bytes in steps of 299999, the second write has just one byte.
    for (const auto& [size, step, bufferSize] : {std::tuple{0u, 1u, 16384u},
                                                 {1u, 1u, 16384u},
                                                 {100000u, 7u, 1000u},
                                                 {100000u, 1000u, 1000u},
                                                 {300000u, 299999u, 1u},
                                                 {300000u, 70000u, 16384u}}) {
        const std::string data = sample(size);
        const std::string name = std::string("ram/file.") + (GetParam() == 0 ? "xz" : "gz");
        void* stream = format.open(("/" + name).c_str(), "w", bufferSize);
        ASSERT_TRUE(stream);
        // Writing nothing returns 0, like a failure, but must not spoil the stream for the writes
        // that follow.
        EXPECT_EQ(0u, format.write("", 0, stream));
        for (size_t at = 0; at < size; at += step) {
            // The last piece is shorter if the step doesn't divide the size: steps of 70000 leave
            // 20000 of 300000.
            const u32 count = u32(std::min<size_t>(step, size - at));
            ASSERT_EQ(count, format.write(data.data() + at, count, stream));
        }
        // The file is complete only after closing, so the program must not read it earlier.
        ASSERT_EQ(0, format.close(stream));
        std::string plain;
        EXPECT_EQ(0, aaProgramRun({format.program, "-dc", native(name)}, &plain));
        // Compared with EXPECT_TRUE, so that a failure prints the sizes and not the whole data.
        EXPECT_TRUE(data == plain) << size << " by " << step;
    }
}

TEST_P(AaFileCompression, ReadsWhatTheProgramWrites)
{
    const std::string data = sample(200000);
    write("ram/file", compressedByTheProgram(data));
    // The pairs are buffer size and step. Both directions are covered: a buffer much larger than
    // the piece that is read, and a buffer of one byte for pieces of 4096.
    for (const auto& [bufferSize, step] :
         {std::pair{16384u, 1u}, {16384u, 50000u}, {100u, 777u}, {1u, 4096u}}) {
        const auto [plain, failed] = readAll("/ram/file", bufferSize, step);
        EXPECT_TRUE(data == plain) << bufferSize << " " << step;
        EXPECT_FALSE(failed);
    }
    // Compressing nothing still gives a file with a header, so this is not the case of an empty
    // file, which is tested below.
    write("ram/file", compressedByTheProgram(""));
    EXPECT_EQ(std::pair(std::string(), false), readAll("/ram/file", 16384, 100));
}

TEST_P(AaFileCompression, DamagedFilesFailAndIncompleteOnesEndEarly)
{
    const bool isXz = GetParam() == 0;
    const std::string data = sample(200000), whole = compressedByTheProgram(data);
    write("ram/file", whole.substr(0, whole.size() / 2));
    auto [plain, failed] = readAll("/ram/file", 1000, 1000);
    // An incomplete xz file just ends early, while an incomplete gzip file counts as failed. Both
    // return the data that was decoded before the end.
    EXPECT_EQ(!isXz, failed);
    // Half of the file holds about 100000 of the 200000 bytes. A third is required, which leaves
    // room for data that can't be decoded without the missing part.
    EXPECT_GT(plain.size(), data.size() / 3);
    EXPECT_TRUE(data.starts_with(plain));

    std::string damaged = whole;
    // Flips a single bit in the middle of the compressed data.
    damaged[whole.size() / 2] ^= 0x10;
    write("ram/file", damaged);
    EXPECT_TRUE(readAll("/ram/file", 1000, 1000).second);

    // A gzip file ends with a check value and the length of the data, 4 bytes each. Offset 8 from
    // the end damages the first and offset 4 the second. Nearly all data has been returned by
    // then, which the last expectation allows for.
    if (!isXz)
        for (const size_t fromEnd : {8, 4}) { // check and length
            damaged = whole;
            damaged[whole.size() - fromEnd] ^= 1;
            write("ram/file", damaged);
            std::tie(plain, failed) = readAll("/ram/file", 1000, 1000);
            EXPECT_TRUE(failed);
            EXPECT_GT(plain.size(), data.size() - 3000);
        }
    std::minstd_rand random(2);
    const std::string small = compressedByTheProgram(sample(500));
    // The seed is fixed, so a failing round can be repeated. Each round cuts the file at a random
    // length, from nothing to all of it, and changes about one byte in 50.
    for (int i = 0; i < 300; ++i) { // reading must end, whatever data it returns
        damaged = small.substr(0, random() % (small.size() + 1));
        for (char& c : damaged)
            if (random() % 50 == 0)
                c = char(random());
        write("ram/file", damaged);
        // The sizes start at 1, because opening refuses a buffer of 0 and a step of 0 would read
        // nothing.
        readAll("/ram/file", 1 + random() % 200, 1 + random() % 300);
    }
    for (const char* other : {"", "x", "no compressed file"}) {
        write("ram/file", other);
        // Text that is no compressed file fails in both formats. For an empty file they differ: xz
        // fails, but gzip returns no data without a failure.
        EXPECT_EQ(std::pair(std::string(), isXz || *other), readAll("/ram/file", 1000, 1000)) << other;
    }
}

TEST_P(AaFileCompression, FullDiskFailsAndStaysFailed)
{
    const std::string data = sample(100000);
    void* stream = format.open("/ram/full", "w", 1000);
    ASSERT_TRUE(stream);
    // Frees the name for the link below. The open file outlives its name, so closing the stream
    // still succeeds.
    AaFileRemove("/ram/full");
    EXPECT_EQ(0, format.close(stream));

    // Linux fails each write to /dev/full as if the disk had no space left.
    ASSERT_EQ(0, AaFileCreateSymbLinkAbsPath("/dev/full", "/ram/full"));
    stream = format.open("/ram/full", "w", 1000);
    ASSERT_TRUE(stream);
    // Writes succeed as long as the compressed data fits into buffers. The loop ends when the
    // first error comes through, and the next write must fail too, even with one byte.
    while (format.write(data.data(), 5000, stream))
        ;
    EXPECT_EQ(0u, format.write(data.data(), 1, stream));
    EXPECT_EQ(-1, format.close(stream));

    stream = format.open("/ram/full", "w", 1000); // nothing reaches the disk before the end
    // The byte is accepted because it is only buffered. The error appears when closing, so the
    // result of closing must be checked.
    EXPECT_EQ(1u, format.write("x", 1, stream));
    EXPECT_EQ(-1, format.close(stream));
}

TEST_P(AaFileCompression, RefusesMisuse)
{
    write("ram/file", "old");
    // None of these modes is plain reading or writing. The file keeps its text "old", which shows
    // that a refused call doesn't empty it.
    for (const char* mode : {"a", "r+", "w+", "", "x"})
        EXPECT_FALSE(format.open("/ram/file", mode, 100)) << mode;
    EXPECT_FALSE(format.open("/ram/file", "w", 0));
    // The path begins with no known volume.
    EXPECT_FALSE(format.open("/tmp/file", "w", 100));
    EXPECT_FALSE(format.open("/ram/missing", "r", 100));
    EXPECT_FALSE(AaFileXzOpenExt("/ram/file", "w", 100, 10));
    EXPECT_EQ("old", read("ram/file"));

    char byte = 0;
    // Opening doesn't look at the content, so a reader exists although "old" is not compressed.
    // Calls in the wrong direction or with a null buffer return 0, and closing still succeeds.
    void* reader = format.open("/ram/file", "r", 100);
    EXPECT_EQ(0u, format.write(&byte, 1, reader));
    EXPECT_EQ(0u, format.read(nullptr, 1, reader));
    EXPECT_EQ(0, format.close(reader));
    void* writer = format.open("/ram/file", "w", 100);
    EXPECT_EQ(0u, format.read(&byte, 1, writer));
    EXPECT_EQ(0, format.close(writer));
    EXPECT_EQ(-1, format.close(nullptr));
}

TEST_F(Volumes, GzipHeadersAndMembers)
{
    // A complete gzip member with the data "text", from which the cases below are put together.
    const std::string member = [&] {
        SAaFileGzStream* stream = AaFileGzOpen("/ram/m.gz", "w");
        AaFileGzWrite("text", 4, stream);
        AaFileGzClose(stream);
        return read("ram/m.gz");
    }();
    auto readWith = [&](const std::string& content, u32 bufferSize) {
        write("ram/f.gz", content);
        SAaFileGzStream* stream = AaFileGzOpenExt("/ram/f.gz", "r", bufferSize);
        char text[100];
        const u32 length = AaFileGzRead(text, sizeof text, stream);
        const bool failed = aaFileGzHasFailed(stream);
        AaFileGzClose(stream);
        return failed ? "failed" : std::string(text, length);
    };
    // The header has 10 bytes here, so the rest is the compressed data with its check and length.
    // The cases put other headers before it.
    const std::string rest = member.substr(10);
    // start holds the two identifying bytes and method 8. With a byte of flags and the 6 fixed
    // bytes, this makes the 10 bytes of a header.
    const std::string start("\x1f\x8b\x08", 3), fixed(6, '\0');
    // Flags 0x1e announce an extra field, a name, a comment and a header check. They follow in 20
    // bytes: the length 3 with "abc" (5), "name" (5) and "comment" (8) with their zeros, and 2
    // bytes for the check.
    EXPECT_EQ("text",
              readWith(start + '\x1e' + fixed + std::string("\x03\0abcname\0comment\0hh", 20) + rest, 100));
    // Refused are a reserved flag, then a method other than 8, and last a header that ends after 3
    // bytes.
    EXPECT_EQ("failed", readWith(start + '\x20' + fixed + rest, 100));
    EXPECT_EQ("failed", readWith(std::string("\x1f\x8b\x07", 3) + '\0' + fixed + rest, 100));
    EXPECT_EQ("failed", readWith(start, 100));
    // The sizes put the border between two members at different places of the buffer: after each
    // byte, exactly at its end, one byte before its end, and well inside.
    for (const u32 bufferSize : {1u, u32(member.size()), u32(member.size()) + 1, 1000u}) {
        EXPECT_EQ("texttext", readWith(member + member, bufferSize));
        // Bytes behind a member that don't begin another one are ignored, even if the first of
        // them looks like the start of a header.
        for (const char* other : {"x", "\x1f", "\x1fx", "long enough to be a header"})
            EXPECT_EQ("text", readWith(member + other, bufferSize)) << other;
    }
}

TEST_F(Volumes, XzStreamsInOneFile)
{
    const std::string data = sample(5000);
    for (const std::string& content : {data, std::string()}) {
        TAaXzFile* stream = AaFileXzOpen("/ram/s.xz", "w");
        AaFileXzWrite(content.data(), u32(content.size()), stream);
        AaFileXzClose(stream);
        // The files are named by the size of their content, s5000 and s0.
        write("ram/s" + std::to_string(content.size()), read("ram/s.xz"));
    }
    const std::string whole = read("ram/s5000"), empty = read("ram/s0"), zeros(8, '\0');
    const auto readWith = [&](const std::string& content, u32 bufferSize) {
        write("ram/f.xz", content);
        TAaXzFile* stream = AaFileXzOpenExt("/ram/f.xz", "r", bufferSize, 0);
        // Room for three copies, 15000 bytes. A single read must run across all streams of the
        // file, and resize() cuts the text to what it returned.
        std::string text(3 * data.size(), '\0');
        text.resize(AaFileXzRead(text.data(), u32(text.size()), stream));
        const bool failed = aaFileXzHasFailed(stream);
        AaFileXzClose(stream);
        return failed ? "failed" : text;
    };
    for (const u32 bufferSize : {1u, u32(whole.size()), u32(whole.size()) + 3, 100000u}) {
        // Streams are joined, an empty stream adds nothing, and the 8 zeros are padding, which the
        // format allows between streams in multiples of 4. So three copies of the data remain.
        EXPECT_TRUE(data + data + data == readWith(whole + whole + empty + zeros + whole, bufferSize));
        // What follows is no whole stream start: zeros alone, a letter, 5 of the 6 identifying
        // bytes, or the first of them twice. The data before it is returned without a failure.
        for (const std::string& other : {zeros, std::string("x"), whole.substr(0, 5), "\xFD" + whole})
            EXPECT_TRUE(data == readWith(whole + other, bufferSize)) << other;
        // With all 6 identifying bytes a second stream has begun, so the damage after them is a
        // failure.
        EXPECT_EQ("failed", readWith(whole + whole.substr(0, 6) + "no more of it", bufferSize));
    }
}
