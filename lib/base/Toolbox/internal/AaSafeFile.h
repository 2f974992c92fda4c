// Replaces a small file so that a kill, a power cut or a full disk leaves either the old or the new content,
// complete. Takes native paths. Needs no other service, so the earliest start steps can use it.
#pragma once
#include "AaBase.h"
#include <string>
#include <string_view>
#include <sys/types.h>

struct AaSafeFileOwner {
    mode_t mode = 0644;      // for a new file
    gid_t group = gid_t(-1); // for a new file; -1 leaves it unchanged
};

// Writes a new file beside path, syncs it, gives it the mode and owner of the present file and renames it. If
// the folder takes no new file but the present file is writable, the present file is overwritten in place.
// Returns 0 or an errno. After an error the old file is complete, unless it was being overwritten in place.
int aaSafeFileWrite(const std::string& path, std::string_view content, const AaSafeFileOwner& owner = {});

// Reads the whole file. Returns 0 or an errno: ENOENT if there is none, EFBIG if it is larger than limit,
// EINVAL if it is not a regular file.
int aaSafeFileRead(const std::string& path, std::string& content, size_t limit = 64u << 20);
