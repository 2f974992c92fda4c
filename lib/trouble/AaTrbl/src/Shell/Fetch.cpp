// Copies an offered file to the collector.
#include "AaFileHelpers.h"
#include "AaFileSicFtp.h"
#include "AaFileTftp.h"
#include "AaNativePath.h"
#include "AaWire.h"
#include "AaZip.h"
#include "Collection.h"
#include <unistd.h>
#include <vector>
#include <zlib.h>

namespace aaTrbl {

namespace {
// Reads source in chunks of up to 16384 bytes and hands each to write, until a read returns 0. A
// file of 40000 bytes typically gives 16384, 16384 and 7232; an empty one succeeds without a call
// of write. If write returns false, the rest isn't read.
template <class Write>
bool pour(SAaFileStream* source, Write write)
{
    std::vector<u8> chunk(16384);
    while (const size_t length = AaFileRead(chunk.data(), 1, chunk.size(), source))
        if (!write(chunk.data(), length))
            return false;
    // A read returns 0 at the end of the file and after an error alike. Without this check, a file
    // that can be read only in part would pass as whole.
    return !aaFileHasFailed(source);
}

bool copy(const AaShellLines& say, const char* from, const char* to)
{
    say("Copy file '%s' to '%s'", from, to);
    const AaFileStream source(aaFileIsSpecial(from) ? nullptr : AaFileOpen(from, "r"));
    // Mode "w" creates or empties the target, so it must not be opened before the source is known
    // to be readable.
    AaFileStream target(source ? AaFileOpen(to, "w") : nullptr);
    if (!target) {
        say("Error in opening %s file", source ? to : from);
        return false;
    }
    const bool isWhole = pour(source.get(), [&](const u8* data, size_t length) {
        return AaFileWrite(data, 1, length, target.get()) == length;
    });
    // Closing writes out buffered data, so a full volume may show only here. The close stands
    // first in the condition because it must also happen after a failed copy, before the file is
    // removed. release() keeps the destructor from closing the stream again.
    if (AaFileClose(target.release()) == 0 && isWhole)
        return true;
    say("Error in writing to %s file", to);
    AaFileRemove(to);
    return false;
}

bool download(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node, const char* from,
              const char* to)
{
    // TFTP needs an address, and one address can stand for one node only. With several nodes, the
    // node's id selects the source.
    const bool byTftp = options.nodes == CollectionOptions::Nodes::One && options.tftpAddress;
    if (byTftp)
        say("Download file '%s' from node 0x%X (%s)", from, node, options.tftpAddress);
    else
        say("Download file '%s' from node 0x%X", from, node);
    if (byTftp ? AaFileTftpGet(options.tftpAddress, from, to) == 0 : AaFileSicFtpGet(node, from, to) == 0)
        return true;
    say("File '%s' download failed from node 0x%X", from, node);
    return false;
}

bool addMember(const AaShellLines& say, zipFile zip, const char* member, SAaFileStream* source)
{
    if (AaZipOpenNewFileInZip(zip, member, AAZIP_DEFLATED, Z_DEFAULT_COMPRESSION) != 0) {
        say("Error in opening %s in zipfile", member);
        return false;
    }
    // The length fits in a u32, because pour passes at most 16384 bytes. A failed write doesn't
    // return yet: the open member must be closed before the caller closes the archive.
    const bool isWritten =
        pour(source, [&](const u8* data, size_t length) { return AaZipWrite(zip, data, u32(length)) == 0; });
    if (!isWritten)
        say("Error in writing %s in the zipfile", member);
    if (AaZipCloseFileInZip(zip) == 0)
        return isWritten;
    say("error in closing %s in the zipfile", member);
    return false;
}

// Saves the archive's list of members, which a new member overwrites. If the volume is full, it restores the
// list; otherwise all members would be lost.
class ArchiveList {
public:
    // Construct this before the archive is opened for adding. If an existing archive can't be
    // read, list_ stays empty and the object converts to false.
    explicit ArchiveList(const char* zipPath) : path_(zipPath), isNew_(!AaFileExists(zipPath))
    {
        constexpr i64 endSize = 22, offsetInEnd = 16; // without a comment at the end
        const AaFileStream file(isNew_ ? nullptr : AaFileOpen(zipPath, "r"));
        u8 end[endSize];
        if (!file || AaFileSeek(file.get(), -endSize, AAFILE_SEEK_END) != 0 ||
            AaFileRead(end, 1, endSize, file.get()) != endSize)
            return;
        // Bytes 16 to 19 of a ZIP file's end record hold the position of the list. In an archive
        // of 1000 bytes with the list at 900, list_ gets the last 100 bytes, including the end
        // record.
        begin_ = aaLittle(aaLoad<u32>(end + offsetInEnd));
        // A position beyond the end of the file gives size 0, which counts as unreadable.
        list_.resize(size_t(std::max<i64>(AaFileGetSize(file.get()) - begin_, 0)));
        if (AaFileSeek(file.get(), begin_, AAFILE_SEEK_SET) != 0 ||
            AaFileRead(list_.data(), 1, list_.size(), file.get()) != list_.size())
            list_.clear();
    }
    bool isNew() const { return isNew_; }
    explicit operator bool() const { return isNew_ || !list_.empty(); }
    // Call this only after the archive has been closed, or the closing would write over the
    // restored list.
    void restore() const
    {
        if (isNew_) {
            AaFileRemove(path_);
            return;
        }
        // In the example, the file is set back to 900 + 100 = 1000 bytes, which drops whatever was
        // appended. "r+" then writes the list in place and keeps the members before it.
        const bool isShort = truncate(aaNativePath(path_).c_str(), begin_ + i64(list_.size())) == 0;
        const AaFileStream file(isShort ? AaFileOpen(path_, "r+") : nullptr);
        if (file && AaFileSeek(file.get(), begin_, AAFILE_SEEK_SET) == 0)
            AaFileWrite(list_.data(), 1, list_.size(), file.get());
    }

private:
    const char* const path_;
    const bool isNew_;
    i64 begin_ = 0;
    std::vector<u8> list_;
};

bool addToZip(const AaShellLines& say, const char* path, const char* member, const char* zipPath)
{
    say("Add file '%s' to zip '%s'", path, zipPath);
    const AaFileStream source(aaFileIsSpecial(path) ? nullptr : AaFileOpen(path, "r"));
    if (!source) {
        say("Error in opening %s for reading", path);
        return false;
    }
    const AaCancelGuard cancel; // an archive that isn't closed can't be read
    const ArchiveList before(zipPath);
    // An existing archive whose list could not be saved isn't opened at all, since a failure could
    // not be undone.
    const zipFile zip = before ? AaZipOpen(zipPath, before.isNew() ? AAZIP_CREATE : AAZIP_ADD) : nullptr;
    if (!zip) {
        say("Error in opening zip %s file", zipPath);
        return false;
    }
    // The two initialisers run in this order, so the archive is closed after its member, even if
    // adding failed.
    const bool isAdded = addMember(say, zip, member, source.get()), isClosed = AaZipClose(zip) == 0;
    if (!isClosed)
        say("error in closing %s", zipPath);
    if (!isAdded || !isClosed)
        before.restore();
    return isAdded && isClosed;
}
} // namespace

// Returns the path where the file can now be found: the archive, a separate local file, or an
// empty string on failure. If the archive doesn't take a file of the own node, the file is copied
// to /ram/ instead.
std::string fetchFile(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node,
                      const std::string& localName, const std::string& physicalName)
{
    const char *const from = physicalName.c_str(), *const member = localName.c_str();
    const bool isOwnNode = node == AaSysComGetOwnNid();
    if (isOwnNode && options.zipPath && addToZip(say, from, member, options.zipPath))
        return options.zipPath;
    // Put another node's file next to the archive first, where there must be room for it anyway.
    const std::string_view zipPath = isOwnNode || !options.zipPath ? "/ram/" : options.zipPath;
    // "/tmp/a.zip" and "log.txt" give "/tmp/log.txt". Without a slash, rfind gives npos, npos + 1
    // is 0, and the name stays relative.
    const std::string local = std::string(zipPath.substr(0, zipPath.rfind('/') + 1)) + localName;
    const char* const to = local.c_str();
    // This must come before the removal below, which would otherwise delete the source itself.
    if (isOwnNode && aaFileIsSameFile(from, to))
        return local;
    if (AaFileExists(to))
        AaFileRemove(to); // left by an earlier run; a download doesn't replace files
    if (!(isOwnNode ? copy(say, from, to) : download(options, say, node, from, to)))
        return {};
    // Keep files that aren't in the archive: the server deletes its own, and a crash dump exists only once.
    if (isOwnNode || !options.zipPath || !addToZip(say, to, member, options.zipPath))
        return local;
    AaFileRemove(to);
    return options.zipPath;
}

} // namespace aaTrbl
