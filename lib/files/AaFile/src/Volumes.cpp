/*
 * Translates paths of the form "/ram/file" into paths of the host's file system.
 * aaFileParsePrefix() does the main step: it finds the volume by prefix, or takes the configured
 * default, and fills an AaFilePlace with the volume, its mount path and the rest of the path. The
 * aaFileCheck functions wrap it with messages and error codes, each adding a test to the one
 * before. AaFilePlace::nativePath() then joins mount path and rest into newly allocated text.
 */
#include "AaFileVolumes.h"
#include "AaTagNames.h"
#include "AaFilePrint.h"
#include <algorithm>
#include <cstring>

// The index of a row is its EAaFileVolume value, so the rows must keep the order of that
// enumeration. A value without a row would have a null prefix, which volumeByPrefix() passes to
// strlen(). The prefixes begin and end with '/', which tells "/ffs/" from "/ffs1/".
const SAaFileVolume aaFileVolumes[EAaFileVolume_Invalid] = {
    {"/ram/", aaTagFsTempPath, &aaFileStdioVolumes[EAaFileVolume_Ram]},
    {"/rom/", aaTagFsPersistentPath, &aaFileStdioVolumes[EAaFileVolume_Rom]},
    {"/safe/", "sys.fs.secure.mountpoint", &aaFileSecureVolume},
    {"/ffs/", "sys.fs.ffs.path", &aaFileStdioVolumes[EAaFileVolume_Ffs]},
    {"/ffs1/", "sys.fs.ffs1.path", &aaFileStdioVolumes[EAaFileVolume_Ffs1]},
    {"/ffs2/", "sys.fs.ffs2.path", &aaFileStdioVolumes[EAaFileVolume_Ffs2]},
    {"/ffs3/", "sys.fs.ffs3.path", &aaFileStdioVolumes[EAaFileVolume_Ffs3]},
    {"/ffs4/", "sys.fs.ffs4.path", &aaFileStdioVolumes[EAaFileVolume_Ffs4]},
    {"/rpram/", aaTagFsRpramPath, &aaFileStdioVolumes[EAaFileVolume_Rpram]},
    {"/logs/", "sys.fs.logs.path", &aaFileStdioVolumes[EAaFileVolume_Logs]},
    {"/raml/", aaTagFsRamlPath, &aaFileStdioVolumes[EAaFileVolume_Raml]},
    {"/stb/", "sys.fs.stb.path", &aaFileStdioVolumes[EAaFileVolume_Stb]},
    {"/pns/", "sys.fs.pns.path", &aaFileStdioVolumes[EAaFileVolume_Pns]},
};

// The volume of paths that don't begin with '/'. The parameter numbers the volumes in a different order.
static u32 defaultVolume()
{
    static constexpr u32 parameter = aaRadKey("AaFileDefaultVolume");
    // The index is the value of the parameter. For example, 1 selects Ram and 13 selects Raml,
    // although Raml stands before Stb in the table above.
    static constexpr u32 volumes[] = {EAaFileVolume_Invalid, EAaFileVolume_Ram,  EAaFileVolume_Rom,
                                      EAaFileVolume_Safe,    EAaFileVolume_Ffs,  EAaFileVolume_Ffs1,
                                      EAaFileVolume_Ffs2,    EAaFileVolume_Ffs3, EAaFileVolume_Ffs4,
                                      EAaFileVolume_Rpram,   EAaFileVolume_Logs, EAaFileVolume_Stb,
                                      EAaFileVolume_Pns,     EAaFileVolume_Raml};
    const u32 value = AaConfigRadGetValue(parameter);
    // The value 0 means that no default is set. It yields EAaFileVolume_Invalid without a message
    // here, and aaFileParsePrefix() reports it.
    if (value < std::size(volumes))
        return volumes[value];
    return print.fail(EAaFileVolume_Invalid, "%s(): %u is an invalid setting for R&D tag AaFileDefaultVolume",
                      __func__, value);
}

// Returns the volume whose prefix the path begins with, and moves path behind it. "/ram" counts as "/ram/".
static u32 volumeByPrefix(const char*& path)
{
    // Skips repeated slashes at the start, so "//ram//d" is matched as "/ram//d". The path must
    // not be empty, because the second character is read.
    while (path[1] == '/')
        ++path;
    const size_t length = std::strlen(path);
    for (u32 volume = 0; volume < EAaFileVolume_Invalid; ++volume) {
        const char* prefix = aaFileVolumes[volume].prefix;
        size_t compared = std::strlen(prefix);
        // The path is as long as the prefix without its last slash, so that slash is left out of
        // the comparison. For "/ram", 4 characters are compared instead of 5. A longer path such
        // as "/ramx/a" still has to match the slash and fails.
        if (length == compared - 1)
            --compared;
        if (std::strncmp(path, prefix, compared) == 0) {
            // The rest may be empty, as for "/ram", or begin with further slashes: "/ram//d"
            // leaves "/d".
            path += compared;
            return volume;
        }
    }
    return EAaFileVolume_Invalid;
}

