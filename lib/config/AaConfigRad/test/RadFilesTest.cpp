#include "AaConfigRadFiles.h"
#include "AaConfigTag.h"
#include "AaFileStreams.h"
#include "AaMem.h"
#include "AaDescriptor.h"
#include "ConfigNode.h"
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

void initQox()
{
    AaConfigRadSetMaxTagCount(1, 0x100EC);
}

// Prints the values of these keys.
AA_CHILD(radShow)
{
    startConfigApp();
    AaConfigRadRegisterDomain(1, "QOX", initQox);
    AaConfigRadWaitConfigurationFile();
    for (const std::string& key : args)
        printf("%u\n", AaConfigRadGetValue(u32(strtoul(key.c_str(), nullptr, 0))));
    return 0;
}

SStoreValueList* list(std::initializer_list<std::pair<u32, u32>> values)
{
    auto* head = static_cast<SStoreValueList*>(AaMemAlloc(0, sizeof(SStoreValueList)));
    AaGpuSimpleLinkedListInit(head);
    for (auto [tag, value] : values) {
        auto* element = static_cast<SStoreValue*>(AaMemAlloc(0, sizeof(SStoreValue)));
        element->tag = tag;
        element->value = value;
        AaGpuSimpleLinkedListAddBefore(head, &element->links);
    }
    return head;
}

u32 write(u32 key, u32 value)
{
    SStoreValueList* values = list({{key, value}});
    const u32 result =
        aaConfigRadWriteParamsToFile(values, EAaConfigRadSettingType_Persistent, EAaConfigRadStorage_Local);
    AaConfigRadFreeStoreValueList(values);
    return result;
}

// Fails if a line remains after its file was removed, because another thread was writing.
AA_CHILD(radRemove)
{
    startConfigApp();
    std::jthread writer([](std::stop_token stop) {
        while (!stop.stop_requested())
            write(1, 1);
    });
    for (u32 i = 0; i < 20; ++i) {
        SAaConfigRadParamData record{7};
        if (write(7, 1) ||
            aaConfigRadRemoveFile(EAaConfigRadSettingType_Persistent, EAaConfigRadStorage_Local) ||
            write(2, 1) || // waits for the other thread's write
            aaConfigRadReadConfigurationFileData(EAaConfigRadSettingType_Persistent,
                                                 EAaConfigRadStorage_Local, 0, &record, 1) ||
            record.setMask)
            return 1;
    }
    return 0;
}

// Sets the key to the values 1 to 20, one after the other.
AA_CHILD(radWrite)
{
    startConfigApp();
    const u32 key = u32(atoi(args[0].c_str()));
    for (u32 value = 1; value <= 20; ++value)
        if (write(key, value))
            return 1;
    return 0;
}

AA_CHILD(radEdit)
{
    startConfigApp();
    SStoreValueList* values = list({{0x10013, 9}, {0x10014, 1}});
    const u32 result = aaConfigRadWriteParamsToFile(values, 2, 1);
    printf("%u %u\n", result, AaGpuSimpleLinkedListSize(values));
    AaConfigRadFreeStoreValueList(values);
    SAaConfigRadParamData records[2] = {{0x13, 0, 0, 0, 0, 0}, {0x15, 0, 0, 0, 0, 0}};
    aaConfigRadReadConfigurationFileData(2, 1, 1, records, 2);
    printf("%u %u %u\n", records[0].persistentValue, records[0].setMask, records[1].setMask);
    values = list({{0x10014, 0}});
    printf("%u\n", aaConfigRadRemoveParamsFromFile(values, 2, 1));
    AaConfigRadFreeStoreValueList(values);
    return 0;
}

AA_CHILD(radWriteOnBadDisk)
{
    startConfigApp();
    aaConfigRadReadLine = [](char* buffer, u32 size, SAaFileStream* stream) {
        dup2(AaDescriptor(open("/", O_RDONLY)).get(), fileno(stream->filePtr)); // its next read fails
        return AaConfigRadReadLine(buffer, size, stream);
    };
    return int(write(1, 1));
}

// An observer of the "file ready" tag writes a file itself.
AA_CHILD(radWriteWhenReady)
{
    startConfigApp();
    AaConfigTagRegisterOneShot("qox.service.aaconfig.rad.file.ready",
                               [](const char*, const void*, u32) { write(2, 2); });
    alarm(30);
    return int(write(1, 1));
}

} // namespace

TEST(AaConfigRadLine, Parses)
{
    struct Case {
        const char* line;
        u32 result, domain, index, value;
    };
    const Case cases[] = {{"  0x10019 = 5  # debug\n", 0, 1, 0x19, 5},
                          {"0x10019=0x10\n", 0, 1, 0x19, 16},
                          {"\t65561 =\t010 \r\n", 0, 1, 0x19, 8},
                          {"0x10019 = 5", 6, 1, 0x19, 5},
                          {"  # 0x10019 = 5\n", 4, 0, 0, 0},
                          {" \t\n", 5, 0, 0, 0},
                          {"", 5, 0, 0, 0},
                          {"0x10019 5\n", 7, 0, 0, 0},
                          {"0x10019 = \n", 7, 0, 0, 0},
                          {"x = 5\n", 7, 0, 0, 0},
                          {"0x10019 = 5 x\n", 7, 0, 0, 0}};
    for (const Case& c : cases) {
        u32 index = 9, value = 9, domain = 9;
        EXPECT_EQ(c.result, AaConfigRadParseLine(c.line, &index, &value, &domain)) << c.line;
        EXPECT_EQ(c.domain, domain) << c.line;
        EXPECT_EQ(c.index, index) << c.line;
        EXPECT_EQ(c.value, value) << c.line;
    }
}

