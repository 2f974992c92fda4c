// The mount path of a volume: a native folder that ends with '/', or an empty text while the volume is not
// set up. It is in memory that all processes of the node map. The CE may rewrite it while others read.
//
// Readers never wait, even if the writer dies while it writes. While the version is odd, text is being
// rewritten, and previous has the former text.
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
// Only one thread of the node may write at a time. A text that is too long is cut.
void aaFileMountPathWrite(SAaFileMountPath& path, std::string_view text);
