// The files in /etc that have a line for each account. Their writer holds an AaAccountLock.
#pragma once
#include "AaAccountFiles.h"
#include <optional>

namespace AaNet {

// How the failed steps of a file's replacement are told. The arguments of each: a function's name, the new
// file, errno and its text; but create has no file, and rename has both files.
struct FaultTexts {
    const char *create, *owner, *mode, *rename;
};
extern const FaultTexts passwdFaults, shadowFaults, otherFaults;

struct EtcFile {
    const char* name;
    const char* title;                    // in prints
    char afterUser;                       // what follows the user's name in its line
    std::optional<AaFileRights> afterAdd; // none: they stay as they are
    const FaultTexts& addFaults;

    // Puts the line in the place of all that the user has: the first line of a name counts, and one may be
    // left from an account that was half made or half removed.
    bool add(const char* user, const std::string& line) const;
    bool remove(const char* user) const;
};

inline constexpr AaFileRights readableByAll{0644, 0, 0}, rootOnly{0600, 0, 0};
inline constexpr EtcFile passwdFile{"passwd", "passwd", ':', readableByAll, passwdFaults},
    shadowFile{"shadow", "shadow", ':', rootOnly, shadowFaults},
    chrootList{"vsftpd.chroot_list", "chroot_list", '\n', {}, otherFaults};

// Replaces a file as a whole; prints why it could not.
bool aaNetCreateFile(const char* folder, const char* name, std::string_view text, const AaFileRights& rights,
                     const FaultTexts& faults = otherFaults);

} // namespace AaNet
