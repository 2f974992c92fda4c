// Starts and stops the plain volumes. Their mount paths are in memory that all processes of the node map.
// Only the CE writes them, from the values of the volumes' tags.
#include "AaConfigTag.h"
#include "AaDescriptor.h"
#include "AaError.h"
#include "AaReport.h"
#include "AaShm.h"
#include "AaTagNames.h"
#include "AaFilePrint.h"
#include "Stdio.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <string_view>

static_assert(AAFILE_MOUNT_PATH_SIZE == AACONFIG_TAG_VALUE_SIZE);

SAaFileMountPath* aaFileStdioMountPaths[EAaFileVolume_Invalid];

namespace {

struct Names {
    const char* volume;
    const char* suffix; // of the start function's name in prints
    const char* object;
};
constexpr Names names[EAaFileVolume_Invalid] = {{"ram", "Ram", "AAFILE_STDIO_SHMEM_RAM_PATH"},
                                                {"rom", "Rom", "AAFILE_STDIO_SHMEM_ROM_PATH"},
                                                {},
                                                {"ffs", "Ffs", "AAFILE_STDIO_SHMEM_FFS_PATH"},
                                                {"ffs1", "Ffs1", "AAFILE_STDIO_SHMEM_FFS1_PATH"},
                                                {"ffs2", "Ffs2", "AAFILE_STDIO_SHMEM_FFS2_PATH"},
                                                {"ffs3", "Ffs3", "AAFILE_STDIO_SHMEM_FFS3_PATH"},
                                                {"ffs4", "Ffs4", "AAFILE_STDIO_SHMEM_FFS4_PATH"},
                                                {"rpram", "Rpram", "AAFILE_STDIO_SHMEM_RPRAM_PATH"},
                                                {"logs", "Logs", "AAFILE_STDIO_SHMEM_LOGS_PATH"},
                                                {"raml", "Raml", "AAFILE_STDIO_SHMEM_RAML_PATH"},
                                                {"stb", "Stb", "AAFILE_STDIO_SHMEM_STB_PATH"},
                                                {"pns", "Pns", "AAFILE_STDIO_SHMEM_PNS_PATH"}};

// "/ram/" and "/rom/" have a default path and keep the first one that their tag gets. The other volumes
// follow every change of their tags.
struct Storage {
    const char* defaultPath;
    const char* onlineTag;
    const char* name;
};
constexpr Storage storages[] = {{"./", aaTagFsTempOnline, "Temporary"},
                                {"./rom/", aaTagFsPersistentOnline, "Persistent"}};
constexpr bool isStorage(u32 volume)
{
    return volume < std::size(storages);
}

std::atomic<bool> isCe{false};
std::atomic<bool> waitsForPath[std::size(storages)]; // in the CE, until the tag has a value

void take(u32 volume, const void* value, u32 length)
{
    if (isStorage(volume) && !waitsForPath[volume])
        return;
    const MountText path(value, length);
    print.inf("%s(): Setting AaFile path for %s-volume to \"%s\"", "configListener", names[volume].volume,
              path.text);
    aaFileMountPathWrite(*aaFileStdioMountPaths[volume], path.text);
    if (isStorage(volume)) {
        waitsForPath[volume] = false;
        print.inf("%s storage is online.", storages[volume].name);
        AaConfigTagSetU32(storages[volume].onlineTag, 1);
    }
}

// Observes the mount path tags in the CE.
void configListener(const char* name, const void* value, u32 length)
{
    if (!isUsableTagValue(name, value, length))
        return;
    for (u32 volume = 0; volume < EAaFileVolume_Invalid; ++volume)
        if (std::strcmp(name, aaFileVolumes[volume].mountPathTag) == 0 && aaFileStdioMountPaths[volume])
            take(volume, value, length);
    if (std::none_of(std::begin(waitsForPath), std::end(waitsForPath),
                     [](const auto& waits) { return waits.load(); }))
        print.inf("AaFileInit: AaFile initialized successfully.");
}

// Calls use for each tag of the volume that the CE observes, with its observer.
template <class Use>
void forTags(u32 volume, Use&& use)
{
    if (volume == EAaFileVolume_Raml) {
        use(aaFileVolumes[volume].mountPathTag, aaFileRamDiskListener);
        use(aaTagFsRamlSize, aaFileRamDiskListener);
    } else {
        use(aaFileVolumes[volume].mountPathTag, configListener);
    }
}

int ceInit(u32 volume)
{
    if (volume == EAaFileVolume_Ram)
        isCe = true;
    if (isStorage(volume))
        waitsForPath[volume] = true;
    return AaDescriptor(CreateShmObj(names[volume].object, sizeof(SAaFileMountPath))) ? 0 : -1;
}

int ceUninit(u32 volume)
{
    CleanUpShm(names[volume].object);
    return 0;
}

void follow(u32 volume)
{
    const char* suffix = names[volume].suffix;
    aaFileMountPathWrite(*aaFileStdioMountPaths[volume],
                         isStorage(volume) ? storages[volume].defaultPath : "");
    if (isStorage(volume))
        print.inf("AaFileStdio_Init%s(): Default path for %s-volume is \"%s\".", suffix, names[volume].volume,
                  storages[volume].defaultPath);
    else
        print.inf("AaFileStdio_Init%s(): Registering config tag listener for %s%s%s", suffix,
                  aaFileVolumes[volume].mountPathTag, volume == EAaFileVolume_Raml ? " and " : "",
                  volume == EAaFileVolume_Raml ? aaTagFsRamlSize : "");
    forTags(volume, AaConfigTagRegister);
}

// Sets the volume's tags in this process to the values from the CE.
void publish(u32 volume)
{
    const Storage& storage = storages[volume];
    print.inf("AaFileStdio_Init%s(): %s storage is online (slave).", names[volume].suffix, storage.name);
    char path[AAFILE_MOUNT_PATH_SIZE];
    aaFileMountPathRead(*aaFileStdioMountPaths[volume], path);
    AaConfigTagSetU32(storage.onlineTag, 1);
    AaConfigTagSetString(aaFileVolumes[volume].mountPathTag, path);
}

int init(u32 volume)
{
    void* object = OpenAndMapShmObj(names[volume].object, sizeof(SAaFileMountPath));
    if (!object) {
        print.err("AaFileStdio_Init%s(): Memory allocation for %s path failed.", names[volume].suffix,
                  names[volume].volume);
        AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeFileStart, nullptr, 0,
                              "Error in AaFile initialization.", "AaFile/src/AaFileStdio", __LINE__);
        return -1;
    }
    aaFileStdioMountPaths[volume] = static_cast<SAaFileMountPath*>(object);
    if (isCe)
        follow(volume);
    else if (isStorage(volume))
        publish(volume);
    return 0;
}

