// The common parts of packing and extracting.
#pragma once
#include "AaFileHelpers.h"
#include "AaFilePrint.h"
#include "AaZipContainer.h"
#include <new>

// Sets the limits shared by both directions: 239 characters per path, terminator excluded, and 64
// KiB per copied block.
constexpr size_t maxPathLength = 239;
constexpr u32 blockSize = 65536;

int openMember(zipFile archive, const char* name, int method, int level, bool isLarge); // 4 GiB or more

inline std::unique_ptr<char[]> newBlock(const char* function)
{
    // Gives null instead of throwing, so callers must test the block.
    std::unique_ptr<char[]> block(new (std::nothrow) char[blockSize]);
    if (!block)
        print.wrn("%s: FAILED in malloc size=%d", function, int(blockSize));
    return block;
}
