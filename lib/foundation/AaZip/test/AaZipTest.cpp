/*
 * Checks both checksums against known values and sends 300000 characters through compression and
 * back at each of the four levels. Each round also checks the size of the returned block and the
 * result codes for a wrong direction, shortened or altered input, a bad level and a second
 * release.
 */
#include "AaGpuChecksums.h"
#include "AaGpuCompressions.h"
#include "AaMem.h"

#include <gtest/gtest.h>
#include <random>
#include <string>

TEST(AaZip, ChecksumsFollowTheirDefinitions)
{
    struct {
        u32 (*init)(AaGpuChecksums*);
        // empty is the value right after init, check the sum of "123456789". Feeding the digits in
        // two parts shows that update continues the sum.
        u32 empty, check;
    } sums[] = {{AaGpuAdler32Init, 1, 0x091E01DE}, {AaGpuCrc32Init, 0, 0xCBF43926}};
    for (auto& [init, empty, check] : sums) {
        AaGpuChecksums sum;
        ASSERT_EQ(0u, init(&sum));
        EXPECT_EQ(empty, AaGpuChecksumsValueGet(&sum));
        AaGpuChecksumsUpdate(&sum, "12345", 5);
        AaGpuChecksumsUpdate(&sum, "6789", 4);
        EXPECT_EQ(check, AaGpuChecksumsValueGet(&sum));
        AaGpuChecksumsUninit(&sum);
        EXPECT_EQ(nullptr, sum.state);
    }
}

TEST(AaZip, CompressedDataComesBackAndDamagedDataIsRefused)
{
    std::mt19937 random(1);
    std::string text(300000, 0);
    // Four letters compress well, and the length makes the output buffer grow many times.
    for (char& c : text)
        c = char('a' + random() % 4);
    for (u32 level = 0; level <= 3; ++level) {
        AaGpuCompressions pack, unpack;
        ASSERT_EQ(0u, AaGpuZlibInit(&pack, nullptr, nullptr, nullptr, nullptr));
        ASSERT_EQ(0u, AaGpuZlibInit(&unpack, nullptr, nullptr, nullptr, nullptr));
        pack.state.level = level;
        // Levels 1 and 3 trim the result, 0 and 2 do not.
        unpack.state.trim = level & 1;
        void *packed, *back;
        u32 packedSize, backSize;
        ASSERT_EQ(0u, AaGpuCompressionsCompress(&pack, text.data(), u32(text.size()), &packed, &packedSize));
        ASSERT_EQ(0u, AaGpuCompressionsDecompress(&unpack, packed, packedSize, &back, &backSize));
        EXPECT_EQ(text, std::string(static_cast<char*>(back), backSize));
        // Untrimmed, 300000 bytes take 74 chunks of 4095, so the block has 303030.
        EXPECT_EQ(level & 1 ? backSize : (backSize + 4094) / 4095 * 4095, AaMemSizeGet(back));
        AaMemUnRef(&back);
        // pack has already compressed, which ties it to that direction.
        EXPECT_EQ(3u, AaGpuCompressionsDecompress(&pack, packed, packedSize, &back, &backSize));
        // Without the last 5 bytes the input runs out before the end of the stream.
        EXPECT_EQ(1u, AaGpuCompressionsDecompress(&unpack, packed, packedSize - 5, &back, &backSize));
        // The first byte belongs to the zlib header, so inflate refuses the changed stream at
        // once.
        static_cast<char*>(packed)[0] ^= 0x55;
        EXPECT_EQ(1u, AaGpuCompressionsDecompress(&unpack, packed, packedSize, &back, &backSize));
        EXPECT_EQ(nullptr, back);
        AaMemUnRef(&packed);
        // 4 is the first value beyond the enum.
        pack.state.level = 4;
        EXPECT_EQ(2u, AaGpuCompressionsCompress(&pack, text.data(), 10, &packed, &packedSize));
        EXPECT_EQ(0u, AaGpuCompressionsUninit(&pack));
        EXPECT_EQ(3u, AaGpuCompressionsUninit(&pack));
        AaGpuCompressionsUninit(&unpack);
    }
}
