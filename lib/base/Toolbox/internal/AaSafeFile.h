// Replacing a small file so that a kill, a power cut or a full disk leaves the old or the new one, never
// less. Native paths; needs no other service, so the earliest start steps can use it.
#pragma once
#include "AaBase.h"
#include <string>
#include <string_view>
#include <sys/types.h>

struct AaSafeFileOwner {
    mode_t mode = 0644;      // of a file that is new
    gid_t group = gid_t(-1); // of a file that is new; -1 leaves it
};

// Writes a new file beside path, checks every write, syncs, carries over mode and owner of the present file
// and renames. Where the folder takes no new file but the present file can be written, it is rewritten in
// place with checked writes. 0, or the errno of what failed; then the old file is whole (but for the in-place
// road).
int aaSafeFileWrite(const std::string& path, std::string_view content, const AaSafeFileOwner& owner = {});

// The whole file. 0, ENOENT when there is none, or the errno of what failed: EFBIG above limit, EINVAL for
// what is no regular file.
int aaSafeFileRead(const std::string& path, std::string& content, size_t limit = 64u << 20);
