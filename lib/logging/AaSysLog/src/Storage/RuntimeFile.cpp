/*
 * Creates, maps, reads and checks the files behind the runtime storages, and prepares the log
 * folder once per process. CSysLogRingBufferLinux_GetMapFile() builds a domain's path and passes
 * it to CSysLogRingBufferLinux_MapFile(), which creates or extends the file as needed and maps it
 * shared. CSysLogRingBufferLinux_CreateSharedLogFile() takes the same route but refuses a file
 * that already exists. Descriptors are closed once the mapping is made, as it stays valid without
 * them. A failed mapping is MAP_FAILED, not null, so callers must compare with that.
 */
#include "Postmortem/Postmortem.h"
#include "AaDescriptor.h"
#include "AaAssert.h"
#include "AaFile.h"
#include "AaNativePath.h"
#include "AaSysLogFiles.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include "CSyslogStorage.h"
#include "SelfPrint.h"
#include "RuntimeFile.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr size_t maxFileNameLength = 512;
constexpr mode_t fileMode = 0770;

// Creates a missing file, with fileMode reduced by the umask. O_CLOEXEC keeps the descriptor out
// of programs that this process starts.
AaDescriptor openChecked(const char* name, const char* path, u32 size)
{
    AaDescriptor file(open(path, O_RDWR | O_CREAT | O_CLOEXEC, fileMode));
    if (!file)
        selfPrint(Err, "%s OUT FAILED in open errno=%d physicalFileName=%s fileSize=%d", name, errno, path,
                  size);
    return file;
}

bool closeChecked(AaDescriptor& file, const char* name, const char* path, u32 size)
{
    if (file.close())
        return true;
    selfPrint(Err, "%s OUT FAILED in close errno=%d physicalFileName=%s fileSize=%d", name, errno, path,
              size);
    return false;
}

bool createFile(const char* path, u32 size)
{
    constexpr char name[] = "CSysLogRingBufferLinux_CreateFile";
    AaDescriptor file = openChecked(name, path, size);
    if (!file)
        return false;
    // Space is reserved now, because writing to an unbacked page of a mapping on a full disk would
    // kill the process with SIGBUS. The error is in the returned status, not in errno.
    if (int status = aaAllocateFile(file.get(), size); status != 0) {
        selfPrint(Err, "%s OUT FAILED in posix_fallocate status=%d physicalFileName=%s fileSize=%d", name,
                  status, path, size);
        // A leftover file would make the next CSysLogRingBufferLinux_CreateSharedLogFile() report
        // it as existing.
        if (unlink(path) != 0)
            selfPrint(Err, "%s: removing file=%s failed, errno=%d", name, path, errno);
        return false;
    }
    return closeChecked(file, name, path, size);
}

// Removes a folder or FIFO that has the log's name. With it, the node would have no log at every start, and
// opening a FIFO may block forever.
void removeUnlessRegularFile(const char* path)
{
    std::error_code error;
    // is_regular_file() follows links, so a link to a regular file is kept. symlink_status() does
    // not, so a dangling link counts as present and is removed.
    if (std::filesystem::is_regular_file(path, error) ||
        !exists(std::filesystem::symlink_status(path, error)))
        return;
    // For a link this removes the link itself, not its target.
    std::filesystem::remove_all(path, error);
    selfPrint(Wrn, "%s: %s is no file, removing it: %s", __func__, path, error.message().c_str());
}

// False if the file is shorter than size and cannot be extended. Using a mapping beyond the end of its file
// would kill the process.
bool reachesSize(int fd, u32 size)
{
    struct stat status;
    // A file longer than size keeps its length; only a shorter one is extended.
    return fstat(fd, &status) == 0 && (u64(status.st_size) >= size || aaAllocateFile(fd, size) == 0);
}

} // namespace

