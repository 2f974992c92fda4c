#include "EtcFile.h"
#include "AaSafeFile.h"
#include "Rules.h"
#include <cstring>

namespace AaNet {

namespace {
constexpr char etc[] = "/etc/";

struct Rest {
    std::string lines; // of the other users, each one ended
    AaFileRights rights = readableByAll;
    u32 dropped = 0; // lines of the user
};

std::optional<Rest> readWithout(const EtcFile& file, const char* user)
{
    const std::string path = etc + std::string(file.name), own = user + std::string(1, file.afterUser);
    std::string text;
    struct stat info;
    if (stat(path.c_str(), &info) != 0) {
        print.err("%s: failed to get stat result of file \"%s\"! (errno = %d, %s)", __func__, path.c_str(),
                  errno, strerror(errno));
        return {};
    }
    if (const int error = aaSafeFileRead(path, text)) {
        print.err("%s: Unable to access file=%s. (errno = %d, %s)", __func__, path.c_str(), error,
                  strerror(error));
        return {};
    }
    if (!text.empty() && !text.ends_with('\n'))
        text += '\n';
    Rest rest{.rights = {info.st_mode & ALLPERMS, info.st_uid, info.st_gid}};
    for (std::string_view left = text; !left.empty();) {
        const std::string_view line = left.substr(0, left.find('\n') + 1);
        if (!line.starts_with(own))
            rest.lines += line;
        else
            ++rest.dropped;
        left.remove_prefix(line.size());
    }
    return rest;
}

const char* textOf(AaReplaceFault fault)
{
    switch (fault) {
    case AaReplaceFault::Create:
        return "failed to safely create a temporary file for";
    case AaReplaceFault::Owner:
        return "failed to align ownership of";
    case AaReplaceFault::Mode:
        return "failed to align permissions of";
    case AaReplaceFault::Rename:
        return "failed to rename the temporary file to";
    default:
        return "failed to write";
    }
}
} // namespace

bool aaNetCreateFile(const char* folder, const char* name, std::string_view text, const AaFileRights& rights)
{
    const AaDescriptor place = aaOpenFolder(folder);
    const AaReplaceFault fault = place ? aaReplaceFile(place, name, text, rights) : AaReplaceFault::Create;
    if (fault == AaReplaceFault::None)
        print.dbg("%s: File <QOXMCU_40>%s%s</QOXMCU_40> created, wrote %zu characters", __func__, folder,
                  name, text.size());
    else
        print.err("%s: %s <QOXMCU_40>%s%s</QOXMCU_40>! (errno = %d, %s)", __func__, textOf(fault), folder,
                  name, errno, strerror(errno));
    return fault == AaReplaceFault::None;
}

bool EtcFile::add(const char* user, const std::string& line) const
{
    // Only the chroot list may be made anew: a passwd file with one line would lock everybody else out.
    const bool isNew = !afterAdd && access((etc + std::string(name)).c_str(), F_OK) != 0 && errno == ENOENT;
    const std::optional<Rest> rest = isNew ? Rest{} : readWithout(*this, user);
    return rest && aaNetCreateFile(etc, name, rest->lines + line + "\n", afterAdd.value_or(rest->rights));
}

bool EtcFile::remove(const char* user) const
{
    static constexpr char step[] = "removeUserFromEtcFile";
    const std::string pattern = "^" + std::string(user) + (afterUser == '\n' ? '$' : afterUser);
    print.dbg(
        "%s: [ENTRY] removing lines matching pattern <QOXMCU_40>%s</QOXMCU_40> from file \"%s%s\" (%s lock)",
        step, pattern.c_str(), etc, name, "with");
    const std::optional<Rest> rest = readWithout(*this, user);
    const bool isRemoved = rest && aaNetCreateFile(etc, name, rest->lines, rest->rights);
    if (isRemoved)
        print.dbg("%s: [EXIT] removed %u lines matching pattern <QOXMCU_40>%s</QOXMCU_40> from file \"%s%s\"",
                  step, rest->dropped, pattern.c_str(), etc, name);
    else
        print.err("%s: failed to remove user <QOXMCU_40>%s</QOXMCU_40> from file \"%s%s\"!", step, user, etc,
                  name);
    print.dbg("%s: [EXIT] result: %s", step, isRemoved ? "success" : "FAILED!");
    return isRemoved;
}

} // namespace AaNet
