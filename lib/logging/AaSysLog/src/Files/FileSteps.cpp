/*
 * Wraps calls of the file library into small steps that mostly report a failure by a print and
 * return a plain result. The larger steps build on the smaller ones: moveFile first tries to
 * rename, then falls back on copyFile and removeFile, and copyFile relies on syncFile around its
 * own rename. Volume paths are turned into native ones only where the system or the ring buffer
 * reader opens the file directly.
 */
#include "FileSteps.h"
#include "AaDescriptor.h"
#include "AaFileCopy.h"
#include "AaFileHelpers.h"
#include "AaNativePath.h"
#include "AaSysLogFiles.h"
#include "AaTrbl.h"
#include "AaZipContainer.h"
#include "SelfPrint.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace aaSysLog {

std::vector<ListedFile> listFiles(const std::string& folder, std::string_view prefix)
{
    std::vector<ListedFile> files;
    if (folder.empty() || !AaFileDirExists(folder.c_str()))
        return files;
    // Exactly one slash ends the folder, however many the caller gave, so name can simply be
    // appended to form the path.
    const std::string inside = withoutSlash(folder) + '/';
    AaFileEntries listing;
    if (EAaFileRet result = AaFileListDirExt(&listing.array, &listing.count, inside.c_str(), 0);
        result != EAaFileRet_Ok) {
        selfPrint(Wrn, "%s: Failed in AaFileListDirExt dirName=%s ret=%d", "listFilesInPath", folder.c_str(),
                  result);
        return files;
    }
    for (const SAaFileDirNode* node : listing.all())
        if (const std::string name = node->name; S_ISREG(node->stat.mode) && name.starts_with(prefix))
            files.push_back({name, inside + name, node->stat.size});
    // Names are compared character by character, so log_10 comes before log_9.
    std::ranges::sort(files, {}, &ListedFile::name);
    return files;
}

std::string withoutSlash(std::string folder)
{
    // A path that consists only of slashes becomes empty. listFiles relies on appending its own
    // slash afterwards.
    while (folder.ends_with('/'))
        folder.pop_back();
    return folder;
}

std::string baseName(const std::string& path)
{
    // Without a slash, rfind returns npos, and adding 1 wraps to 0, so the whole path is the name.
    // A path that ends with a slash gives an empty name.
    return path.substr(path.rfind('/') + 1);
}

std::string zipName(const char* name, const char* whenNone)
{
    if (!name || !name[0])
        return whenNone;
    // The text may stand anywhere in the name: logs becomes logs.zip, but logs.zip.old stays as it
    // is.
    return contains(name, ".zip") ? name : name + std::string(".zip");
}

std::string inRam(const char* name)
{
    return name[0] == '/' ? name : "/ram/" + std::string(name);
}

std::string contentOf(const std::string& volumePath)
{
    if (!AaFileExists(volumePath.c_str()))
        return {};
    i32 size = 0;
    // The reader's buffer is released with free, also if building the string throws. The string
    // takes the reported size, so NUL bytes inside the content do not cut it short.
    const std::unique_ptr<char, decltype(&free)> content(
        CSysLogRingBufferLinux_ReadFile(aaNativePath(volumePath).c_str(), &size), free);
    return content ? std::string(content.get(), size_t(size)) : "";
}

bool ensureFolder(const char* caller, const std::string& folder)
{
    const EAaFileRet result =
        AaFileDirExists(folder.c_str()) ? EAaFileRet_Ok : AaFileCreateDir(folder.c_str());
    if (result == EAaFileRet_Ok || AaFileDirExists(folder.c_str())) // another thread may have made it
        return true;
    selfPrint(Err, "%s: Failed to create dir %s, ret=%d", caller, folder.c_str(), result);
    return false;
}

bool removeFile(const char* caller, const std::string& path)
{
    const EAaFileRet result = AaFileRemove(path.c_str());
    if (result != EAaFileRet_Ok)
        selfPrint(Wrn, "%s: Failed to remove file %s, ret=%d", caller, path.c_str(), result);
    return result == EAaFileRet_Ok;
}