TEST(AaConfigRadFiles, ALineSetsAValueInEveryProcessAndKeepsItsPlace)
{
    ConfigNode node;
    node.write("rom/swconfig.txt", "# top\n  0x10013=0x5 # dbg\n\nnonsense\n0x10015 = 3");
    node.startCe();
    TestProcess app("radShow", {"0x10013", "0x10015"});
    EXPECT_EQ("5", app.readLine());
    EXPECT_EQ("3", app.readLine());

    TestProcess edit("radEdit");
    EXPECT_EQ("0 1", edit.readLine()); // the list keeps only the key that was not in the file
    EXPECT_EQ("9 4 4", edit.readLine());
    EXPECT_EQ("0", edit.readLine());
    EXPECT_EQ("# top\n0x10013 = 9 # dbg\n\n0x10015 = 3\n", node.read("rom/swconfig.txt"));
}

TEST(AaConfigRadFiles, AFifoInPlaceOfAFileBlocksNoReader)
{
    ConfigNode node;
    node.write("rom/swconfig_local.txt", "0x10013 = 5\n");
    ASSERT_EQ(0, mkfifo(node.file("rom/swconfig.txt").c_str(), 0600));
    node.startCe();
    EXPECT_EQ("5", TestProcess("radShow", {"0x10013"}).readLine());
}

TEST(AaConfigRadFiles, ANewValueReplacesBothLinesOfADuplicateKey)
{
    ConfigNode node;
    node.write("rom/swconfig.txt", "0x10013 = 1\n0x10013 = 2 # later\n");
    node.startCe();
    EXPECT_EQ(0, TestProcess("radEdit").wait());
    EXPECT_EQ("0x10013 = 9\n0x10013 = 9 # later\n", node.read("rom/swconfig.txt"));
}

TEST(AaConfigRadFiles, ReadinessIsPublishedWithoutTheFileLock)
{
    ConfigNode node;
    node.startCe();
    EXPECT_EQ(0, TestProcess("radWriteWhenReady").wait());
    EXPECT_EQ("0x1 = 1\n0x2 = 2\n", node.read("rom/swconfig_local.txt"));
}

TEST(AaConfigRadFiles, AFolderThatAnotherProcessLocksBlocksNoWriter)
{
    ConfigNode node;
    node.startCe();
    const AaDescriptor folder(open(node.file("rom").c_str(), O_RDONLY | O_CLOEXEC));
    ASSERT_EQ(0, flock(folder.get(), LOCK_EX));
    EXPECT_EQ(0, TestProcess("radWriteWhenReady").wait());
}

TEST(AaConfigRadFiles, ADamagedFileIsKeptBesideWhatCouldBeRead)
{
    ConfigNode node;
    const std::string damaged =
        "0x10015 = 3\n# top" + std::string(9, 0) + "\n0x10016 = 4\n" + std::string(9, 0);
    node.write("rom/swconfig.txt", damaged);
    node.startCe();
    TestProcess edit("radEdit");
    EXPECT_EQ("0 2", edit.readLine());
    edit.wait();
    EXPECT_EQ("0x10015 = 3\n# top\n0x10016 = 4\n0x10013 = 9\n", node.read("rom/swconfig.txt"));
    EXPECT_EQ(damaged, node.read("rom/swconfig.txt.bad"));
}

TEST(AaConfigRadFiles, AFileThatCannotBeReadWholeStaysAsItIs)
{
    ConfigNode node;
    const std::string lines = "0x10015 = 3\n# " + std::string(100000, 'x') + "\n0x10016 = 4\n";
    node.write("rom/swconfig_local.txt", lines);
    node.startCe();
    EXPECT_EQ(7, TestProcess("radWriteOnBadDisk").wait());
    EXPECT_TRUE(node.read("rom/swconfig_local.txt") == lines);
}

TEST(AaConfigRadFiles, OneShotValuesHoldForOneStart)
{
    ConfigNode node;
    node.write("rom/swconfig.txt", "0x10013 = 9\n");
    node.write("rom/swconfig_oneshot.txt", "0x10013 = 3\n");
    node.startCe();
    TestProcess first("radShow", {"0x10013"});
    EXPECT_EQ("3", first.readLine());
    EXPECT_EQ("", node.read("rom/swconfig_oneshot.txt"));
    EXPECT_EQ("0x10013 = 3\n", node.read("rom/swconfig_oneshot.txt_tmp"));
    node.startCe();
    TestProcess second("radShow", {"0x10013"});
    EXPECT_EQ("9", second.readLine());
    EXPECT_EQ("", node.read("rom/swconfig_oneshot.txt_tmp"));
}

TEST(AaConfigRadFiles, ARemovedFileDoesNotComeBackWithAnotherWriter)
{
    ConfigNode node;
    node.startCe();
    EXPECT_EQ(0, TestProcess("radRemove").wait());
}

TEST(AaConfigRadFiles, WritersInSeveralProcessesLoseNothing)
{
    ConfigNode node;
    node.startCe();
    std::vector<std::unique_ptr<TestProcess>> writers;
    for (int key = 1; key <= 4; ++key)
        writers.push_back(std::make_unique<TestProcess>("radWrite", std::vector{std::to_string(key)}));
    for (auto& writer : writers)
        EXPECT_EQ(0, writer->wait());
    const std::string file = node.read("rom/swconfig_local.txt");
    for (const char* line : {"0x1 = 20\n", "0x2 = 20\n", "0x3 = 20\n", "0x4 = 20\n"})
        EXPECT_NE(std::string::npos, file.find(line)) << file;
}
