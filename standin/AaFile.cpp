// Files on volumes until the file service is there: each volume is the folder that its "sys.fs.*.path" tag
// names.
#include "AaFile.h"
#include "AaConfigTag.h"
#include "AaFileTar.h"
#include "AaMem.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

#define WEAK __attribute__((weak))

namespace {

namespace fs = std::filesystem;

struct Volume {
    std::string_view prefix;
    const char* tag;
    const char* fallback;
};
constexpr Volume volumes[] = {
    {"/ram/", "sys.fs.temp.path", "./"}, {"/rom/", "sys.fs.persistent.path", "./rom/"},
    {"/ffs/", "sys.fs.ffs.path", ""},    {"/ffs1/", "sys.fs.ffs1.path", ""},
    {"/ffs2/", "sys.fs.ffs2.path", ""},  {"/ffs3/", "sys.fs.ffs3.path", ""},
    {"/ffs4/", "sys.fs.ffs4.path", ""},  {"/rpram/", "sys.fs.rpram.path", ""},
    {"/logs/", "sys.fs.logs.path", ""},  {"/raml/", "sys.fs.raml.path", ""},
    {"/stb/", "sys.fs.stb.path", ""},    {"/pns/", "sys.fs.pns.path", ""},
};

// The native path; empty for an unknown or unmounted volume.
std::string native(std::string_view path) {
    const Volume* volume = volumes;
    if (path.starts_with('/')) {
        volume = std::find_if(std::begin(volumes), std::end(volumes),
                              [&](const Volume& v) { return path.starts_with(v.prefix); });
        if (volume == std::end(volumes))
            return {};
        path.remove_prefix(volume->prefix.size());
    }
    void* value = nullptr;
    u32 length = 0;
    std::string root = volume->fallback;
    if (AaConfigTagGet(volume->tag, &value, &length) == EAaConfigRet_Ok) {
        root.assign(static_cast<char*>(value), strnlen(static_cast<char*>(value), length));
        AaMemUnRef(&value);
    }
    if (root.empty() || path.empty())
        return root;
    return (root.ends_with('/') ? root : root + "/") + std::string(path);
}

std::string native(const char* path) {
    return path ? native(std::string_view(path)) : std::string();
}

FILE* file(SAaFileStream* stream) {
    return reinterpret_cast<FILE*>(stream);
}

char* text(const std::string& value) {
    auto* copy = static_cast<char*>(AaMemAlloc(0, u32(value.size() + 1)));
    if (copy)
        std::memcpy(copy, value.c_str(), value.size() + 1);
    return copy;
}

EAaFileRet result(const std::error_code& error) {
    switch (error.value()) {
    case 0:
        return EAaFileRet_Ok;
    case EEXIST:
        return EAaFileRet_AlreadyExists;
    case ENOENT:
        return EAaFileRet_NotFound;
    default:
        return EAaFileRet_Error;
    }
}

} // namespace

WEAK SAaFileStream* AaFileOpenErrno(const char* path, const char* mode, int* error) {
    const std::string name = native(path);
    errno = ENOENT;
    FILE* stream = name.empty() ? nullptr : std::fopen(name.c_str(), (std::string(mode) + "e").c_str());
    if (error)
        *error = stream ? 0 : errno;
    return reinterpret_cast<SAaFileStream*>(stream);
}
WEAK SAaFileStream* AaFileOpen(const char* path, const char* mode) {
    return AaFileOpenErrno(path, mode, nullptr);
}
WEAK int AaFileClose(SAaFileStream* stream) {
    if (!stream)
        return -1;
    const bool lost = std::fflush(file(stream)) || std::ferror(file(stream)) || fsync(fileno(file(stream)));
    return std::fclose(file(stream)) || lost ? -1 : 0;
}
WEAK size_t AaFileRead(void* buffer, size_t size, size_t count, SAaFileStream* stream) {
    return stream ? std::fread(buffer, size, count, file(stream)) : 0;
}
WEAK size_t AaFileWrite(const void* buffer, size_t size, size_t count, SAaFileStream* stream) {
    return stream ? std::fwrite(buffer, size, count, file(stream)) : 0;
}
WEAK char* AaFileReadLine(char* buffer, size_t size, SAaFileStream* stream) {
    return stream ? std::fgets(buffer, int(size), file(stream)) : nullptr;
}
WEAK int AaFileSeek(SAaFileStream* stream, i64 offset, int origin) {
    constexpr int origins[] = {SEEK_CUR, SEEK_END, SEEK_SET};
    return stream ? std::fseek(file(stream), offset, origins[origin]) : -1;
}
WEAK i64 AaFileTell(SAaFileStream* stream) {
    return stream ? std::ftell(file(stream)) : -1;
}
WEAK int AaFileFlush(SAaFileStream* stream) {
    return stream ? std::fflush(file(stream)) : -1;
}
WEAK int AaFileSync(SAaFileStream* stream) {
    return stream && !std::fflush(file(stream)) ? fsync(fileno(file(stream))) : -1;
}
WEAK i64 AaFileGetSize(SAaFileStream* stream) {
    struct stat status;
    return stream && !std::fflush(file(stream)) && !fstat(fileno(file(stream)), &status) ? i64(status.st_size)
                                                                                         : -1;
}
WEAK i64 AaFileGetSizeOf(const char* path) {
    struct stat status;
    return stat(native(path).c_str(), &status) ? -1 : i64(status.st_size);
}
WEAK int AaFileFlushAll(void) {
    return std::fflush(nullptr);
}
WEAK int AaFileSyncAll(void) {
    return std::fflush(nullptr);
}

