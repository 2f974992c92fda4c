/*
 * Moves the folders of earlier runs one step back, creates the folder for the present run and
 * registers them all for snapshots. The first Generations object does this work under the mutex,
 * for the log tree and then the upload tree; later objects only raise refCounter. Within a tree
 * the order is fixed: pm_2 is deleted, pm_1 becomes pm_2, runtime becomes pm_1 and is compressed,
 * and only then is a new runtime folder made. If the count falls to 0 and another object is made,
 * the folders move again, so one object should live as long as files are being written.
 */
#include "Files/Generations.h"
#include "AaConfigTag.h"
#include "AaFileCopy.h"
#include "AaFileHelpers.h"
#include "AaFileXz.h"
#include "AaGuards.h"
#include "AaNativePath.h"
#include "AaTagNames.h"
#include "AaTrbl.h"
#include "Files/Archive.h"
#include "Files/SampleFile.h"
#include <sys/stat.h>

namespace aaSysInfo {
namespace {

// The callbacks receive a pointer to the base part of this object, so it must keep its address
// while it is registered.
struct Generation : PrepareCallbackParams {
    bool registered = false;
};

struct Tree {
    Tree(std::string folder, const std::string& archiveEnd, bool withDumps)
        : base(std::move(folder)), runtime{{base + "runtime/", "runtime" + archiveEnd, withDumps}},
          pm1{{base + "pm_1/", "pm_1" + archiveEnd}}, pm2{{base + "pm_2/", "pm_2" + archiveEnd}}
    {
    }
    // Must be declared before the generations, because their initialisers read it and members are
    // initialised in the order of declaration.
    std::string base;
    Generation runtime, pm1, pm2;
};

// The trees are never destroyed, because a snapshot may use them after they were unregistered.
Tree& logTree()
{
    // The tag is read once, at the first call. Setting it later does not move the tree.
    static Tree& tree = *new Tree(
        AaConfigTagIsSet(aaTagFsRpramPath) ? "/rpram/aasysinfo/" : "/ram/aasysinfo/", "_sysinfo.zip", true);
    return tree;
}

Tree& upLoadTree()
{
    static Tree& tree = *new Tree(AaConfigTagIsSet("qox.service.aasysinfo.upload.storage.path") ||
                                          AaConfigTagIsSet(aaTagFsRpramPath)
                                      ? "/rpram/aasysinfoupload/"
                                      : "/ram/aasysinfoupload/",
                                  "_sysinfo_upload.zip", false);
    return tree;
}

// Being constinit, the mutex is ready before any constructor of a static object can lock it.
constinit std::mutex mutex; // protects everything below, and the trees' registrations
i32 refCounter;
bool isUnrecognizedFileRegistered;

bool registerToTrbl(Generation& generation)
{
    if (generation.registered)
        return true;
    const EAaTrblRet result =
        AaTrblFileRegister(generation.logicalName.c_str(), generation.archivePath().c_str(),
                           EAaTrblPriority_High, true, prepareCallback, storeCallback, deleteCallback,
                           static_cast<const PrepareCallbackParams*>(&generation));
    if (result != EAaTrblRet_Ok)
        print.inf("%s: failed for %s, ret=%d", __func__, generation.logicalName.c_str(), result);
    return generation.registered = result == EAaTrblRet_Ok;
}

// A file in the place of a folder may show what went wrong, so it is moved aside and added to snapshots.
void handleUnrecognizedFile(const std::string& folder)
{
    static constexpr char logicalName[] = "unrecognized_sysinfo",
                          backup[] = "/ram/unrecognized_sysinfo_backup";
    const std::string path = folder.substr(0, folder.size() - 1); // a file's path does not end in a slash
    if (!AaFileExists(path.c_str()) || AaFileDirExists(path.c_str()))
        return;
    print.err("%s: %s found to be a regular file.", __func__, path.c_str());
    // There is only one backup name, so only the first such file in a process is moved. A later
    // one is logged and stays where it is.
    if (std::exchange(isUnrecognizedFileRegistered, true))
        return;
    if (const EAaFileRet result = AaFileCopy(path.c_str(), backup))
        print.wrn("AaFileCopy failed src=%s dest=%s FileRet=%d", path.c_str(), backup, result);
    // Frees the path, so that a folder can be created there or renamed to it.
    AaFileRemove(path.c_str());
    print.err("%s: moved %s to %s and registering to AaTrbl as %s", __func__, path.c_str(), backup,
              logicalName);
    // The backup is a finished file with nothing to pack or tidy up, so all three callbacks just
    // report success.
    const TAaTrblFileCb dummyCb = [](const char*, const void*) { return AATRBL_CB_OK; };
    if (const EAaTrblRet result = AaTrblFileRegister(logicalName, backup, EAaTrblPriority_High, false,
                                                     dummyCb, dummyCb, dummyCb, nullptr))
        print.err("%s: failed to register %s (%s), ret=%d", __func__, logicalName, backup, result);
}

void prepareFolder(const std::string& folder)
{
    constexpr mode_t mode = 0770;
    // Comes before the check for the folder, because a regular file of that name would prevent its
    // creation.
    handleUnrecognizedFile(folder);
    if (AaFileDirExists(folder.c_str()))
        return;
    if (const EAaFileRet result = AaFileCreateDir(folder.c_str()))
        print.wrn("%s: Failed in AaFileCreateDir logFolder=%s ret=%d", __func__, folder.c_str(), result);
    // chmod is a system call and needs the native path, while the AaFile functions take the path
    // as it is.
    const std::string native = aaNativePath(folder);
    if (native.empty())
        return print.err("%s: Failed to get absLogFolder logFolder=%s", __func__, folder.c_str());
    print.dbg("%s: chmod absLogFolder=%s mode=%0X ", __func__, native.c_str(), mode);
    // Unlike a mode given at creation, this one is not reduced by the umask. A folder that already
    // existed keeps its mode, as the function has returned by then.
    if (chmod(native.c_str(), mode))
        print.err("%s: Failed in chmod fileName=%s i=%0X errno=%d", __func__, native.c_str(), mode, errno);
}

void compressFilesInDir(const std::string& folder)
{
    const Listing listing(folder);
    if (listing.result)
        print.wrn("%s: Failed in AaFileListDirExt dirName=%s ret=%d", __func__, folder.c_str(),
                  listing.result);
    for (const Listing::File& file : listing.files) {
        // If a crash left an incomplete compressed file, it is replaced: its source comes before it in the
        // list.
        const std::string path = folder + file.name, packed = path + compressionSufix;
        // The size comes from the listing and may be outdated. If a crash left "a.csv" and an
        // empty "a.csv.xz", the first is packed over the second in this loop; the listing still
        // says 0 for "a.csv.xz", so the suffix makes the test look at the file itself. An empty
        // file without the suffix is packed without being tested.
        if ((file.size || path.ends_with(compressionSufix)) && AaFileIsXz(path.c_str()))
            continue;
        // The source is removed only after it was packed, so a failure leaves the samples in their
        // plain form.
        if (const i32 result = compress(path, packed))
            print.err("%s: Failed in AaFileXzCompressExt src=%s dest=%s ret=%d", __func__, path.c_str(),
                      packed.c_str(), result);
        else if (const EAaFileRet removal = AaFileRemove(path.c_str()))
            print.err("%s: FAILED in AaFileRemove src=%s ret=%d", __func__, path.c_str(), removal);
    }
}

void handleLogFolderStructure(Tree& tree)
{
    // Inside the lambda, __func__ would give the name of its call operator.
    const char* function = __func__;
    const auto moveOn = [function](const Generation& from, const Generation& to) {
        if (!AaFileDirExists(from.folder.c_str()))
            return false;
        // A regular file in the target's place would make the rename fail.
        handleUnrecognizedFile(to.folder);
        const EAaFileRet result = AaFileRename(from.folder.c_str(), to.folder.c_str());
        if (result)
            print.wrn("%s: Failed in AaFileRename src=%s dest=%s ret=%d", function, from.folder.c_str(),
                      to.folder.c_str(), result);
        return result == EAaFileRet_Ok;
    };
    // The oldest run goes first to make room. Each step frees the name that the next one needs, so
    // the steps cannot be swapped.
    if (const char* oldest = tree.pm2.folder.c_str(); AaFileDirExists(oldest))
        if (const EAaFileRet result = AaFileRemoveDir(oldest))
            print.wrn("%s: Failed in AaFileRemoveDir logFolder=%s ret=%d", function, oldest, result);
    if (moveOn(tree.pm1, tree.pm2))
        registerToTrbl(tree.pm2);
    if (moveOn(tree.runtime, tree.pm1)) {
        // Packs what the last run left plain, before the folder is registered. pm_2 needs no such
        // step, because its files went through this one when they were in pm_1.
        compressFilesInDir(tree.pm1.folder);
        registerToTrbl(tree.pm1);
    }
}

bool prepareAndRegisterRuntimeFolder(Tree& tree)
{
    // The base comes first, since the runtime folder lies within it. The pm folders are not
    // created here; they arise only by renaming.
    prepareFolder(tree.base);
    prepareFolder(tree.runtime.folder);
    return registerToTrbl(tree.runtime);
}

} // namespace

Generations::Generations()
{
    Tree &log = logTree(), &upLoad = upLoadTree();
    const AaMutexLock lock(mutex);
    print.inf("%s: IN refCounter=%i", "init", refCounter);
    // Other threads wait at the mutex until the first object is done, so none of them gets an
    // object while folders are still being moved.
    if (refCounter++)
        return;
    handleLogFolderStructure(log);
    handleLogFolderStructure(upLoad);
    if (!prepareAndRegisterRuntimeFolder(log))
        print.err("%s: failed to prepare and register runtime folder", "init");
    if (!prepareAndRegisterRuntimeFolder(upLoad))
        print.err("%s: failed to prepare and register UpLoad runtime folder", "init");
}

Generations::~Generations()
{
    const AaMutexLock lock(mutex);
    print.inf("%s: IN refCounter=%i", "unInit", refCounter);
    if (--refCounter)
        return;
    // Clearing the flag lets a later first object register the folder again. The files themselves
    // stay.
    for (Tree* tree : {&logTree(), &upLoadTree()})
        for (Generation* generation : {&tree->runtime, &tree->pm1, &tree->pm2})
            if (std::exchange(generation->registered, false))
                AaTrblFileUnregister(generation->logicalName.c_str());
}

const std::string& getRuntimeLogFolder()
{
    // Needs no lock: the string does not change once the tree is built, and the reference stays
    // valid until the process ends.
    return logTree().runtime.folder;
}

const std::string& getPm1LogFolder()
{
    return logTree().pm1.folder;
}

const std::string& getPm2LogFolder()
{
    return logTree().pm2.folder;
}

Listing::Listing(const std::string& folder)
{
    AaFileEntries entries;
    result = AaFileListDirExt(&entries.array, &entries.count, folder.c_str(), false);
    for (const SAaFileDirNode* entry : entries.all())
        if (S_ISREG(entry->stat.mode))
            files.push_back({entry->name, entry->stat.size});
    // compressFilesInDir relies on this order, which puts "a.csv" before "a.csv.xz".
    std::ranges::sort(files, {}, &File::name);
}

} // namespace aaSysInfo
