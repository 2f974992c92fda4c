/*
 * Checks the parser and the writer of tag files with real files in the folder of a test node. A
 * table pairs file texts with the expected state and tags, which are compared as one line of text.
 * Another test limits the memory to see that a shortage is told apart from a damaged file. The
 * last one writes tags, parses them again and compares the bytes.
 */
#include "AaSafeFile.h"
#include "TagFile.h"
#include "AaWire.h"
#include "TestProcess.h"
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

std::string shown(const TagList& tags)
{
    std::string text;
    for (const SAaConfigTagData& tag : tags) {
        // A string value is read up to its terminator. Any type other than string and u16 is shown
        // as a u32.
        text += std::string(tag.name) + "=" +
                (tag.type == EAaConfigTagType_String ? reinterpret_cast<const char*>(tag.value)
                 : tag.type == EAaConfigTagType_U16  ? std::to_string(aaLoad<u16>(tag.value))
                                                     : std::to_string(aaLoad<u32>(tag.value))) +
                ";";
    }
    return text;
}

} // namespace

TEST(AaConfigTagFile, ReadsAnyLayoutAndSkipsWhatIsNoTag)
{
    struct Case {
        const char* text;
        TagFileState state;
        const char* tags;
    };
    // Numbers may be hexadecimal or octal: 010 is 8, and 0x1FFFF, too large for a u16, gives
    // 65535. A tag without a name, without a type or with an unknown type is skipped, while a u32
    // without digits counts as 0. Tags with the same name are all kept, in file order.
    const Case cases[] = {
        {"<?xml version=\"1.0\"?><config><!-- x --><tag type='u16' name='a'> 0x1FFFF </tag>\n<tag name=\"b\" "
         "type=\"u32\">010</tag></config>",
         TagFileState::Read, "a=65535;b=8;"},
        {"<config><other/><tag name=\"a\" type=\"string\">x</tag><more>1</more><tag name=\"b\">1</tag><tag "
         "name=\"c\" type=\"u8\">1</tag><tag type=\"u32\">1</tag><tag name=\"d\" "
         "type=\"u32\">x</tag></config>",
         TagFileState::Read, "a=x;d=0;"},
        {"<config><tag name=\"a\" type=\"u32\">1</tag><tag name=\"a\" type=\"u32\">2</tag></config>",
         TagFileState::Read, "a=1;a=2;"},
        {"<config></config>", TagFileState::Read, ""},
        {"<other></other>", TagFileState::Read, ""},
        {"<config><tag name=\"a\" type=\"u32\">1</config>", TagFileState::Unparsable, ""},
        {"", TagFileState::Missing, ""},
    };
    TestNodeName node;
    const std::string path = node.folder() + "/tags.xml";
    for (const Case& c : cases) {
        ASSERT_EQ(0, aaSafeFileWrite(path, c.text));
        TagList tags;
        EXPECT_EQ(c.state, aaTagFileParse(path.c_str(), tags)) << c.text;
        EXPECT_EQ(c.tags, shown(tags)) << c.text;
    }
}

TEST(AaConfigTagFile, AFileIsNotTakenForDamagedWhenMemoryIsShort)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer ends a process that is out of memory";
#endif
    TestNodeName node;
    const std::string path = node.folder() + "/tags.xml";
    std::string text = "<config>";
    // This makes 2 MiB of tiny elements, over 500,000 of them, so that a parsed form needs far
    // more memory than the text.
    while (text.size() < 2 << 20)
        text += "<a/>";
    ASSERT_EQ(0, aaSafeFileWrite(path, text + "</config>"));
    rlimit before;
    getrlimit(RLIMIT_AS, &before);
    u64 pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    // The first number in statm is the size of the address space in pages, which RLIMIT_AS limits.
    // The process may thus grow by 24 MiB. The hard limit stays, or the old limit could not be
    // restored.
    const rlimit little = {pages * u64(getpagesize()) + (24 << 20), before.rlim_max}; // enough for the text
    setrlimit(RLIMIT_AS, &little);
    TagList tags;
    const TagFileState state = aaTagFileParse(path.c_str(), tags);
    // The limit is lifted before the check, because reporting a result needs memory too.
    setrlimit(RLIMIT_AS, &before);
    EXPECT_EQ(TagFileState::Unreadable, state);
}

TEST(AaConfigTagFile, GivesBackWhatItWrites)
{
    TestNodeName node;
    const std::string path = node.folder() + "/tags.xml";
    const std::string longest(255, 'v');
    for (const std::string& text : {std::string("&amp;lt; & &x; &Auml;"), std::string("\"a\"=b>c -->"),
                                    std::string(" \t a \r\n"), std::string(" "), longest}) {
        SAaConfigTagData tag{};
        // The name has the full length, and its last byte stays 0 as the terminator. Most of it is
        // "&", which XML text can't contain unescaped.
        std::memset(tag.name, '&', sizeof tag.name - 1);
        std::memcpy(tag.name, "a=b>c' /", 8);
        tag.type = EAaConfigTagType_String;
        tag.length = u32(text.size() + 1);
        std::strcpy(reinterpret_cast<char*>(tag.value), text.c_str());
        ASSERT_EQ(0, aaSafeFileWrite(path, aaTagFileText({tag})));
        TagList tags;
        ASSERT_EQ(TagFileState::Read, aaTagFileParse(path.c_str(), tags));
        ASSERT_EQ(1u, tags.size());
        // This compares the whole structure, so the parser must also leave the bytes behind the
        // name and the value at 0.
        EXPECT_EQ(0, std::memcmp(&tag, &tags[0], sizeof tag)) << shown(tags);
    }
}
