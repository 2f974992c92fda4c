/*
 * Checks a ring of plain bytes and a ring of records against hand-worked layouts, a std::deque and
 * randomly damaged memory. A record is reserved, filled and then committed, and reading takes the
 * same two steps, so the tests can stop in between as a dying process would. Ring wraps these
 * calls for strings. Validate comes before Recover in the tests of damaged or abandoned rings, and
 * reading goes on after that.
 */
#include "AaWire.h"
#include "CBipBuffer.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

TEST(CBipBuffer, WrapsInFrontOfTheOldData)
{
    alignas(8) u8 memory[128];
    CBipBuffer_Construct(memory, sizeof memory);
    u8* first = CBipBuffer_Reserve(memory, 60);
    CBipBuffer_Commit(memory, 60);
    // Leaves 10 old bytes at offset 50 with 50 free bytes in front of them. The 41 new bytes go
    // there, and the 9 that remain are too few for the next 20.
    CBipBuffer_Decommit(memory, 50);
    EXPECT_EQ(first, CBipBuffer_Reserve(memory, 41));
    CBipBuffer_Commit(memory, 41);
    EXPECT_EQ(nullptr, CBipBuffer_Reserve(memory, 20));
    EXPECT_EQ(51u, CBipBuffer_HowMuchData(memory));
    u32 size;
    // The old bytes come out first although the new ones lie at a lower address. Get returns one
    // contiguous piece, so it gives 10 bytes and not 51.
    EXPECT_EQ(first + 50, CBipBuffer_Get(memory, &size));
    EXPECT_EQ(10u, size);
}

namespace {
struct Ring {
    std::vector<u64> memory;
    u32 size;
    // Adds 80 bytes to the data size and rounds the vector up to whole words, which also aligns
    // it. The thresholds are percentages of the full size, so 1000 data bytes give 50% of 1080 =
    // 540.
    explicit Ring(u32 data) : memory((data + 80 + 7) / 8), size(data + 80)
    {
        EXPECT_EQ(0, CBipoBuffer_Construct(at(), size, 0, 0, 50, 75, 90));
    }
    void* at() { return memory.data(); }
    u8* bytes() { return reinterpret_cast<u8*>(at()); }
    bool put(const std::string& text)
    {
        u8* record = CBipoBuffer_PutReserve(at(), u32(text.size()));
        if (record == nullptr)
            return false;
        memcpy(record, text.data(), text.size());
        // 3 means that the record was refused as damaged.
        EXPECT_NE(3u, CBipoBuffer_PutCommit(at(), record));
        return true;
    }
    std::string take()
    {
        u32 length;
        u8* record = CBipoBuffer_GetReserve(at(), &length);
        if (record == nullptr)
            return "none";
        // The text is copied before GetCommit, which gives the space back to writers.
        std::string text(reinterpret_cast<char*>(record), length);
        CBipoBuffer_GetCommit(at(), record);
        return text;
    }
    // All records in the order in which the functions return them.
    std::vector<std::string> walk(u8* (*first)(void*, u32*), u8* (*next)(void*, u32*))
    {
        std::vector<std::string> texts;
        u32 length;
        // The limit ends the walk if damaged lengths lead round in a circle.
        for (u8* r = first(at(), &length); r != nullptr && texts.size() < 1000; r = next(at(), &length))
            texts.emplace_back(reinterpret_cast<char*>(r), length);
        return texts;
    }
};
} // namespace

TEST(CBipoBuffer, IsAQueueWhateverTheSizes)
{
    std::mt19937 random(4);
    for (u32 data : {100u, 333u, 4096u}) {
        Ring ring(data);
        std::deque<std::string> model;
        for (int step = 0; step < 30000; ++step) {
            if (random() % 2 == 0) {
                // Less than half the data size, so even with its 16 extra bytes a record must fit
                // into an empty ring, wherever the last one ended. A refusal is therefore accepted
                // only while records are waiting.
                std::string text(random() % (data / 2), char('a' + step % 26));
                if (ring.put(text))
                    model.push_back(text);
                else
                    ASSERT_FALSE(model.empty());
            } else {
                ASSERT_EQ(model.empty() ? "none" : model.front(), ring.take());
                if (!model.empty())
                    model.pop_front();
            }
            if (step % 100 != 0)
                continue;
            ASSERT_EQ(0, CBipoBuffer_Validate(ring.at(), ring.size));
            std::vector<std::string> expected(model.begin(), model.end());
            ASSERT_EQ(expected, ring.walk(CBipoBuffer_GetFirst, CBipoBuffer_GetNext));
            std::reverse(expected.begin(), expected.end());
            ASSERT_EQ(expected, ring.walk(CBipoBuffer_GetLast, CBipoBuffer_GetPrevious));
            // Released records may follow the live ones.
            auto backwards = ring.walk(CBipoBuffer_GetLastProtected, CBipoBuffer_GetPreviousProtected);
            ASSERT_LE(expected.size(), backwards.size());
            // Going backwards the live records come first, so cutting the list to the expected
            // length drops just the released ones.
            backwards.resize(expected.size());
            ASSERT_EQ(expected, backwards);
        }
    }
}

TEST(CBipoBuffer, RecordsLieWhereReadersOfTheFileExpectThem)
{
    Ring ring(4016);
    ring.put("0123456789");
    // The stored length covers the whole record: 10 bytes of text plus 16. The end mark follows
    // the text directly at 92 + 10 = 102, without alignment.
    EXPECT_EQ(26u, aaLoad<u32>(ring.bytes() + 88));
    EXPECT_EQ(0, memcmp(ring.bytes() + 92, "0123456789", 10));
    EXPECT_EQ(0xDEC0DE0Fu, aaLoad<u32>(ring.bytes() + 102));
}