// Returns a malloc'ed buffer that the caller must free, or null on failure. An empty file gives a
// buffer that isn't null and size 0. If the file can't be opened or measured, the size is left
// unwritten.
char* CSysLogRingBufferLinux_ReadFile(const char* path, i32* size)
{
    if (!path || !size)
        return nullptr;
    AaDescriptor file(open(path, O_RDONLY | O_CLOEXEC));
    if (!file) {
        selfPrint(Err, "%s OUT FAILED in open errno=%d physicalFileName=%s", __func__, errno, path);
        return nullptr;
    }
    const off_t end = lseek(file.get(), 0, SEEK_END);
    // The size is handed out as an i32, so anything larger is refused and logged as EFBIG.
    if (end < 0 || end > INT32_MAX) {
        selfPrint(Err, "%s OUT FAILED in lseek errno=%d physicalFileName=%s", __func__,
                  end < 0 ? errno : EFBIG, path);
        return nullptr;
    }
    // The extra byte keeps malloc(0), which may return null, from making an empty file look like a
    // failure. It is not set, so the content has no terminating NUL.
    std::unique_ptr<char, decltype(&free)> buffer(static_cast<char*>(malloc(size_t(end) + 1)), free);
    // pread() may deliver less than asked, so it repeats from the new offset, also after EINTR. A
    // count of 0 before the end means that the file has shrunk; the buffer is then dropped.
    for (off_t done = 0; buffer && done < end;)
        if (const ssize_t count = pread(file.get(), buffer.get() + done, size_t(end - done), done); count > 0)
            done += count;
        else if (count == 0 || errno != EINTR)
            buffer.reset();
    *size = buffer ? i32(end) : 0;
    return buffer.release();
}

// Tests whether the file can be opened for reading, so one without read permission counts as
// absent.
bool CSysLogRingBufferLinux_FileExist(const char* path)
{
    return bool(AaDescriptor(open(path, O_RDONLY | O_CLOEXEC)));
}

// Returns 0 with the mapping in address, 1 if the file exists and was left alone, 2 on failure.
// The address is written only for 0.
u32 CSysLogRingBufferLinux_CreateSharedLogFile(const char* path, u32 size, void** address)
{
    constexpr char name[] = "CSysLogRingBufferLinux_CreateSharedLogFile";
    selfPrint(Inf, "%s IN physicalFileName=%s fileSize=%d", name, path, size);
    // Must precede the existence test: a folder can be opened for reading too and would pass as an
    // existing log.
    removeUnlessRegularFile(path);
    if (CSysLogRingBufferLinux_FileExist(path)) {
        selfPrint(Wrn, "%s file exist physicalFileName=%s fileSize=%d", name, path, size);
        return 1;
    }
    if (!createFile(path, size)) {
        selfPrint(Err, "%s OUT FAILED in %s physicalFileName=%s fileSize=%d", name, name, path, size);
        return 2;
    }
    void* mapping = CSysLogRingBufferLinux_MapFile(path, size);
    if (mapping == MAP_FAILED) {
        selfPrint(Err, "%s OUT FAILED in CSysLogRingBufferLinux_MapFile physicalFileName=%s fileSize=%d",
                  name, path, size);
        return 2;
    }
    *address = mapping;
    selfPrint(Inf, "%s EXIT succeeded physicalFileName=%s fileSize=%d", name, path, size);
    return 0;
}

void* CSysLogRingBufferLinux_MapFile(const char* path, u32 size)
{
    constexpr char name[] = "CSysLogRingBufferLinux_MapFile";
    AaDescriptor file = openChecked(name, path, size);
    if (!file)
        return MAP_FAILED;
    void* address = reachesSize(file.get(), size)
                        ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0)
                        : MAP_FAILED;
    if (address == MAP_FAILED) {
        selfPrint(Err, "%s OUT FAILED in mmap errno=%d fileSize=%d fd=%d", name, errno, size, file.get());
        closeChecked(file, name, path, size);
        return MAP_FAILED;
    }
    // Load all pages now. Under the storage's lock, each first access would delay every printing thread.
    for (u64 at = 0; at < size; at += 4096)
        (void)*(static_cast<volatile const char*>(address) + at);
    // A failed close counts as a failed call, so the mapping is undone; the caller gets no address
    // with which to release it.
    if (!closeChecked(file, name, path, size)) {
        if (munmap(address, size) != 0)
            selfPrint(Err, "%s OUT FAILED in munmap errno=%d physicalFileName=%s fileSize=%d", name, errno,
                      path, size);
        return MAP_FAILED;
    }
    return address;
}

