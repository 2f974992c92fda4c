// Bringing an offered file to the collector.
#include "AaFileHelpers.h"
#include "AaFileSicFtp.h"
#include "AaFileTftp.h"
#include "AaFormat.h"
#include "AaPortableName.h"
#include "AaZip.h"
#include "Collection.h"
#include <vector>
#include <zlib.h>

namespace aaTrbl {

namespace {
constexpr std::string_view localFolder = "/ram/";

template <class Write>
bool pour(SAaFileStream* source, Write write)
{
    std::vector<u8> chunk(16384);
    while (const size_t length = AaFileRead(chunk.data(), 1, chunk.size(), source))
        if (!write(chunk.data(), length))
            return false;
    return !aaFileHasFailed(source);
}

bool copy(const AaShellLines& say, const char* from, const char* to)
{
    say("Copy file '%s' to '%s'", from, to);
    const AaFileStream source(aaFileIsSpecial(from) ? nullptr : AaFileOpen(from, "r"));
    AaFileStream target(source ? AaFileOpen(to, "w") : nullptr);
    if (!target) {
        say("Error in opening %s file", source ? to : from);
        return false;
    }
    const bool isWhole = pour(source.get(), [&](const u8* data, size_t length) {
        return AaFileWrite(data, 1, length, target.get()) == length;
    });
    if (AaFileClose(target.release()) == 0 && isWhole)
        return true;
    say("Error in writing to %s file", to);
    AaFileRemove(to);
    return false;
}

bool download(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node, const char* from,
              const char* to)
{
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
    const bool isWritten =
        pour(source, [&](const u8* data, size_t length) { return AaZipWrite(zip, data, u32(length)) == 0; });
    if (!isWritten)
        say("Error in writing %s in the zipfile", member);
    if (AaZipCloseFileInZip(zip) == 0)
        return isWritten;
    say("error in closing %s in the zipfile", member);
    return false;
}

bool addToZip(const AaShellLines& say, const char* path, const char* zipPath)
{
    say("Add file '%s' to zip '%s'", path, zipPath);
    const AaFileStream source(AaFileOpen(path, "r"));
    if (!source) {
        say("Error in opening %s for reading", path);
        return false;
    }
    const AaCancelGuard cancel; // an archive that is not closed cannot be read
    const zipFile zip = AaZipOpen(zipPath, AaFileExists(zipPath) ? AAZIP_ADD : AAZIP_CREATE);
    if (!zip) {
        say("Error in opening zip %s file", zipPath);
        return false;
    }
    const bool isAdded = addMember(say, zip, path + localFolder.size(), source.get());
    if (AaZipClose(zip) == 0)
        return isAdded;
    say("error in closing %s", zipPath);
    return false;
}
} // namespace

void fetchFile(const CollectionOptions& options, const AaShellLines& say, TAaSysComNid node,
               const std::string& logicalName, const std::string& physicalName)
{
    const std::string local =
        aaFormat("%s%X_%s", localFolder.data(), node, aaPortableName(logicalName).c_str())
            .substr(0, AATRBL_NAME_SIZE - 1);
    const char *const from = physicalName.c_str(), *const to = local.c_str();
    const bool isOwnNode = node == AaSysComGetOwnNid();
    const bool isInPlace = isOwnNode && aaFileIsSameFile(from, to);
    if (!isInPlace) {
        if (AaFileExists(to))
            AaFileRemove(to); // of an earlier run: a download replaces nothing
        if (!(isOwnNode ? copy(say, from, to) : download(options, say, node, from, to)))
            return;
    }
    // The server deletes its file next, and a crash dump comes only once: what is in no archive stays here.
    if (options.zipPath && addToZip(say, to, options.zipPath) && !isInPlace)
        AaFileRemove(to);
}

} // namespace aaTrbl
