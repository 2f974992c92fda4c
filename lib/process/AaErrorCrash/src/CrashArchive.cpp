// Adds the collected cores to troubleshooting snapshots, as the file "dumps.tar".
#include "AaFileTar.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "AaFileHelpers.h"
#include "AaNativePath.h"
#include "CrashFiles.h"
#include "AaErrorPrint.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <unistd.h>
#include <vector>

static constexpr char logicalName[] = "dumps.tar";
static constexpr u32 maximumPath = 254;

// The cores in the last archive. Only these are removed afterwards, not cores that were written later.
static std::vector<std::string>& archived = *new std::vector<std::string>;

bool aaErrorIsCrashFile(const char* name)
{
    return std::strstr(name, "core.xz") || std::strstr(name, "bt-coreinfo.txt");
}

static int AaErrorPrepareCrashFile(const char*, const void* userData)
{
    auto* parameters = static_cast<const SAaErrorParameters*>(userData);
    print.dbg("%s():  searching for crash files, checking diagnostics directory: %s", __func__,
              parameters->corePath);
    if (!AaFileDirExists(parameters->corePath)) {
        print.inf("%s(): diagnostics directory or file %s does not exist", __func__, parameters->corePath);
        return 2;
    }
    AaFileEntries list;
    if (const EAaFileRet result = AaFileListDir(&list.array, &list.count, parameters->corePath, true)) {
        print.err("%s(): failed to list directory contents - EAaFileRet = %d", __func__, result);
        return 2;
    }
    bool any = std::ranges::any_of(list.all(), [](auto* entry) { return aaErrorIsCrashFile(entry->name); });
    return any ? 0 : 2;
}

static std::string storePath(const char* name, bool toStore)
{
    std::string path = name ? std::string("/ram/") + name : std::string();
    if (path.size() > maximumPath) {
        print.err(toStore ? "%s: storePathe size = %d, but it is required %d"
                          : "%s(): storePath too long (length = %d) - the maximum allowed is %d",
                  __func__, int(path.size()), int(maximumPath));
        path.clear();
    } else if (!name || !*name) {
        print.err("%s(): file or file name is NULL", __func__);
        path.clear();
    }
    return path;
}

// Returns the paths of the smallest files that fit. After they have been collected, the next snapshot gets
// the others. The archive takes up to half of the room in "/ram", because the collector may need the other
// half for a copy; only a single file may take more.
static std::vector<const char*> firstToCollect(std::vector<const SAaFileDirNode*>& cores)
{
    // Besides the contents, tar writes up to 2048 bytes for each file (a header, padding and a long name),
    // and ends the archive with up to 11264 bytes.
    constexpr u64 besideFile = 2048, atEnd = 11264;
    std::ranges::sort(cores, {}, [](auto* core) { return core->stat.size; });
    const u64 room = aaRoomIn("/ram/", UINT64_MAX);
    std::vector<const char*> paths;
    u64 size = atEnd;
    for (const SAaFileDirNode* core : cores) {
        size += u64(core->stat.size) + besideFile;
        if (paths.empty() ? u64(core->stat.size) <= room : size <= room / 2)
            paths.push_back(core->path);
    }
    return paths;
}

static int AaErrorStoreCrashFile(const char* name, const void* userData)
{
    auto* parameters = static_cast<const SAaErrorParameters*>(userData);
    std::string path = storePath(name, true);
    if (path.empty())
        return 1;
    AaFileEntries list;
    if (const EAaFileRet result = AaFileListDir(&list.array, &list.count, parameters->corePath, true)) {
        print.err("%s(): failed to list directory contents - EAaFileRet = %d", __func__, result);
        return 1;
    }
    std::vector<const SAaFileDirNode*> cores;
    std::ranges::copy_if(list.all(), std::back_inserter(cores),
                         [](auto* entry) { return aaErrorIsCrashFile(entry->name); });
    if (cores.empty()) {
        print.err("%s(): empty directory: %s", __func__, parameters->corePath);
        return 1;
    }
    {
        const AaFilePrivacy privacy; // because of the cores; tar keeps the mode
        if (!AaFileStream(AaFileOpen(path.c_str(), "w")))
            return 1;
    }
    std::vector<const char*> items = firstToCollect(cores);
    i32 result = -1;
    // tar refuses a long list of files, so try a shorter one.
    while (!items.empty() && (result = AaFileTarItemArray(path.c_str(), items.data(), u32(items.size()),
                                                          parameters->corePath)) != 0)
        items.resize(items.size() / 2);
    if (result != 0) {
        print.err("%s(): failed to create tar %s - EAaFileRet = %d", __func__, path.c_str(), result);
        AaFileRemove(path.c_str()); // no delete callback follows
        return 1;
    }
    print.dbg("%s(): successfully created tar at store path %s", __func__, path.c_str());
    if (items.size() < cores.size())
        print.wrn("%s(): %zu of %zu crash files stay for the next snapshot", __func__,
                  cores.size() - items.size(), cores.size());
    archived.assign(items.begin(), items.end());
    return 0;
}

static int AaErrorDeleteCrashFile(const char* name, const void* userData)
{
    auto* parameters = static_cast<const SAaErrorParameters*>(userData);
    std::string path = storePath(name, false);
    if (path.empty())
        return 1;
    auto remove = [](const std::string& file) {
        EAaFileRet result = AaFileExists(file.c_str()) ? AaFileRemove(file.c_str()) : EAaFileRet_Ok;
        if (result != EAaFileRet_Ok)
            print.wrn("%s(): AaFileRemove failed, EAaFileRet = %d", "AaErrorDeleteCrashFile", result);
    };
    remove(path);
    if (aaTrblIsCollected())
        std::ranges::for_each(archived, remove);
    archived.clear();
    rmdir(parameters->nativeCorePath); // fails if another core has been written meanwhile
    return 0;
}

void AaErrorRegisterWithAaTrbl(SAaErrorParameters* parameters)
{
    static constexpr char path[] = "/ram/dumps.tar";
    print.inf("%s(): path to core dump to register with AaTrbl: %s", __func__, path);
    EAaTrblRet result =
        AaTrblFileRegister(logicalName, path, EAaTrblPriority_High, 1, AaErrorPrepareCrashFile,
                           AaErrorStoreCrashFile, AaErrorDeleteCrashFile, parameters);
    if (result == EAaTrblRet_Ok)
        print.dbg("%s(): core dump file successfully registered with AaTrbl: %s", __func__, path);
    else
        print.err("%s(): failed to register with AaTrbl %s - EAaTrblRet = %d", __func__, path, result);
}

void AaErrorUnregisterFromAaTrbl()
{
    EAaTrblRet result = AaTrblFileUnregister(logicalName);
    if (result == EAaTrblRet_Ok)
        print.dbg("%s(): crash file unregistered from AaTrbl: %s", __func__, logicalName);
    else
        print.inf("%s(): failed to unregister %s from AaTrbl - EAaTrblRet = %d", __func__, logicalName,
                  result);
}
