// Unpacks tar archives. tar itself unpacks no member outside the destination through "..", a leading "/" or a
// link of the same archive. But it follows links that are already there. So if the destination contains
// links, the archive is listed and checked first, which needs GNU tar. Otherwise, any tar will do.
#include "AaDescriptor.h"
#include "AaFileEnclosure.h"
#include "AaFileHelpers.h"
#include "AaFileTar.h"
#include "AaFileWriteLock.h"
#include "Command.h"
#include <fcntl.h>
#include <filesystem>
#include <set>
#include <unistd.h>

namespace {

// Opens the file just to learn whether it can be read, or how large it is. tar gets the path or a
// descriptor of its own, so callers close this stream before tar starts. An empty stream is the
// failure, and the message is printed here.
AaFileStream openInput(const char* function, const char* what, const char* path)
{
    // A special path is not opened at all and then fails like a file that could not be opened.
    AaFileStream stream(aaFileIsSpecial(path) ? nullptr : AaFileOpen(path, "r"));
    if (!stream)
        print.err("%s(): Could not open %s \"%s\" in read mode!", function, what, path);
    return stream;
}

// A null destination is a valid choice, the root directory, while an empty string is refused with
// a message.
bool isNamedOrAbsent(const char* function, const char* destination)
{
    return !destination || *destination || refuseTarCall(function, "Given destination path is empty!");
}

// Null passes without a test, because it stands for the root directory.
bool destinationExists(const char* function, const char* destination)
{
    if (!destination || AaFileDirExists(destination))
        return true;
    return print.fail(false, "%s(): destination directory \"%s\" does not exist!", function, destination);
}

// Removes the next quoted text from the line and returns it unquoted.
std::string takeName(std::string_view& line)
{
    // The two texts are parallel: the letter at an index is written for the character at the same
    // index. For example, "n" is at index 3 of letters, and the line feed is at index 3 of
    // meanings.
    static constexpr std::string_view letters = "abfnrtv", meanings = "\a\b\f\n\r\t\v";
    std::string name;
    // Starts behind the opening quote. Without a quote, find() returns npos, so the minimum is
    // size - 1 and at becomes size. The loop is then skipped and the name stays empty.
    size_t at = std::min(line.find('"'), line.size() - 1) + 1;
    for (; at < line.size() && line[at] != '"'; ++at) {
        // A backslash that ends the line has nothing to escape and is kept as it is.
        if (line[at] != '\\' || at + 1 == line.size()) {
            name += line[at];
        } else if (const char c = line[++at]; c >= '0' && c <= '7') {
            // Takes at most three octal digits for a byte. For example, \303\244 becomes the two
            // bytes 0xC3 and 0xA4. If digits reach to the end of the line, npos - at is large and
            // the limit of three applies.
            const size_t digits = std::min<size_t>(3, line.find_first_not_of("01234567", at) - at);
            name += char(std::stoi(std::string(line.substr(at, digits)), nullptr, 8));
            // The loop itself steps over the last digit.
            at += digits - 1;
        } else {
            // Characters without a special meaning, such as an escaped quote or backslash, stand
            // for themselves.
            const size_t letter = letters.find(c);
            name += letter == letters.npos ? c : meanings[letter];
        }
    }
    // The closing quote goes too, so that the next call finds the next name. From "a" -> "b" the
    // first call leaves -> "b", and the second returns b. The minimum covers a quote that is never
    // closed.
    line.remove_prefix(std::min(at + 1, line.size()));
    return name;
}

using Link = std::pair<std::string, std::string>; // place and target

// Calls take for each link below the folder. Returns true if there are links, and if a folder could not be
// read. Opens one folder at a time, because archives may nest more folders than this process can open.
bool visitLinks(const std::string& folder, auto take)
{
    // The root directory is not walked: take isn't called, and the result is the same as for a
    // folder without links.
    if (folder == "/")
        return false;
    bool hasLink = false;
    for (std::vector unvisited{folder}; !unvisited.empty();) {
        // unread tells that a folder could not be listed, which counts in the result. gone takes
        // errors of single entries, for example if one vanishes meanwhile, and is ignored.
        std::error_code unread, gone;
        // The iterator must be made before pop_back(), which destroys the path it is made from. It
        // closes its folder at the end of each round, so found subfolders wait as paths and not as
        // open folders.
        std::filesystem::directory_iterator entry(unvisited.back(), unread);
        unvisited.pop_back();
        for (; !unread && entry != end(entry); entry.increment(unread))
            if (entry->is_symlink(gone)) {
                // Links are tested first because is_directory() follows them. In the other order,
                // a link to a folder would be entered instead of reported, and the walk could
                // leave the folder.
                hasLink = true;
                take(Link(entry->path(), read_symlink(entry->path(), gone)));
            } else if (entry->is_directory(gone)) {
                unvisited.push_back(entry->path());
            }
        // An unread folder may hide links, so it counts as one and makes unpack() check the
        // archive.
        hasLink |= bool(unread);
    }
    return hasLink;
}

// Returns whether all members may be unpacked. AaFileEnclosure has the rule.
bool staysInside(const char* archive, int input, bool gzip, const std::string& folder)
{
    AaFileEnclosure enclosure(folder);
    bool isGood = true;
    // Judges one line of the verbose listing. After the first refusal, the remaining lines are
    // passed over, so there is one message per archive.
    const auto judge = [&](std::string_view line) {
        // The listing begins with the type of the member: "h" is a hard link and "l" a symbolic
        // link. Both show a second quoted name, the target.
        const char type = line[0];
        const std::string name = takeName(line);
        const auto add = [&] {
            // The name has already been taken from the line, so takeName() now returns the target.
            // This must not run before the name is taken.
            return type == 'h'   ? enclosure.addHardLink(name, takeName(line))
                   : type == 'l' ? enclosure.add(name, takeName(line))
                                 : enclosure.add(name);
        };
        // A line without its line feed was cut off, so its names may be incomplete, and the member
        // is refused.
        if (!isGood || (line.ends_with('\n') && add()))
            return;
        isGood = false;
        print.err("%s(): member \"%s\" of \"%s\" would lie outside of \"%s\"!", "execTarExtractCmd",
                  name.c_str(), archive, folder.c_str());
    };
    // Numeric owners keep user and group names out of the line, so the first quote is the one of
    // the member name. The C quoting style puts the names in quotes and escapes line feeds, so
    // that a member stays on one line.
    const TarCommand list{"execTarExtractCmd",
                          {"tar", "--numeric-owner", "--quoting-style=c", gzip ? "-tvzf" : "-tvf", archive},
                          input,
                          judge};
    // The verdict counts only if tar listed the archive successfully. removeReplaced() is called
    // after all members were accepted, and its failure also refuses the archive.
    if (list.run())
        return isGood && enclosure.removeReplaced();
    // GNU tar answers --version with status 0. If this fails as well, the listing probably failed
    // because of its options, and the message names the requirement.
    if (TarCommand{"execTarExtractCmd", {"tar", "--version"}}.status() != 0)
        print.err("%s(): \"%s\" has links, so unpacking into it needs GNU tar!", "execTarExtractCmd",
                  folder.c_str());
    return false;
}

// Unpacks an archive. archive is a path, or "-" for the input from the offset on.
bool unpack(const char* function, const std::string& archive, int input, u32 offset, bool gzip,
            const std::string& folder)
{
    // Lives until the function returns, so the lock on the folder covers the check, the unpacking
    // and the marking of links.
    const AaFileUnpacking alone(folder);
    const TarCommand command{
        function, {"tar", gzip ? "-xzf" : "-xf", archive, "-C", folder}, input, nullptr, alone.descriptor()};
    // A negative input means that the archive is given by path and there is nothing to seek.
    // Otherwise the position must be set before each run of tar, because listing the archive moves
    // it.
    const auto isAtOffset = [&] { return input < 0 || lseek(input, offset, SEEK_SET) == off_t(offset); };
    std::set<Link> own; // links that were made on the node
    const auto note = [&](const Link& link) {
        if (!aaFileIsLinkOfArchive(link.first))
            own.insert(link);
    };
    // visitLinks() stands first because it also fills own, which the marking below needs. The
    // archive is listed only if it returns true.
    if (visitLinks(folder, note) && !(isAtOffset() && staysInside(archive.c_str(), input, gzip, folder)))
        return false;
    // The result is kept until the links are marked, since a tar that fails halfway may already
    // have made some.
    const bool isUnpacked = isAtOffset() && command.run();
    // Place and target are compared together. If a noted link "a" pointed to "x" and now points to
    // "y", the archive replaced it, and it is marked.
    visitLinks(folder, [&](const Link& link) {
        if (!own.contains(link))
            aaFileMarkLinkOfArchive(link.first);
    });
    return isUnpacked;
}

bool execTarExtractCmd(const char* archive, bool gzip, const char* destination)
{
    const std::string file = tarPath(__func__, "archive ", archive);
    const std::string folder = tarPath(__func__, "destination directory ", destination);
    if (file.empty() || folder.empty())
        return false;
    // Without this test, tar would also unpack a compressed archive.
    const TarCommand test{__func__, {"gzip", "-t", file}};
    // Success of gzip is the failure here: the file is compressed although a plain archive was
    // asked for.
    if (!gzip && test.status() == 0)
        return test.fail(EXIT_FAILURE);
    return unpack(__func__, file, -1, 0, gzip, folder);
}

// Does the work of both functions that unpack a whole file. function is the name of the public
// one, for the messages. The arguments are checked before the file system is touched, and tar runs
// last.
i32 extract(const char* function, const char* archive, const char* destination, bool gzip)
{
    if (isEmpty(archive)) {
        refuseTarCall(function, "Given tar archive path is NULL or empty!");
        return -1;
    }
    if (!isNamedOrAbsent(function, destination))
        return -1;
    print.dbg(destination
                  ? "%s() [ENTRY]: archivePath = \"%s\", destDirPath = \"%s\""
                  : "%s() [ENTRY]: archivePath = \"%s\", destDirPath = %s (extraction to root directory)",
              function, archive, destination ? destination : "GLO_NULL");
    // The stream is a temporary that is closed at the end of this statement, before tar opens the
    // archive.
    bool good = openInput(function, "archive", archive) && destinationExists(function, destination);
    if (good && !execTarExtractCmd(archive, gzip, destination)) {
        print.err("%s(): extracting %s archive %s failed!", function, gzip ? "tgz" : "tar", archive);
        good = false;
    }
    return conclude(function, good);
}

// The file is the input of tar, which begins to read at the offset.
bool execTarOffsetExtractCmd(const char* path, bool gzip, u32 offset, const char* destination)
{
    const std::string file = tarPath(__func__, "input file ", path);
    const std::string folder = tarPath(__func__, "destination directory ", destination);
    if (file.empty() || folder.empty())
        return false;
    // Declared before the descriptor, so it is destroyed after it.
    const AaCancelGuard whole;
    const AaDescriptor input(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    // With "-", tar reads the archive from its input, which is this descriptor.
    return input && unpack(__func__, "-", input.get(), offset, gzip, folder);
}

// Checks the file, the offset and the destination, in this order, and then runs tar. Each failure
// prints its own message.
bool extractFrom(const char* function, const char* path, const char* destination, u32 offset, bool gzip)
{
    AaFileStream stream = openInput(function, "input file", path);
    if (!stream)
        return false;
    const i64 size = AaFileGetSize(stream.get());
    stream.reset();
    if (size < 0)
        return print.fail(false, "%s(): AaFileGetSize() cannot determine file size of source file \"%s\"",
                          function, path);
    // The offset is widened to i64 for the comparison. With 512 bytes, offset 511 passes and 512
    // is refused, and an empty file has no valid offset. In the message, size fits into u32
    // because it is at most the offset.
    if (offset >= size)
        return print.fail(false, "%s(): Provided offset is >= than the source file size! (%u >= %u)",
                          function, offset, u32(size));
    if (!destinationExists(function, destination))
        return false;
    if (execTarOffsetExtractCmd(path, gzip, offset, destination))
        return true;
    return print.fail(
        false,
        "%s(): Failed to extract contained archive! inputFilePath=\"%s\", filesize=%ld, offset=%u, "
        "destDirPath=\"%s\"",
        function, path, long(size), offset, shown(destination));
}

// Shared by the two public functions for archives that begin inside a file. They differ in gzip
// alone.
i32 aaFileTarExtractOffset(const char* path, const char* destination, u32 offset, bool gzip)
{
    print.dbg("%s() [ENTRY]", __func__);
    if (isEmpty(path)) {
        refuseTarCall(__func__, "Given input file path is NULL or empty!");
        return -1;
    }
    if (!isNamedOrAbsent(__func__, destination))
        return -1;
    // Both formats take the same arguments in the same order. Only the quotes around the
    // destination and the remark differ.
    print.dbg(destination ? "%s(): inFilePath=\"%s\", destDirPath=\"%s\", offset=%u, gzipFlag=%s"
                          : "%s(): inFilePath=\"%s\", destDirPath=%s (extraction to root directory), "
                            "offset=%u, gzipFlag=%s",
              __func__, path, destination ? destination : "GLO_NULL", offset, truth(gzip));
    return conclude(__func__, extractFrom(__func__, path, destination, offset, gzip));
}

} // namespace

i32 AaFileTarExtract(const char* archive, const char* destination)
{
    return extract(__func__, archive, destination, false);
}

i32 AaFileTarGzipExtract(const char* archive, const char* destination)
{
    return extract(__func__, archive, destination, true);
}

i32 AaFileTarExtractOffset(const char* path, const char* destination, u32 offset)
{
    return aaFileTarExtractOffset(path, destination, offset, false);
}

i32 AaFileTarGzipExtractOffset(const char* path, const char* destination, u32 offset)
{
    return aaFileTarExtractOffset(path, destination, offset, true);
}
