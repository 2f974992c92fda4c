// The files in /etc that have a line for each account. Hold an AaAccountLock when you change them.
#pragma once
#include "AaAccountFiles.h"
#include <optional>

namespace AaNet {

// The print texts for the failed steps of replacing a file. Their arguments are the function's name, the new
// file, errno and its text. create has no file, and rename has both files.
struct FaultTexts {
    const char *create, *owner, *mode, *rename;
};
extern const FaultTexts passwdFaults, shadowFaults, otherFaults;

struct EtcFile {
    const char* name;
    const char* title;                    // the name in prints
    char afterUser;                       // the character after the user's name in a line
    std::optional<AaFileRights> afterAdd; // the new rights; none: they don't change
    const FaultTexts& addFaults;

    // Replaces all lines of the user by this one. An account that was only partly created or removed may have
    // left a line, and the first line of a name is the valid one.
    bool add(const char* user, const std::string& line) const;
    bool remove(const char* user) const;
};

inline constexpr AaFileRights readableByAll{0644, 0, 0}, rootOnly{0600, 0, 0};
inline constexpr EtcFile passwdFile{"passwd", "passwd", ':', readableByAll, passwdFaults},
    shadowFile{"shadow", "shadow", ':', rootOnly, shadowFaults},
    chrootList{"vsftpd.chroot_list", "chroot_list", '\n', {}, otherFaults};

// Replaces a whole file. Prints an error on failure.
bool aaNetCreateFile(const char* folder, const char* name, std::string_view text, const AaFileRights& rights,
                     const FaultTexts& faults = otherFaults);

} // namespace AaNet