void* CSysLogRingBufferLinux_GetMapFile(const char* domainName, const char* logFolder, u32 size)
{
    constexpr char name[] = "CSysLogRingBufferLinux_GetMapFile";
    std::string path = aaNativePath(logFolder);
    if (path.empty()) {
        selfPrint(Err, "%s OUT FAILED in AaFileGetAbsPath logFolder=%s", name, logFolder);
        return MAP_FAILED;
    }
    if (size == 0) {
        selfPrint(Err, "%s OUT FAILED invalid fileSize=%d fileName=%s", name, size, domainName);
        return MAP_FAILED;
    }
    // The 12 stands for the 8 characters of "runtime_" and the 4 of ".bin". With a folder path of
    // 400 characters, a domain name of 99 gives 511 and passes, while 100 gives 512 and is
    // refused.
    if (path.size() + strlen(domainName) + 12 >= maxFileNameLength) {
        selfPrint(Err, "%s OUT FAILED to map physicalFileName physicalFileName=%s fileSize=%d, too long path",
                  name, domainName, size);
        return MAP_FAILED;
    }
    path.append("runtime_").append(domainName).append(".bin");
    void* address = CSysLogRingBufferLinux_MapFile(path.c_str(), size);
    if (address == MAP_FAILED)
        selfPrint(Err, "%s Failed in CSysLogRingBufferLinux_MapFile physicalFileName=%s fileSize=%d", name,
                  path.c_str(), size);
    return address;
}

// Blocks until the pages are written to the file. They outlive a killed process without this, but
// not a failure of the whole system. The address must lie on a page boundary.
void CSysLogRingBufferLinux_SyncSharedLogFile(void* address, size_t size)
{
    constexpr char name[] = "CSysLogRingBufferLinux_SyncSharedLogFile";
    if (msync(address, size, MS_SYNC) != 0)
        selfPrint(Err, "%s msync failed errno=%d addr=%p fileSize=%zu", name, errno, address, size);
}

bool CSysLogRingBufferLinux_isUsableWithoutConverting(void* address, u32 size)
{
    auto buffer = static_cast<SAaSysLogBuffer*>(address);
    // The size test comes first because the subtraction is unsigned: 200 - 240 would wrap to
    // 4294967256. The 240 bytes are the 32 before the storage and the 208 after it.
    return size > SAaSysLogBuffer::storageShorter && buffer->magic == SAaSysLogBuffer::currentMagic &&
           buffer->print.isSoftwareCompatible() &&
           buffer->storage.isSoftwareCompatible(size - SAaSysLogBuffer::storageShorter);
}

void CSysLogRingBufferLinux_InitSysLog(const char* logFolder, const SAaSysLogConfigParameters* config)
{
    static std::atomic<bool> done{false};
    // exchange() lets exactly one of several simultaneous callers continue. The others return at
    // once, even while the first is still working.
    if (done.exchange(true)) {
        selfPrint(Wrn, "%s already initialized", "initSysLogOnce");
        return;
    }
    constexpr char name[] = "CSysLogRingBufferLinux_InitSysLogImpl";
    selfPrint(Dbg, "%s IN logFolder=%s", name, logFolder);
    size_t pathSize = strlen(logFolder);
    AA_ASSERT(0 < pathSize);
    // Longer paths are cut to 239 characters, and the slash is dropped only from an uncut path.
    // With a trailing slash, stat() on a regular file fails with ENOTDIR, which could hide the
    // conflict tested below.
    std::string folder(logFolder, std::min<size_t>(pathSize, 239));
    if (folder.size() == pathSize && folder.back() == '/')
        folder.pop_back();

    std::string native = aaNativePath(folder);
    struct stat status;
    // A regular file in this place would keep the folder from being created, so failing to remove
    // it is raised as fatal.
    if (!native.empty() && stat(native.c_str(), &status) == 0 && S_ISREG(status.st_mode)) {
        selfPrint(Wrn, "%s log folder is %s but there exists %s file, removing file", name, logFolder,
                  folder.c_str());
        if (EAaFileRet result = AaFileRemove(folder.c_str()); result != EAaFileRet_Ok) {
            selfPrint(Err, "%s Can't remove %s file, reason %d", name, folder.c_str(), result);
            AaErrorExceptionRaise(EAaErrorFatality_Fatal, aaCodeServiceStart, nullptr, 0,
                                  "CSysLogRingBufferLinux_InitSysLog AaSysLog can't remove conflicting file",
                                  __FILE_NAME__, __LINE__);
        }
    }
    // Comes before handlePostmortemsProcess(), which may rely on the folder passed here. The
    // result is not used.
    handlePostmortemsInit(config, folder.c_str());
    if (!AaFileDirExists(folder.c_str()))
        AaFileCreateDir(folder.c_str());
    // Belongs before the mapping of this run's files: the weak handler renames each runtime_ file,
    // and CSysLogRingBufferLinux_GetMapFile() would otherwise open those of the last run.
    handlePostmortemsProcess();
    selfPrint(Dbg, "%s EXIT logFolder=%s", name, logFolder);
}
