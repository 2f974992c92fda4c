// Volumes and paths, for the file service's own parts and back ends.
//
// A call on a volume path takes it apart once, into an AaFilePlace. That copies the mount path, so that the
// whole call works in one folder even when the volume is moved meanwhile.
#pragma once
#include "AaFile.h"
#include "AaFileMountPath.h"
#include "AaMem.h"
#include <memory>

// What a back end supplies for its volume.
struct SAaFileVolumeOperations {
    SAaFileMountPath* const* mountPath;
    int (*ceInit)(); // once per node, in the CE; 0 on success, as the next three. The stop functions may be
                     // missing
    int (*ceUninit)();
    int (*init)(); // once per process
    int (*uninit)();
    // Fills the stream. 0 on failure; *error, which may be missing, then gets the errno of a failed native
    // open.
    int (*open)(const char* mountPath, SAaFileStream* stream, const char* relative, const char* mode,
                u32 attributes, int* error);
    EAaFileRet (*remove)(const char* nativePath);
    EAaFileRet (*rename)(const char* mountPath, const char* source, const char* destination);
    EAaFileRet (*createDir)(const char* nativePath);
    EAaFileRet (*listDir)(SAaFileDirNode*** array, u32* count, const char* prefix, const char* mountPath,
                          const char* relative, bool recursive, bool withAllItems);
    EAaFileRet (*removeDir)(const char* mountPath, const char* prefix, const char* relative);
    u32 streamSize; // of a stream object with what the back end keeps behind it
};

struct SAaFileVolume {
    const char* prefix;
    const char* mountPathTag;
    const SAaFileVolumeOperations* operations;
};
extern const SAaFileVolume aaFileVolumes[EAaFileVolume_Invalid];

// The back ends: the plain volumes, by volume, and the encrypted one.
extern const SAaFileVolumeOperations aaFileStdioVolumes[EAaFileVolume_Invalid];
extern const SAaFileVolumeOperations aaFileSecureVolume;
// Where the plain volumes lie, for those that have been started in this process.
extern SAaFileMountPath* aaFileStdioMountPaths[EAaFileVolume_Invalid];

struct AaMemRelease {
    void operator()(void* block) const { AaMemUnRef(&block); }
};
using AaFileText = std::unique_ptr<char, AaMemRelease>;
// Both texts in one pooled block, or NULL.
AaFileText aaFileJoin(const char* first, const char* second);

// A volume path taken apart.
struct AaFilePlace {
    u32 volume = EAaFileVolume_Invalid;
    const char* relative = nullptr; // points into the path that was given
    char mountPath[AAFILE_MOUNT_PATH_SIZE];

    const SAaFileVolumeOperations& operations() const { return *aaFileVolumes[volume].operations; }
    const char* prefix() const { return aaFileVolumes[volume].prefix; }
    // NULL, with a print, when there is no memory.
    AaFileText nativePath(const char* function) const;
};

// False for an unknown or unmounted volume; relative then tells how far the path was read.
bool aaFileParsePrefix(const char* path, AaFilePlace& place);
// The same with prints under the caller's name: Ok or NotFound.
EAaFileRet aaFileCheckPath(const char* function, const char* path, AaFilePlace& place);
// NotPortable when the path holds other than portable characters.
EAaFileRet aaFileCheckPathPortable(const char* function, const char* path, AaFilePlace& place);
// The same for the path that a public call was given, whose refusal is then told once more.
EAaFileRet aaFileCheckGivenPath(const char* function, const char* path, AaFilePlace& place);
bool aaFileCheckPortableName(const char* text);
const char* aaFileSkipSlashes(const char* relative);
