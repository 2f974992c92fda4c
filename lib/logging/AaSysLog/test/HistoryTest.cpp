/*
 * Tests the compressed print history in two forms: a single file with a header, a buffer area and
 * a pool of chained chunks, and the old form with a buffer file and separate compressed files.
 * Prints are added one by one, read back through the readers or the CSysLogCompression functions,
 * and compared with the list of what was added. As old prints give way to new ones, the usual
 * expectation is an unbroken end of that list. Some tests overwrite header fields or remove a file
 * to see what stays readable.
 */
#include "AaSysLogOldHistory.h"
#include "AaWire.h"
#include "History/OldHistory.h"
#include "History/Writer.h"
#include "SyslogNode.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <thread>

using namespace aaSysLog::logCompression;

namespace {

using Prints = std::vector<std::string>;

// Copies the objects into strings, so that the result does not depend on the reader's memory.
Prints allOf(HistoryReader&& reader)
{
    Prints all;
    for (size_t block = 0; block < reader.blocks(); ++block)
        for (std::string_view object : reader.load(block))
            all.emplace_back(object);
    return all;
}

Prints allOf(std::string_view file)
{
    return allOf(CompressedDomainReader(std::string(file)));
}

// Some series of prints compress well and others do not, so that chunks of all sizes meet in the pool.
std::string printNumber(u32 number)
{
    // The number alone decides the content, so a print can be made again at will. The added one
    // keeps numbers 0 and 1 apart, because this generator treats seed 0 like seed 1.
    std::minstd_rand dice(number + 1);
    std::string print = std::to_string(number) + std::string(dice() % 300, '.');
    // Numbers 0 to 36 consist of dots, 37 to 110 are random after their first quarter, and 111
    // starts with dots again.
    if (number / 37 % 3 != 0)
        std::generate(print.begin() + std::ptrdiff_t(print.size() / 4), print.end(),
                      [&] { return char(dice() >> 8); });
    return print;
}

// Compares from the back. The size check must come first, since the comparison reads as many
// elements of all as end has. An empty end passes, so callers check the size as well.
bool endsWith(const Prints& all, const Prints& end)
{
    return end.size() <= all.size() && std::equal(end.rbegin(), end.rend(), all.rbegin());
}

} // namespace

TEST(AaSysLogHistory, HoldsTheNewestPrintsThroughEveryWrap)
{
    SyslogNode node;
    for (u32 size : {8400u, 20000u}) { // a pool for one chunk that does not compress, and one for several
        CompressedDomainWriter writer(node.folder + "/history" + std::to_string(size), 5, size, 4096);
        Prints added;
        for (u32 number = 0; number < 3000; ++number) {
            added.push_back(printNumber(number));
            writer.addLog(added.back().data(), u32(added.back().size()));
            // Reading after every single addition catches states in the middle of a wrap, not just
            // the final one.
            const Prints kept = allOf(writer.bytes());
            ASSERT_TRUE(endsWith(added, kept)) << number;
            // Early on, everything must still be there; later at least 12 prints for the small
            // pool and 28 for the large one.
            ASSERT_GE(kept.size(), std::min<size_t>(added.size(), size / 700)) << number;
            if (number % 500 == 0)
                node.drain();
        }
    }
}

