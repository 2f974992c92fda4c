/*
 * Tests the ring buffers that hold a feature's low-severity prints until an error or an explicit
 * dump brings them out. The tests register a buffer, print into it and then read the node's log or
 * a dump file. Several involve a second thread, because registering, removing and replacing a
 * buffer must work while others print. A buffer has to be registered before the prints it should
 * hold, and dumping an unregistered feature returns 1.
 */
#include "AaSeverity.h"
#include "Print/FeatureBuffers.h"
#include "Print/Pipeline.h"
#include "SyslogNode.h"
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <thread>

TEST(AaSysLogFeatureBuffer, AnErrorAlsoPrintsTheBufferedLinesBeforeIt)
{
    SyslogNode node;
    // 511 bytes are too few and give 2, while a second registration of the same feature gives 1.
    EXPECT_EQ(2u, AaSysLogRegisterRingBuffer(TEST_FEATURE, 511, Inf, nullptr));
    EXPECT_EQ(0u, AaSysLogRegisterRingBuffer(TEST_FEATURE, 2000, Inf, nullptr));
    EXPECT_EQ(1u, AaSysLogRegisterRingBuffer(TEST_FEATURE, 2000, Inf, nullptr));
    // The comma operator runs setRad(1) before the call and then yields the feature id. The result
    // is 3 although the feature is already registered, so this condition outranks the duplicate.
    EXPECT_EQ(3u,
              AaSysLogRegisterRingBufferAndAddToSnapshot((setRad(1), TEST_FEATURE), 2000, Inf, 0, 1, "x"));
    setRad(0);
    node.drain();
    // More lines than 2000 bytes can hold, so the oldest are overwritten and step 99 is the newest
    // one left.
    for (int i = 0; i < 100; ++i)
        AaSysLogPrintE(Dbg, TEST_FEATURE, "step %d", i);
    AaSysLogPrintE(Dbg, 0x230002, "of another feature");
    AaSysLogPrintE(Wrn, TEST_FEATURE, "above the level");
    // Only the warning reached the log directly; the debug prints were held back.
    EXPECT_EQ(1u, node.drain().size());
    AaSysLogPrintE(Err, TEST_FEATURE, "failed");

    auto lines = node.drain();
    ASSERT_GT(lines.size(), 10u);
    EXPECT_EQ("QOX/AaSysLog, Starting dumping feature buffer for feature: Feature!", textOf(lines[0]));
    EXPECT_EQ("EXTLOG/Feature, step 99", textOf(lines[lines.size() - 3]));
    EXPECT_EQ("EXTLOG/Feature, failed", textOf(lines.back()));

    std::string file = node.folder + "/ram/feature.log";
    AaSysLogPrintE(Dbg, TEST_FEATURE, "again");
    EXPECT_EQ(0u, AaSysLogDumpRingBufferToFile(TEST_FEATURE, "/ram/feature.log"));
    std::ifstream stream(file);
    std::string text{std::istreambuf_iterator<char>(stream), {}};
    // Without the error's own print behind it, the newest buffered line ends the file.
    EXPECT_TRUE(text.ends_with("DBG/EXTLOG/Feature, again\r\n"));
    AaSysLogUnRegisterRingBuffer(TEST_FEATURE);
    EXPECT_EQ(1u, AaSysLogDumpRingBufferToFile(TEST_FEATURE, "/ram/feature.log"));
}

// Buffers come and go while four threads print, two of them to the same feature. A dump of one
// feature must never show a line of another, even when its memory served a different feature a
// round earlier.
TEST(AaSysLogFeatureBuffer, RegisteringWhileOthersPrint)
{
    SyslogNode node;
    std::atomic<bool> stop{false};
    std::vector<std::thread> printers;
    for (u32 feature : {1, 2, 1, 40})
        printers.emplace_back([&, feature] {
            while (!stop)
                AaSysLogPrintE(Dbg, 0x230000 + feature, "feature %u", feature);
        });
    for (int round = 0; round < 200; ++round) {
        for (u32 id = 1; id <= 40; ++id)
            ASSERT_EQ(0u, AaSysLogRegisterRingBuffer(0x230000 + id, 1000, Dbg, nullptr));
        // In rounds 0, 50, 100 and 150 the printers get time to fill the buffers.
        if (round % 50 == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        node.drain();
        for (u32 id : {1, 2, 40}) {
            AaSysLogDumpRingBufferToLog(0x230000 + id);
            std::string expected = ", feature " + std::to_string(id);
            // Lines without this text are the dump's own notices.
            for (const std::string& line : node.drain())
                EXPECT_TRUE(line.ends_with(expected) || line.find(", feature ") == std::string::npos) << line;
        }
        for (u32 id = 1; id <= 40; ++id)
            AaSysLogUnRegisterRingBuffer(0x230000 + id);
    }
    stop = true;
    for (auto& printer : printers)
        printer.join();
}

TEST(AaSysLogFeatureBuffer, PrintsDuringTheChangeToTheLogAreNotLost)
{
    SyslogNode node;
    aaPipeline = &aaEarlyPipeline;
    ASSERT_EQ(0u, AaSysLogRegisterRingBuffer(TEST_FEATURE, 1000, Inf, nullptr));
    AaSysLogPrintE(Inf, TEST_FEATURE, "early");
    // Static, so that the lambda can use it without a capture and the future outlives the
    // callback. The destructor of a future from std::async waits for its thread, which here would
    // wait for the callback to return.
    static std::future<void> other;
    EXPECT_TRUE(aaFeatureBufferReplaceByLog(TEST_FEATURE, [] {
        other = std::async(std::launch::async, [] { AaSysLogPrintE(Inf, TEST_FEATURE, "meanwhile"); });
        other.wait_for(std::chrono::milliseconds(50)); // it must wait
        AaSysLogChangeModeToNormal();
    }));
    // Makes sure that the delayed print is finished before the late one starts.
    other.get();
    AaSysLogPrintE(Inf, TEST_FEATURE, "late");
    std::vector<std::string> texts;
    for (const std::string& line : node.drain())
        if (line.find("/Feature, ") != line.npos)
            texts.push_back(textOf(line));
    EXPECT_EQ((std::vector<std::string>{"EXTLOG/Feature, early", "EXTLOG/Feature, meanwhile",
                                        "EXTLOG/Feature, late"}),
              texts);
    // The buffer is gone after the first replacement, so there is nothing left to replace.
    EXPECT_FALSE(aaFeatureBufferReplaceByLog(TEST_FEATURE, [] {}));
}

// The callback waits for another thread that removes the very buffer whose error is being
// reported. It must therefore run without a lock that removing or registering needs, or both
// threads would wait forever. Afterwards the old buffer is unknown and the new one can be dumped.
TEST(AaSysLogFeatureBuffer, ErrorCallbackRegistersWhileItsBufferIsRemoved)
{
    SyslogNode node;
    auto onError = [] {
        std::thread(AaSysLogUnRegisterRingBuffer, TEST_FEATURE).join();
        EXPECT_EQ(0u, AaSysLogRegisterRingBuffer(TEST_FEATURE + 1, 1000, Dbg, nullptr));
    };
    ASSERT_EQ(0u, AaSysLogRegisterRingBuffer(TEST_FEATURE, 1000, Vip, onError));
    AaSysLogPrintE(Err, TEST_FEATURE, "error");
    EXPECT_EQ(1u, AaSysLogDumpRingBufferToLog(TEST_FEATURE));
    EXPECT_EQ(0u, AaSysLogDumpRingBufferToLog(TEST_FEATURE + 1));
    AaSysLogUnRegisterRingBuffer(TEST_FEATURE + 1);
}
