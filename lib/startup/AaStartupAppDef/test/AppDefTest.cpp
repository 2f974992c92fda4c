/*
 * Tests three parts of the start-up library: definition lines and the entries started from them,
 * the typed storage, and tokenize. The first test starts a real shell and checks its output file,
 * so it covers parsing, environment, quoting and start in one go.
 */
#include "AaStartupAppDef.h"
#include "AaStartupStorage.h"
#include "TestProcess.h"
#include "Utilities.h"
#include <fstream>
#include <gtest/gtest.h>

using namespace AaStartup;

TEST(AaStartupAppDef, StartsLineByLineWithCleanArguments)
{
    TestNodeName node;
    const std::string out = node.folder() + "/out";
    AppDef::AppDefHandler handler("", 0x10006);
    EXPECT_FALSE(handler.parseAppDefLine("a;b;c"));
    EXPECT_FALSE(handler.parseAppDefLine("a;b;c;1;2;d;e"));
    EXPECT_FALSE(handler.parseAppDefLine(" \t"));
    // The shell gets K=V as environment, x as $0 and "y z" as $1, so it echoes "V x y z".
    EXPECT_TRUE(handler.parseAppDefLine(
        ("a;K=V /bin/sh;\"-c 'echo $K $0 $1 >" + out + "' x 'y z'\";7;0;\n").c_str()));
    EXPECT_TRUE(handler.parseAppDefLine("nothing;;;0"));
    EXPECT_TRUE(handler.startApplications());
    std::string line;
    // The shell runs on its own, so the file may not exist or may still be empty at first.
    EXPECT_TRUE(waitFor([&] { return bool(std::getline(std::ifstream(out), line)); }));
    EXPECT_EQ("V x y z", line);
}

TEST(AaStartupAppDef, AnEntryStartsOnceAndWaitsForItsTag)
{
    AppDef::AppDefEntry entry("once", "/bin/true", "", 0, 0, "demo.never", 0x10006);
    EXPECT_FALSE(entry.waitForConfigTag(10, 20));
    EXPECT_FALSE(entry.waitForConfigTag(20, 5));
    // The first start returns 0, a repeated one 7.
    EXPECT_EQ(0u, entry.start());
    EXPECT_EQ(7u, entry.start());
    AppDef::AppDefEntry nameless("", "/bin/true", "", 0, 0, "", 0x10006); // no sentinel, no waiting
    EXPECT_EQ(u32(EAaProEuRetVal_InvalidParam), nameless.start());
}

TEST(AaStartupStorage, ANameKeepsItsType)
{
    Utils::Storage storage;
    EXPECT_EQ(5, storage.getWithDefault("a", u16(5))->getValue());
    EXPECT_EQ(5, storage.getWithDefault("a", u16(7))->getValue());
    // The value is stored as u16, so asking for it as u32 gives null.
    EXPECT_EQ(nullptr, storage.getWithDefault("a", u32(7)));
    EXPECT_FALSE(storage.insertValue("a", std::string("x")));
    // A second insert with the same type replaces the value.
    EXPECT_TRUE(storage.insertValue("b", u32(2)) && storage.insertValue("b", u32(3)));
    EXPECT_EQ(3u, storage.getValue<Utils::ValueU32>("b")->getValue());
    EXPECT_EQ(2u, storage.size());
    std::vector<std::string> pieces;
    tokenize(pieces, "a;;b;", ";");
    EXPECT_EQ((std::vector<std::string>{"a", "", "b", ""}), pieces);
}