bool syncFile(const std::string& path)
{
    const std::string file = aaNativePath(path), folder = file.substr(0, file.rfind('/'));
    // The file comes first, and a failure there skips the folder. Syncing the folder is what makes
    // the file's name permanent. EINVAL counts as success because fsync returns it where
    // synchronisation is not supported.
    return std::ranges::all_of(std::initializer_list<std::string>{file, folder}, [](const std::string& each) {
        const AaDescriptor opened(open(each.c_str(), O_RDONLY | O_CLOEXEC));
        return opened && (fsync(opened.get()) == 0 || errno == EINVAL);
    });
}

bool copyFile(const char* caller, const std::string& from, const std::string& to)
{
    // For /ram/a/x.log the draft is /ram/a/draft_x.log. It lies in the same folder, so the rename
    // stays within one file system and replaces the target in one step.
    const size_t name = to.rfind('/') + 1;
    const std::string draft = to.substr(0, name) + "draft_" + to.substr(name);
    EAaFileRet result = AaFileCopy(from.c_str(), draft.c_str());
    // The content must be on the disk before the rename. Otherwise a power failure could leave the
    // final name on an incomplete file.
    if (result == EAaFileRet_Ok && !syncFile(draft))
        result = EAaFileRet_Error;
    if (result == EAaFileRet_Ok)
        result = AaFileRename(draft.c_str(), to.c_str());
    if (result == EAaFileRet_Ok && syncFile(to))
        return true;
    selfPrint(Err, "%s: Failed to copy file %s -> %s, ret=%d", caller, from.c_str(), to.c_str(), result);
    // The draft no longer exists if the rename worked and only the last sync failed. In that case
    // the file at the target stays.
    if (AaFileExists(draft.c_str()))
        AaFileRemove(draft.c_str());
    return false;
}

bool moveFile(const char* caller, const std::string& from, const std::string& to)
{
    // The volume is the first part of the path: /ram/a/b gives /ram. The search starts at 1 to
    // pass the leading slash.
    auto volume = [](const std::string& path) { return path.substr(0, path.find('/', 1)); };
    if (volume(from) == volume(to) && AaFileRename(from.c_str(), to.c_str()) == EAaFileRet_Ok)
        return true; // renaming needs no free space
    if (!copyFile(caller, from, to))
        return false;
    // The copy is already complete, so a source that cannot be removed is only printed and the
    // move still counts as done.
    removeFile(caller, from);
    return true;
}

int deleteCollected(const char* caller, const std::string& path)
{
    if (!AaFileExists(path.c_str()))
        selfPrint(Wrn, "%s: cannot delete %s, file doesn't exist", caller, path.c_str());
    else if (EAaFileRet result = AaFileRemove(path.c_str()); result != EAaFileRet_Ok)
        selfPrint(Wrn, "%s: cannot delete %s, reason = %d", caller, path.c_str(), result);
    else
        return AATRBL_CB_OK;
    return AATRBL_CB_FAILED;
}

int leaveAsItIs(const char*, const void*)
{
    return AATRBL_CB_OK;
}

i32 Zip::add(const std::string& path)
{
    return AaZipContainerAddFileToContainer(handle_, path.c_str());
}

i32 Zip::close()
{
    // The handle is cleared before closing, so the destructor does nothing after an explicit
    // close. A repeated call returns 0 even if the first one failed, so the first result is the
    // one to check.
    return handle_ ? AaZipClose(std::exchange(handle_, nullptr)) : 0;
}

bool addToContainer(const char* caller, zipFile container, const std::string& path)
{
    if (!AaFileExists(path.c_str())) {
        selfPrint(Inf, "%s: File %s doesn't exist.", caller, path.c_str());
        return false;
    }
    if (AaZipContainerAddFileToContainer(container, path.c_str()) != 0) {
        selfPrint(Wrn, "%s: Failed to add %s to zip file.", caller, path.c_str());
        return false;
    }
    selfPrint(Dbg, "%s: Added file %s to container", caller, path.c_str());
    return true;
}

} // namespace aaSysLog