TEST(CBipoBuffer, ReportsThresholdsAndRefusesDamagedRecords)
{
    Ring ring(1000); // thresholds at 540, 810 and 972 bytes
    auto put = [&](u32 size) {
        // The sizes below are those of whole records, so 16 is taken off for the reservation.
        return CBipoBuffer_PutCommit(ring.at(), CBipoBuffer_PutReserve(ring.at(), size - 16));
    };
    EXPECT_EQ(0u, put(500));
    // The fill goes 500, 600, 850, 975, and each of the last three commits crosses one threshold
    // and returns its code. Releasing the first record leaves 475, below 540, which is reported as
    // 2.
    EXPECT_EQ(2u, put(100));
    EXPECT_EQ(1u, put(250));
    EXPECT_EQ(4u, put(125));
    u32 size;
    EXPECT_EQ(2u, CBipoBuffer_GetCommit(ring.at(), CBipoBuffer_GetReserve(ring.at(), &size)));

    Ring damaged(1000);
    u8* record = CBipoBuffer_PutReserve(damaged.at(), 10);
    // Overwrites the first byte of the end mark, just behind the 10 bytes of text. The record is
    // never delivered, but the ring stays usable.
    record[10] = 0;
    EXPECT_EQ(3u, CBipoBuffer_PutCommit(damaged.at(), record));
    EXPECT_EQ("none", damaged.take());
    EXPECT_TRUE(damaged.put("next"));
    EXPECT_EQ("next", damaged.take());
}

TEST(CBipoBuffer, SecondReservationCommitsTheFirst)
{
    Ring ring(1000);
    u8* first = CBipoBuffer_PutReserve(ring.at(), 600);
    memset(first, 'a', 600);
    u8* second = CBipoBuffer_PutReserve(ring.at(), 4);
    // Two reservations may be open at once, and a third is refused.
    EXPECT_EQ(nullptr, CBipoBuffer_PutReserve(ring.at(), 4));
    EXPECT_EQ("none", ring.take());
    // The first record takes 616 bytes and so passes 540. The second crosses no further threshold,
    // and committing it again is refused with 3.
    EXPECT_EQ(2u, CBipoBuffer_PutCommit(ring.at(), first));
    EXPECT_EQ(0u, CBipoBuffer_PutCommit(ring.at(), second));
    EXPECT_EQ(3u, CBipoBuffer_PutCommit(ring.at(), second));
    EXPECT_EQ(std::string(600, 'a'), ring.take());
}

// A writer dies between reserving and committing. The next writer may or may not have noticed it.
TEST(CBipoBuffer, RecoversFromADeadWriter)
{
    for (bool noticed : {false, true}) {
        Ring ring(1000);
        ring.put("one");
        ring.put("two");
        // Filled but never committed, which is the state a dead writer leaves behind.
        memcpy(CBipoBuffer_PutReserve(ring.at(), 4), "open", 4);
        std::vector<std::string> expected{"one", "two"};
        // If another record was put behind the open one, recovery keeps both, and until then even
        // the finished "one" cannot be read. Otherwise the open record is dropped.
        if (noticed) {
            ring.put("three");
            EXPECT_EQ("none", ring.take());
            expected.insert(expected.end(), {"open", "three"});
        }
        // An open reservation is not damage, so Validate must accept it.
        EXPECT_EQ(0, CBipoBuffer_Validate(ring.at(), ring.size));
        CBipoBuffer_Recover(ring.at());
        ring.put("new");
        expected.push_back("new");
        for (auto& text : expected)
            EXPECT_EQ(text, ring.take());
        EXPECT_EQ("none", ring.take());
    }
}

TEST(CBipoBuffer, TheStartOfAnEmptyRegionIsIgnored)
{
    Ring ring(400);
    // Three records of 116 bytes fill 348 of 400. After two are taken, the 52 bytes at the end are
    // too few for a fourth, so it has to go to the front, into the region whose start is
    // overwritten below.
    for (char letter : {'a', 'b', 'c'})
        ring.put(std::string(100, letter));
    ring.take();
    ring.take();
    aaStore(ring.bytes() + 64, 200u); // startB in a damaged file
    EXPECT_EQ(0, CBipoBuffer_Validate(ring.at(), ring.size));
    CBipoBuffer_Recover(ring.at());
    ring.put(std::string(100, 'd'));
    EXPECT_EQ(std::string(100, 'c'), ring.take());
    EXPECT_EQ(std::string(100, 'd'), ring.take());
}

TEST(CBipoBuffer, FilesWithDamagedHeadersNeverLeadOutside)
{
    std::mt19937 random(6);
    for (int round = 0; round < 3000; ++round) {
        Ring ring(400);
        while (ring.put(std::string(random() % 40, 'x')))
            if (random() % 4 == 0)
                ring.take();
        // One to three random bytes are overwritten anywhere, in the header as well as in the
        // records.
        for (u32 hits = 1 + random() % 3; hits > 0; --hits)
            ring.bytes()[random() % ring.size] = u8(random());
        if (CBipoBuffer_Validate(ring.at(), ring.size) != 0)
            continue;
        // What Validate accepts must be usable without leaving the memory or looping forever. The
        // contents may be damaged, so the texts are not compared.
        CBipoBuffer_Recover(ring.at());
        ring.walk(CBipoBuffer_GetLastProtected, CBipoBuffer_GetPreviousProtected);
        ring.put("after");
        while (ring.take() != "none") {
        }
    }
}
