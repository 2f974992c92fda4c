/*
 * Builds and reopens a small archive in a region of 300 bytes, to show that the memory callbacks
 * report a lack of room and stay within the size given in the name.
 */
#include "AaFormat.h"
#include "AaZip.h"
#include <gtest/gtest.h>
#include <minizip/unzip.h>
#include <minizip/zip.h>

TEST(AaZipMemory, AnArchiveIsBuiltAndReadInARegionAndNeverLeavesIt)
{
    zlib_filefunc_def callbacks;
    AaZipFillMemoryFunction(&callbacks);
    std::vector<char> region(300, '#');
    auto name = [&](size_t size) { return aaFormat("%p+%zu", static_cast<void*>(region.data()), size); };
    auto build = [&](size_t size) {
        const zipFile archive = zipOpen2(name(size).c_str(), AAZIP_CREATE, nullptr, &callbacks);
        AaZipOpenNewFileInZip(archive, "member", AAZIP_DEFLATED, 6);
        AaZipWrite(archive, "content", 7);
        return AaZipClose(archive);
    };
    EXPECT_EQ(nullptr, zipOpen2("0x1000", AAZIP_CREATE, nullptr, &callbacks));
    // Headers, data and directory need more than 50 bytes, so closing must fail. Byte 50 is the
    // first one outside and must keep its '#'.
    EXPECT_NE(ZIP_OK, build(50));
    EXPECT_EQ('#', region[50]);
    ASSERT_EQ(ZIP_OK, build(region.size()));

    const unzFile archive = unzOpen2(name(region.size()).c_str(), &callbacks);
    ASSERT_EQ(UNZ_OK, unzOpenCurrentFile(archive));
    char content[16] = {};
    EXPECT_EQ(7, unzReadCurrentFile(archive, content, sizeof content));
    EXPECT_STREQ("content", content);
    EXPECT_EQ(UNZ_OK, unzClose(archive));
}
