#include "EtcFile.h"
#include "AaFormat.h"
#include "AaSafeFile.h"
#include "Rules.h"
#include <cstring>

namespace AaNet {

namespace {
constexpr char etc[] = "/etc/";

struct Rest {
    std::string lines; // those of the other users, each with a line feed
    AaFileRights rights = readableByAll;
    u32 dropped = 0; // number of lines of this user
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

} // namespace

constexpr FaultTexts passwdFaults{"%s: failed to create temp password file (errno=%d: %s)",
                                  "%s: Unable to change ownership of file=%s! (errno=%d: %s)",
                                  "%s: Unable to change permission of file=%s to 644! (errno=%d: %s)",
                                  "%s: Failed to overwrite file=%s with file=%s (errno=%d: %s)"};
constexpr FaultTexts shadowFaults{
    "%s: Failed to create temp shadow file (errno=%d, %s)",
    "%s: Unable to change ownership of temp shadow file=%s, (errno=%d, %s)",
    "%s: Unable to change permission of temp shadow file=%s to 600, (errno=%d, %s)",
    "%s: Failed to overwrite %s with %s (errno=%d, %s)"};
constexpr FaultTexts otherFaults{"%s: failed to safely create a temporary file! (errno = %d, %s)",
                                 "%s: failed to align ownership of \"%s\"! (errno = %d, %s)",
                                 "%s: failed to align permissions of \"%s\"! (errno = %d, %s)",
                                 "%s: failed to rename \"%s\" to \"%s\"! (errno = %d, %s)"};

bool aaNetCreateFile(const char* folder, const char* name, std::string_view text, const AaFileRights& rights,
                     const FaultTexts& faults)
{
    // Outside /etc itself, a file has the name of its user, which the log must mark.
    const auto shown = [&](const char* end) {
        return aaFormat(strcmp(folder, etc) == 0 ? "%s%s%s" : "<QOXMCU_40>%s%s%s</QOXMCU_40>", folder, name,
                        end);
    };
    const std::string path = shown(""), fresh = shown("+");
    const AaDescriptor place = aaOpenFolder(folder);
    const AaReplaceFault fault = place ? aaReplaceFile(place, name, text, rights) : AaReplaceFault::Create;
    const int error = errno;
    switch (fault) {
    case AaReplaceFault::None:
        print.dbg("%s: File <QOXMCU_40>%s%s</QOXMCU_40> created, wrote %zu characters", __func__, folder,
                  name, text.size());
        return true;
    case AaReplaceFault::Create:
        print.err(faults.create, __func__, error, strerror(error));
        break;
    case AaReplaceFault::Write:
        print.err("%s: failed to write %s! (errno = %d, %s)", __func__, fresh.c_str(), error,
                  strerror(error));
        break;
    case AaReplaceFault::Owner:
    case AaReplaceFault::Mode:
        print.err(fault == AaReplaceFault::Owner ? faults.owner : faults.mode, __func__, fresh.c_str(), error,
                  strerror(error));
        break;
    case AaReplaceFault::Rename:
        const bool namesNewFirst = &faults == &otherFaults;
        print.err(faults.rename, __func__, (namesNewFirst ? fresh : path).c_str(),
                  (namesNewFirst ? path : fresh).c_str(), error, strerror(error));
    }
    return false;
}

bool EtcFile::add(const char* user, const std::string& line) const
{
    // Only the chroot list may be created: a new passwd file with a single line would lock out all other
    // users.
    const bool isNew = !afterAdd && access((etc + std::string(name)).c_str(), F_OK) != 0 && errno == ENOENT;
    const std::optional<Rest> rest = isNew ? Rest{} : readWithout(*this, user);
    return rest &&
           aaNetCreateFile(etc, name, rest->lines + line + "\n", afterAdd.value_or(rest->rights), addFaults);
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