TEST(AaSysLogHistory, KilledWriterAndDamagedChain)
{
    SyslogNode node;
    CompressedDomainWriter writer(node.folder + "/history", 5, 20000, 4096);
    Prints added;
    std::string before;
    // Stops right after the addition that completes the second chunk; before then holds the file
    // as it was just ahead of that addition.
    while (aaLoad<FileHeader>(writer.bytes().data()).chunks < 2) {
        before = writer.bytes();
        added.push_back(printNumber(u32(added.size())));
        writer.addLog(added.back().data(), u32(added.back().size()));
    }
    constexpr size_t pool = sizeof(FileHeader) + 4096;
    // Joining the old header and buffer area with the new pool gives the file of a writer that was
    // killed between the two steps. The reader must return the buffered prints once, not a second
    // time from the new chunk.
    const std::string file(writer.bytes());
    // The chunk is in the chain, but the buffer area is not emptied yet.
    EXPECT_EQ(Prints(added.begin(), added.end() - 1), allOf(before.substr(0, pool) + file.substr(pool)));

    // Damages one field in a copy, so that the cases do not influence each other.
    auto changed = [&](size_t offset, u32 value) {
        std::string copy = file;
        aaStore(&copy[offset], value);
        return allOf(copy);
    };
    // The addition that closed the second chunk left its own print as the only one in the buffer
    // area.
    const Prints onlyBuffered{added.back()};
    EXPECT_EQ(Prints{}, changed(offsetof(FileHeader, chunkSize), 0xFFFFFFF0));
    // A broken start of the chain costs all chunks, but the buffer area can still be read.
    EXPECT_EQ(onlyBuffered, changed(offsetof(FileHeader, oldest), 0xFFFFFFF0));
    EXPECT_EQ(onlyBuffered, changed(pool + offsetof(ChunkHeader, compressedSize), 0xFFFFFFF0));
    EXPECT_LT(changed(pool + offsetof(ChunkHeader, next), 0).size(), added.size());
    // Here the chunk's link is intact, so only its own prints are lost and reading goes on with
    // the next chunk.
    const Prints withoutFirstChunk = changed(pool + offsetof(ChunkHeader, uncompressedSize), 0xFFFFFFF0);
    EXPECT_TRUE(withoutFirstChunk.size() > 1 && endsWith(added, withoutFirstChunk));
}

TEST(AaSysLogHistory, OldFormIsReadAcrossTheWrapOfItsIds)
{
    SyslogNode node;
    const std::string folder = "/rpram/aasyslog/";
    CSysLogCompression_CreateBuffer_Old(&node.storage());
    FILE* buffer = fopen((node.folder + "/aasyslog/runtime_DEFAULT_CB.bin").c_str(), "r+");
    // The first field starts eight below the wrap of 32 bits, so a few steps are enough to pass
    // it.
    const OldHeader nearTheWrap{0xFFFFFFF8, 0, 4096, 0, 40000, oldIdentifier};
    ASSERT_EQ(1u, fwrite(&nearTheWrap, sizeof nearTheWrap, 1, buffer));
    // The stream has to be closed before prints are added, or the header could still sit in its
    // buffer.
    fclose(buffer);
    Prints added;
    for (u32 number = 0; number < 330; ++number) {
        added.push_back(printNumber(number));
        ASSERT_EQ(1u, CSysLogCompression_AddLog_Old(0, added.back().data(), u32(added.back().size())));
    }
    const Prints kept = allOf(OldHistoryReader(folder, "DEFAULT"));
    EXPECT_TRUE(endsWith(added, kept));
    EXPECT_TRUE(kept.size() > 200 && kept.size() < added.size()) << kept.size();
    const std::string first =
        aaSysLog::contentOf(folder + "runtime_DEFAULT_CB.bin").substr(sizeof(OldHeader));
    // An object in the buffer file follows its length in two big-endian bytes. The first one must
    // be a complete print, so discarding old ones may not cut into the next.
    EXPECT_NE(added.end(), std::ranges::find(added, first.substr(2, aaLoadBig<u16>(first.data()))));

    ASSERT_EQ(EAaFileRet_Ok, AaFileRemove((folder + "runtime_DEFAULT_CC_1.lz4").c_str()));
    // Without one of the compressed files, fewer than 50 prints may be missing.
    EXPECT_GT(allOf(OldHistoryReader(folder, "DEFAULT")).size(), kept.size() - 50);
    CSysLogCompression_CompressCorruptedFiles_Old(&node.storage());
    EXPECT_TRUE(AaFileExists((folder + "pm_DEFAULT_CB_CC.tar").c_str()));
    EXPECT_EQ(1u, filesOfDomain(folder, "DEFAULT").size());
    EXPECT_EQ(1u, CSysLogCompression_DeleteBufferAndFiles_Old(0));
}

