// Volumes and paths, for the back ends and the file service itself.
//
// Each call on a volume path splits the path once, into an AaFilePlace. This also copies the mount path, so
// the whole call uses one folder even if the volume is moved meanwhile.
#pragma once
#include "AaFile.h"
#include "AaFileMountPath.h"
#include "AaMem.h"
#include <memory>

// The functions of a back end for its volume.
struct SAaFileVolumeOperations {
    SAaFileMountPath* const* mountPath;
    // These four return 0 on success. The stop functions may be NULL.
    int (*ceInit)(); // once per node, in the CE
    int (*ceUninit)();
    int (*init)(); // once per process
    int (*uninit)();
    // Opens the file and fills the stream. Returns 0 on failure. If a native open failed and error is not
    // NULL, *error is then its errno.
    int (*open)(const char* mountPath, SAaFileStream* stream, const char* relative, const char* mode,
                u32 attributes, int* error);
    EAaFileRet (*remove)(const char* nativePath);
    EAaFileRet (*rename)(const char* mountPath, const char* source, const char* destination);
    EAaFileRet (*createDir)(const char* nativePath);
    EAaFileRet (*listDir)(SAaFileDirNode*** array, u32* count, const char* prefix, const char* mountPath,
                          const char* relative, bool recursive, bool withAllItems);
    EAaFileRet (*removeDir)(const char* mountPath, const char* prefix, const char* relative);
    u32 streamSize; // size of SAaFileStream and the data that the back end keeps behind it
};

struct SAaFileVolume {
    const char* prefix;
    const char* mountPathTag;
    const SAaFileVolumeOperations* operations;
};
extern const SAaFileVolume aaFileVolumes[EAaFileVolume_Invalid];

// The back ends of the plain volumes, indexed by volume, and that of the encrypted volume.
extern const SAaFileVolumeOperations aaFileStdioVolumes[EAaFileVolume_Invalid];
extern const SAaFileVolumeOperations aaFileSecureVolume;
// The mount paths of the plain volumes that this process has started; NULL for the others.
extern SAaFileMountPath* aaFileStdioMountPaths[EAaFileVolume_Invalid];

struct AaMemRelease {
    void operator()(void* block) const { AaMemUnRef(&block); }
};
using AaFileText = std::unique_ptr<char, AaMemRelease>;
// Joins two texts. Returns NULL if there is no memory.
AaFileText aaFileJoin(const char* first, const char* second);

// A volume path, split into its volume and the rest.
struct AaFilePlace {
    u32 volume = EAaFileVolume_Invalid;
    const char* relative = nullptr; // points into the given path
    char mountPath[AAFILE_MOUNT_PATH_SIZE];

    const SAaFileVolumeOperations& operations() const { return *aaFileVolumes[volume].operations; }
    const char* prefix() const { return aaFileVolumes[volume].prefix; }
    // Prints an error and returns NULL if there is no memory.
    AaFileText nativePath(const char* function) const;
};

// Splits a path. Returns false for an unknown or unmounted volume; relative then points behind the part
// already read.
bool aaFileParsePrefix(const char* path, AaFilePlace& place);
// Like aaFileParsePrefix, but prints errors under the name of function. Returns Ok or NotFound.
EAaFileRet aaFileCheckPath(const char* function, const char* path, AaFilePlace& place);
// Like aaFileCheckPath, but returns NotPortable if the path contains characters that are not portable.
EAaFileRet aaFileCheckPathPortable(const char* function, const char* path, AaFilePlace& place);
// Like aaFileCheckPathPortable, for a path from the caller of a public function. Prints one more error that
// contains the path.
EAaFileRet aaFileCheckGivenPath(const char* function, const char* path, AaFilePlace& place);
bool aaFileCheckPortableName(const char* text);
const char* aaFileSkipSlashes(const char* relative);
