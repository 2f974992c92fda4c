// Where a volume lies: a native folder that ends in '/', or an empty text while the volume is not set up. It
// lies in memory that all processes of the node map; the CE rewrites it while others read.
//
// Readers never wait, also when the writer dies at any point: the version is odd while text is being
// rewritten, and for that time previous holds what was there before.
#pragma once
#include "AaBase.h"
#include <cstddef>
#include <string_view>

constexpr u32 AAFILE_MOUNT_PATH_SIZE = 256;

struct alignas(8) SAaFileMountPath {
    char text[AAFILE_MOUNT_PATH_SIZE];
    u32 version;
    u32 reserved;
    char previous[AAFILE_MOUNT_PATH_SIZE];
};
static_assert(offsetof(SAaFileMountPath, version) == 256 && offsetof(SAaFileMountPath, previous) == 264 &&
              sizeof(SAaFileMountPath) == 520);

void aaFileMountPathRead(SAaFileMountPath& path, char (&text)[AAFILE_MOUNT_PATH_SIZE]);
// For one writer at a time. What does not fit is cut.
void aaFileMountPathWrite(SAaFileMountPath& path, std::string_view text);