int uninit(u32 volume)
{
    if (isCe && aaFileStdioMountPaths[volume])
        forTags(volume, AaConfigTagUnregister);
    return 0;
}

template <u32 volume>
constexpr SAaFileVolumeOperations operations = {
    .mountPath = &aaFileStdioMountPaths[volume],
    .ceInit = [] { return ceInit(volume); },
    .ceUninit = [] { return ceUninit(volume); },
    .init = [] { return init(volume); },
    .uninit = [] { return uninit(volume); },
    .open = AaFileStdio_Open,
    .remove = AaFileStdio_Remove,
    .rename = AaFileStdio_Rename,
    .createDir = AaFileStdio_CreateDir,
    .listDir = AaFileStdio_ListDir,
    .removeDir = AaFileStdio_RemoveDir,
    .streamSize = sizeof(SAaFileStream),
};

} // namespace

MountText::MountText(const void* value, u32 length)
{
    text[std::string_view(static_cast<const char*>(value), length - 1).copy(text, sizeof text - 1)] = '\0';
    const size_t used = std::strlen(text);
    if (used == 0 || text[used - 1] == '/')
        return;
    if (used + 1 == sizeof text) {
        print.err("%s(): no space left in buffer to add trailing slash for mount point %s",
                  "addTrailingSlash", text);
        return;
    }
    text[used] = '/';
    text[used + 1] = '\0';
    print.err("%s(): ADDED TRAILING SLASH TO MOUNT POINT %s (TESKA should add it already to config tag "
              "setting)",
              "addTrailingSlash", text);
}

bool isUsableTagValue(const char* name, const void* value, u32 length)
{
    if (!name || !value || length == 0)
        return print.fail(false, "%s(): Received name = %p value = %p length = %u", "configListener",
                          static_cast<const void*>(name), value, length);
    if (length > AAFILE_MOUNT_PATH_SIZE)
        return print.fail(false,
                          "%s(): length %u of value \"%.*s\" in tag \"%s\" is bigger than allowed maximum %u",
                          "configListener", length, int(length), static_cast<const char*>(value), name,
                          AAFILE_MOUNT_PATH_SIZE);
    return true;
}

constexpr SAaFileVolumeOperations aaFileStdioVolumes[EAaFileVolume_Invalid] = {
    operations<EAaFileVolume_Ram>,  operations<EAaFileVolume_Rom>,  {},
    operations<EAaFileVolume_Ffs>,  operations<EAaFileVolume_Ffs1>, operations<EAaFileVolume_Ffs2>,
    operations<EAaFileVolume_Ffs3>, operations<EAaFileVolume_Ffs4>, operations<EAaFileVolume_Rpram>,
    operations<EAaFileVolume_Logs>, operations<EAaFileVolume_Raml>, operations<EAaFileVolume_Stb>,
    operations<EAaFileVolume_Pns>};