// The opened history belongs to the thread that opened it. Deleting from another thread therefore
// leaves the file alone, while the same call on this thread removes it.
TEST(AaSysLogHistory, EachThreadReadsNewestFirst)
{
    SyslogNode node;
    CompressedDomainWriter writer(node.folder + "/aasyslog/runtime_DEFAULT_CC.bin", 0, 40000, 4096);
    Prints added, read;
    for (u32 number = 0; number < 100; ++number) {
        added.push_back(printNumber(number));
        writer.addLog(added.back().data(), u32(added.back().size()));
    }
    EXPECT_EQ(0u, CSysLogCompression_Open(&node.storage(), "/ram/"));
    ASSERT_EQ(1u, CSysLogCompression_Open(&node.storage(), "/rpram/aasyslog/"));
    std::thread(CSysLogCompression_DeleteBufferAndFiles, 0).join();
    EXPECT_EQ(40000u, CSysLogCompression_GetCompressQuota(0));
    // Prints arrive newest first until null ends the loop; inserting at the front restores the
    // order in which they were added.
    for (u32 size; const void* object = CSysLogCompression_GetLog(0, &size);)
        read.emplace(read.begin(), static_cast<const char*>(object), size);
    EXPECT_EQ(added, read);
    EXPECT_TRUE(AaFileExists("/rpram/aasyslog/runtime_DEFAULT_CC.bin"));
    CSysLogCompression_DeleteBufferAndFiles(0);
    EXPECT_FALSE(AaFileExists("/rpram/aasyslog/runtime_DEFAULT_CC.bin"));
}

TEST(AaSysLogHistory, OldFormIsSearchedBothWays)
{
    SyslogNode node;
    CSyslogStorage* storage = &node.storage();
    const CSyslogPrint* formatter = &AaSysLogGetLogDomainBuffer(0)->print;
    CSysLogCompression_CreateBuffer_Old(storage);
    for (u32 number = 100; number < 300; ++number) { // more than the buffer holds
        // The length counts the three digits only; the terminating NUL is stored behind them,
        // hence the size plus one below.
        const SSyslogStorageObject_5 head{.severity = 2, .length = 3};
        const std::string object =
            std::string(reinterpret_cast<const char*>(&head), sizeof head) + std::to_string(number);
        ASSERT_EQ(1u, CSysLogCompression_AddLog_Old(0, object.c_str(), u32(object.size() + 1)));
    }
    ASSERT_EQ(1u, CSysLogCompression_Open_Old(storage, "/rpram/aasyslog/"));

    char line[defaultPrintLength];
    u32 length;
    // Zero stands for no result, which is unambiguous because the numbers start at 100.
    auto number = [&](auto step) { return step(0, formatter, line, &length) ? std::stoi(textOf(line)) : 0; };
    EXPECT_EQ(299, number(CSysLogCompression_GetLastPrint_Old));
    // Kept because later steps overwrite length. All numbers have three digits, so the lines are
    // equally long.
    const u32 lineLength = length;
    EXPECT_EQ(0, number(CSysLogCompression_GetFirsPrint_Old)) << "one search at a time";
    for (int expected = 298; expected >= 200; --expected)
        ASSERT_EQ(expected, number(CSysLogCompression_GetPreviousPrint_Old));
    EXPECT_TRUE(CSysLogCompression_EndGetLog_Old(0));
    EXPECT_FALSE(CSysLogCompression_EndGetLog_Old(0));

    EXPECT_EQ(-1, CSysLogCompression_GetPrintCount_Old(storage, formatter, UINT32_MAX, nullptr, 0));
    // One byte short of 61 lines leaves room for 60 whole ones, so reading forward starts at 240
    // and ends with 299.
    EXPECT_EQ(60, CSysLogCompression_GetPrintCount_Old(storage, formatter, 61 * lineLength - 1, nullptr, 0));
    for (int expected = 240; expected < 300; ++expected)
        ASSERT_EQ(expected, number(CSysLogCompression_GetPrint_Old));
    EXPECT_EQ(0u, CSysLogCompression_GetPrintPM_Old(storage, formatter, line, &length, nullptr, 0));
    EXPECT_EQ(1u, CSysLogCompression_DeleteBufferAndFiles_Old(0));
    EXPECT_EQ(0u, CSysLogCompression_Open_Old(storage, "/rpram/aasyslog/"));
}