// Returns true only if the volume is known and has a mount path. Otherwise place.volume is
// EAaFileVolume_Invalid. path must not be null. place.relative points into path, so place must not
// outlive that text.
bool aaFileParsePrefix(const char* path, AaFilePlace& place)
{
    place.relative = path;
    if (*path == '/') {
        place.volume = volumeByPrefix(place.relative);
    } else {
        place.volume = defaultVolume();
        if (place.volume == EAaFileVolume_Invalid)
            print.err("%s(): No default volume set when accessing \"%s\"!", __func__, path);
    }
    if (place.volume == EAaFileVolume_Invalid)
        return false;
    // Emptied first, because the volume may have no mount path to read. The test below then sees
    // an empty text and not leftover characters.
    place.mountPath[0] = '\0';
    if (SAaFileMountPath* mountPath = *place.operations().mountPath)
        aaFileMountPathRead(*mountPath, place.mountPath);
    if (place.mountPath[0])
        return true;
    print.wrn("%s(): mount point for volume %s is not set!", __func__, place.prefix());
    // Reset after the message, which still needs the volume for its prefix.
    place.volume = EAaFileVolume_Invalid;
    return false;
}

// EAaFileRet_Ok is zero, so callers can test the result as a condition.
EAaFileRet aaFileCheckPath(const char* function, const char* path, AaFilePlace& place)
{
    if (!path || !*path)
        return print.fail(EAaFileRet_NotFound, "%s(): provided path is NULL or empty!", function);
    if (aaFileParsePrefix(path, place))
        return EAaFileRet_Ok;
    print.wrn("%s(): Invalid volume (unknown or not mounted) contained in path \"%s\"!", function, path);
    return EAaFileRet_NotFound;
}

// The volume is checked first: a path with an unknown volume and an unportable name yields
// EAaFileRet_NotFound.
EAaFileRet aaFileCheckPathPortable(const char* function, const char* path, AaFilePlace& place)
{
    if (const EAaFileRet result = aaFileCheckPath(function, path, place))
        return result;
    if (aaFileCheckPortableName(path))
        return EAaFileRet_Ok;
    return print.fail(EAaFileRet_NotPortable,
                      "%s(): aaFileCheckPortableName() failed for path=\"%s\"! (ret=GLO_FALSE)", function,
                      path);
}

EAaFileRet aaFileCheckGivenPath(const char* function, const char* path, AaFilePlace& place)
{
    const EAaFileRet result = aaFileCheckPathPortable(function, path, place);
    // path may still be null here, so it is printed through shown().
    if (result)
        print.err("%s(): Provided path \"%s\" is invalid!", function, shown(path));
    return result;
}

bool aaFileCheckPortableName(const char* text)
{
    // Accepts the ASCII characters from '!' to '~' except the listed ones, so "a b" fails because
    // of its space. Bytes from 128 on fail whether char is signed or not. The test against ' '
    // must come before strchr(), which would also find a terminating zero. An empty text passes.
    return std::all_of(text, text + std::strlen(text),
                       [](char c) { return c > ' ' && c < 127 && !std::strchr("\"*:<>?\\|", c); });
}

// Skips backslashes as well as slashes. The result points into the given text.
const char* aaFileSkipSlashes(const char* relative)
{
    return relative + std::strspn(relative, "/\\");
}

AaFileText aaFileJoin(const char* first, const char* second)
{
    // The second size includes the terminating zero, which the second memcpy() brings along. No
    // separator is put between the texts.
    const size_t firstLength = std::strlen(first), secondSize = std::strlen(second) + 1;
    AaFileText text(static_cast<char*>(AaMemAlloc(AAMEM_POOL_BDM, u32(firstLength + secondSize))));
    if (text) {
        std::memcpy(text.get(), first, firstLength);
        std::memcpy(text.get() + firstLength, second, secondSize);
    }
    return text;
}

AaFileText AaFilePlace::nativePath(const char* function) const
{
    AaFileText path = aaFileJoin(mountPath, relative);
    if (!path)
        print.err("%s(): Memory allocation failed for absolute path %s%s", function, mountPath, relative);
    return path;
}

char* AaFileGetAbsPath(const char* path)
{
    AaFilePlace place;
    // release() hands the text to the caller, who has to free it. It comes from the pool
    // AAMEM_POOL_BDM, and it is null if the allocation failed.
    if (aaFileCheckPath(__func__, path, place) == EAaFileRet_Ok)
        return place.nativePath(__func__).release();
    print.wrn("%s(): Invalid volume (unknown or not mounted) contained in path %s!", __func__, shown(path));
    return nullptr;
}

bool AaFileIsValidPathNotation(const char* path)
{
    AaFilePlace place;
    if (!path || !*path) {
        print.wrn("%s: path is %s!", __func__, path ? "an empty string" : "a NULL pointer");
        return false;
    }
    // A known volume that isn't mounted also ends here and makes the notation invalid. A path
    // without a leading '/' passes if the default volume is mounted.
    if (!aaFileParsePrefix(path, place)) {
        print.dbg("%s: path \"%s\" contains unknown volume, assuming POSIX path", __func__, path);
        return false;
    }
    if (!aaFileCheckPortableName(path)) {
        print.dbg("%s: AaFile path \"%s\" contains unsupported characters", __func__, path);
        return false;
    }
    print.dbg("%s: path \"%s\" is expressed in AaFile path notation", __func__, path);
    return true;
}
