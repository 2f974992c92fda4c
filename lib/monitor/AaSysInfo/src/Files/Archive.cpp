// The monitors go on while their folder is packed, and no lock keeps them out. So the snapshot writes nothing
// into that folder: it compresses open files into a separate folder.
#include "Files/Archive.h"
#include "AaConfigRad.h"
#include "AaGuards.h"
#include "AaStartupMode.h"
#include "AaTagValues.h"
#include "AaTrbl.h"
#include "AaZipContainer.h"
#include "Files/CommandDump.h"
#include "Files/Generations.h"
#include "Files/SampleFile.h"
#include "SharedData.h"

namespace aaSysInfo {
namespace {

constexpr char storing[] = "storeCallback";
constexpr char asideFolder[] = "/ram/aasysinfo_snapshot/";
constexpr char fsDumpFile[] = "/ram/fsDump.txt.xz";
constexpr char commandOutputDumpFile[] = "/ram/commandOutputDump.txt.xz";

const PrepareCallbackParams& enter(const char* function, const char* fileName, const void* opaque)
{
    const auto& params = *static_cast<const PrepareCallbackParams*>(opaque);
    print.dbg("%s: IN fileName=%s srcFileName=%s desdFileName=%s", function, fileName, params.folder.c_str(),
              params.archivePath().c_str());
    return params;
}

void remove(const char* function, const std::string& path)
{
    if (const EAaFileRet result = AaFileRemove(path.c_str()))
        print.wrn("%s: FAILED in AaFileRemove ret=%d file=%s", function, result, path.c_str());
}

void add(zipFile archive, const std::string& path)
{
    if (const i32 result = AaZipContainerAddFileToContainer(archive, path.c_str()))
        print.wrn("%s: FAILED to add file: %s to zip, reason: %d", storing, path.c_str(), result);
}

void addAndRemove(zipFile archive, const std::string& path)
{
    add(archive, path);
    remove(storing, path);
}

void addSamples(zipFile archive, const std::string& folder, const Listing& listing)
{
    AaFileCreateDir(asideFolder);
    std::set<std::string> done;
    for (const Listing::File& file : listing.files) {
        const std::string path = folder + file.name, member = file.name + compressionSufix;
        if (file.name.ends_with(compressionSufix)) {
            // A compressed file comes after its source in the list. If the source has been added, skip this
            // file, because the monitor may still be writing it.
            if (!done.contains(file.name))
                add(archive, path);
            continue;
        }
        done.insert(member);
        if (compress(path, asideFolder + member) == 0)
            addAndRemove(archive, asideFolder + member);
        else // no room, or its monitor has closed the file meanwhile
            add(archive, AaFileExists(path.c_str()) ? path : folder + member);
    }
    AaFileRemoveDir(asideFolder);
}

void addCommandOutput(zipFile archive)
{
    const std::string commands =
        (AaStartupRatModeEnabled() ? "" : "cat /proc/net/syscom;cat /proc/net/syscom_route;") +
        aaTagText("qox.service.aasysinfo.system.commands").value_or("");
    if (commands.empty())
        return;
    {
        CommandDump dump(commandOutputDumpFile);
        for (const std::string& command : pieces(commands, ';')) {
            print.inf("%s: Executing command: %s", storing, command.c_str());
            dump.run(command);
        }
    }
    addAndRemove(archive, commandOutputDumpFile);
}

void addFileSystems(zipFile archive)
{
    const bool everything = AaConfigRadGetValue(aaRadKey("AaSysInfoVerboseMode")) ||
                            aaTagU32("qox.service.aasysinfo.rad.extended.output").value_or(0);
    {
        CommandDump dump(fsDumpFile);
        dump.run(everything ? "ls -lR /" : std::string("ls -lR ") + getSharedConfig().listedDirs);
        dump.run("mount");
        dump.run("df");
    }
    addAndRemove(archive, fsDumpFile);
}

} // namespace

int prepareCallback(const char* fileName, const void* opaque)
{
    const std::string& folder = enter(__func__, fileName, opaque).folder;
    const int count = int(Listing(folder).files.size());
    print.dbg("%s: found %i files in %s (expected >= 1)", __func__, count, folder.c_str());
    return count ? AATRBL_CB_OK : AATRBL_CB_NOT_READY;
}

int storeCallback(const char* fileName, const void* opaque)
{
    const PrepareCallbackParams& params = enter(__func__, fileName, opaque);
    const AaCancelGuard whole;
    const std::string path = params.archivePath();
    const Listing listing(params.folder);
    int result = listing.result ? listing.result : EAaFileRet_Error;
    if (const zipFile archive = listing.result ? nullptr : AaZipOpen(path.c_str(), AAZIP_CREATE)) {
        addSamples(archive, params.folder, listing);
        if (params.withDumps) {
            addFileSystems(archive);
            addCommandOutput(archive);
        }
        result = AaZipClose(archive);
        if (result != 0)
            remove(storing, path);
    }
    if (result == 0)
        return AATRBL_CB_OK;
    print.inf("%s: FAILED in AaZipContainerCreateArchive ret=%d srcFileName=%s destFileName=%s", __func__,
              result, params.folder.c_str(), path.c_str());
    return AATRBL_CB_FAILED;
}

int deleteCallback(const char* fileName, const void* opaque)
{
    remove(__func__, enter(__func__, fileName, opaque).archivePath());
    return AATRBL_CB_OK;
}

} // namespace aaSysInfo