WEAK char* AaFileGetAbsPath(const char* path) {
    const std::string name = native(path);
    return name.empty() ? nullptr : text(name);
}
WEAK bool AaFileExists(const char* path) {
    std::error_code error;
    const auto status = fs::status(native(path), error);
    return fs::exists(status) && !fs::is_directory(status);
}
WEAK bool AaFileDirExists(const char* path) {
    std::error_code error;
    return fs::is_directory(native(path), error);
}
WEAK EAaFileRet AaFileCreateDir(const char* path) {
    return mkdir(native(path).c_str(), 0775) ? result({errno, std::generic_category()}) : EAaFileRet_Ok;
}
WEAK EAaFileRet AaFileRemoveDir(const char* path) {
    const std::string name = native(path);
    std::error_code error;
    if (!name.empty())
        fs::remove_all(name, error);
    return name.empty() ? EAaFileRet_Error : result(error);
}
WEAK EAaFileRet AaFileRemove(const char* path) {
    return unlink(native(path).c_str()) ? EAaFileRet_Error : EAaFileRet_Ok;
}
WEAK EAaFileRet AaFileRename(const char* source, const char* destination) {
    return std::rename(native(source).c_str(), native(destination).c_str())
               ? result({errno, std::generic_category()})
               : EAaFileRet_Ok;
}

WEAK EAaFileRet AaFileListDir(SAaFileDirNode*** array, u32* count, const char* path, u32) {
    *array = nullptr;
    *count = 0;
    std::error_code error;
    std::string folder(path);
    if (!folder.ends_with('/'))
        folder += '/';
    for (const auto& entry : fs::directory_iterator(native(folder), error)) {
        struct stat status;
        if (stat(entry.path().c_str(), &status))
            continue;
        auto* node = new SAaFileDirNode{};
        node->path = text(folder + entry.path().filename().string() + (S_ISDIR(status.st_mode) ? "/" : ""));
        node->name = node->path + folder.size();
        node->stat = {status.st_mode, u32(status.st_nlink), status.st_uid,
                      status.st_gid,  u64(status.st_size),  status.st_mtime};
        *array = static_cast<SAaFileDirNode**>(std::realloc(*array, (*count + 2) * sizeof node));
        (*array)[(*count)++] = node;
        (*array)[*count] = nullptr;
    }
    return result(error);
}
WEAK EAaFileRet AaFileListDirExt(SAaFileDirNode*** array, u32* count, const char* path, u32 recursive) {
    return AaFileListDir(array, count, path, recursive);
}
WEAK void AaFileFreeListDirArray(SAaFileDirNode*** array) {
    for (SAaFileDirNode** node = *array; node && *node; ++node) {
        AaMemUnRef(&(*node)->path);
        delete *node;
    }
    std::free(*array);
    *array = nullptr;
}

WEAK int AaFileCeStartup(void) {
    return 0;
}
WEAK int AaFileEeStartup(void) {
    return 0;
}
WEAK int AaFileListenerEeInit(void) {
    return 0;
}
WEAK int AaFileListenerEeUninit(void) {
    return 0;
}
WEAK void AaFileFinalizeEeStartup(void) {}
WEAK void AaFileAddShellCommands(void) {}
WEAK i32 AaFileTarItemArray(const char*, const char* const*, u32, const char*) {
    return -1;
}
