/*
 * Creates, maps and removes memory shared by a node's processes, as POSIX objects and as System V
 * segments. For a POSIX object, ObjectName builds the name from the identity read at first use,
 * findObject opens or creates it, and the callers size it or map it. For a segment, xsiKey builds
 * the key and getSegment finds or creates it. Both ways deal with something that another user has
 * put in the place. A mapping lives on after its descriptor is closed.
 */
#include "AaShm.h"
#include "AaDescriptor.h"
#include "AaFeaturePrint.h"
#include "AaMem.h"
#include "AaOwnName.h"
#include "AaSharedObject.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <glob.h>
#include <string>
#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr AaFeaturePrint print{aaRadKey("AaPro")};
static constexpr int xsiMode = 0660;

namespace {
// A copy made once, so that a later change of the environment cannot give one process two sets of
// names.
struct Identity {
    u32 uid = getuid();
    std::string ceName = [] {
        const char* name = getenv("QOX_CE_NAME");
        return name != nullptr ? name : "NO_ENV_NAME";
    }();
};

constexpr size_t nameSize = 128;

struct ObjectName {
    // One buffer holds both forms: path with the folder, and text, which points behind it. So path
    // must be declared before text, and an object must not be copied. For name x, user 1000 and
    // node n1, text is QOX-x-1000-n1; it is cut after 127 characters.
    char path[sizeof "/dev/shm/" - 1 + nameSize] = "/dev/shm/";
    char* const text = strchr(path, 0);
    explicit ObjectName(const char* name)
    {
        snprintf(text, nameSize, "QOX-%s-%d-%s", name, i32(AaGpuHelpersSharedObjectGetUid()),
                 AaGpuHelpersSharedObjectGetCeName());
    }
};
} // namespace

// Never destroyed, because other threads may still need it while the process exits.
static const Identity& identity()
{
    static const Identity& only = *new Identity;
    return only;
}

u32 AaGpuHelpersSharedObjectGetUid(void)
{
    return identity().uid;
}

const char* AaGpuHelpersSharedObjectGetCeName(void)
{
    return identity().ceName.c_str();
}

static void printNames(const char* caller, const ObjectName& full, const char* name)
{
    print.dbg("%s: shmName = %s, ceName = %s, name = %s", caller, full.text,
              AaGpuHelpersSharedObjectGetCeName(), name);
}

// Opens or creates an object of this node. Returns its descriptor, or -1. If another user's object has the
// name, it is removed first.
static int findObject(const ObjectName& full, bool create = false)
{
    int fd = -1;
    constexpr mode_t mode = 0770;
    const auto open = [&](int flags) { return (fd = shm_open(full.text, O_RDWR | flags, mode)) >= 0; };
    const auto make = [&] { // the creator's umask may have taken the group's rights
        // O_EXCL makes sure that the object is new. Without create, the lambda fails as if there
        // were no object.
        return create ? open(O_CREAT | O_EXCL) && fchmod(fd, mode) == 0 : (errno = ENOENT, false);
    };
    aaTakeName(
        full.path, [&] { return open(0); }, make);
    return fd;
}

static int openObject(const char* caller, const ObjectName& full, bool create = false)
{
    const int fd = findObject(full, create);
    if (fd < 0) {
        // Saved first, because printing may change errno.
        const int error = errno;
        if (error == EPERM)
            print.err("%s: '%s' belongs to another user", caller, full.path);
        print.err("%s: Failed to open shared memory object for name '%s'. Errno %d.", caller, full.text,
                  error);
    }
    return fd;
}

static i32 create(const char* name, size_t size, bool withMemory)
{
    constexpr auto* caller = "CreateShmObj";
    const ObjectName full(name);
    printNames(caller, full, name);
    const int fd = openObject(caller, full, true);
    if (fd < 0)
        return fd;
    int error = ftruncate(fd, off_t(size)) == 0 ? 0 : errno;
    // posix_fallocate refuses a length of 0, so such an object skips it. It returns its error and
    // does not set errno.
    if (error == 0 && withMemory && size != 0)
        error = aaAllocateFile(fd, off_t(size));
    if (error == 0)
        return fd;
    print.err("%s: Failed to resize shared memory object '%s' to size %zu. Errno %d.", caller, full.text,
              size, error);
    // Removes the name, so that no process maps an object without its memory.
    shm_unlink(full.text);
    close(fd);
    return -1;
}

int aaAllocateFile(int descriptor, off_t size)
{
    sigset_t all, before;
    sigfillset(&all);
    // Signals that arrive meanwhile stay pending until the old mask is back.
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const int error = posix_fallocate(descriptor, 0, size);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return error;
}

i32 CreateShmObj(const char* name, size_t size)
{
    return create(name, size, true);
}

i32 aaCreateSparseShmObj(const char* name, size_t size)
{
    return create(name, size, false);
}

void* OpenAndMapShmObj(const char* name, size_t size)
{
    const ObjectName full(name);
    printNames(__func__, full, name);
    AaDescriptor object(openObject(__func__, full));
    if (!object)
        return nullptr;
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, object.get(), 0);
    const int mapError = errno;
    const bool closed = object.close();
    const int closeError = errno;
    if (address == MAP_FAILED) {
        print.err("%s: Failed to map shared memory object '%s' to current EE address space. Errno %d.",
                  __func__, full.text, mapError);
        return nullptr;
    }
    if (!closed)
        print.wrn("%s: Failed to close shared memory object '%s'. Errno %d.", __func__, full.text,
                  closeError);
    return address;
}

void* aaMapWholeShmObj(const char* name, size_t size)
{
    struct stat info{};
    // findObject prints nothing about a missing object; OpenAndMapShmObj below opens it again and
    // reports that.
    const AaDescriptor object(findObject(ObjectName(name)));
    // While the object is being created, its size is 0.
    if (object && fstat(object.get(), &info) == 0 && info.st_size != 0 && size_t(info.st_size) != size) {
        fprintf(stderr, "%s: the node named %s runs with another version of the library; restart the node\n",
                program_invocation_short_name, AaGpuHelpersSharedObjectGetCeName());
        exit(1);
    }
    return OpenAndMapShmObj(name, size);
}

u32 CheckIfShmObjExist(const char* name)
{
    const ObjectName full(name);
    const char* ceName = AaGpuHelpersSharedObjectGetCeName();
    print.dbg("%s: IN shmName = %s, ceName = %s, name = %s", __func__, full.text, ceName, name);
    // Opens the object to test for it, so one that cannot be opened counts as missing.
    if (!AaDescriptor(findObject(full))) {
        const int error = errno;
        print.dbg("%s: OUT shm doesn't shmName = %s, ceName = %s, name = %s errno = %d", __func__, full.text,
                  ceName, name, error);
        return 0;
    }
    print.dbg("%s: OUT shm exist shmName = %s, ceName = %s, name = %s", __func__, full.text, ceName, name);
    return 1;
}

i64 aaShmObjUser(const char* name)
{
    static constexpr char folder[] = "/dev/shm/";
    const std::string start = folder + ("QOX-" + std::string(name) + '-');
    glob_t found;
    // For name x and node n1 the pattern is /dev/shm/QOX-x-*-n1. A match ending in 1000-n1 gives
    // user 1000, because strtoll stops at the hyphen. Of several matches the first in sorted order
    // counts.
    const int failure = glob((start + "*-" + identity().ceName).c_str(), 0, nullptr, &found);
    const i64 user = failure ? -1 : std::strtoll(found.gl_pathv[0] + start.size(), nullptr, 10);
    globfree(&found);
    return user;
}

char* GetShmObjName(const char* name)
{
    auto* block = static_cast<char*>(AaMemMalloc(nameSize));
    if (block != nullptr)
        snprintf(block, nameSize, "%s", ObjectName(name).text);
    return block;
}

u32 UnmapShmObj(void* address, size_t size)
{
    if (munmap(address, size) == 0)
        return 1;
    print.err("%s: Failed to munmap shared memory object from current EE address space %p", __func__,
              address);
    return 0;
}

u32 CleanUpShm(const char* name)
{
    // Removes only the name: processes that have mapped the object keep its memory until they
    // unmap it. A missing object gives 0.
    return shm_unlink(ObjectName(name).text) == 0;
}

static key_t xsiKey(u32 key)
{
    // The sum is unsigned, so an overflow wraps. Key 5 and user 1000 give 0xE55003ED.
    return key_t(key + AaGpuHelpersSharedObjectGetUid() + 0xE5500000u);
}

// Whether another user owns the segment. Any local user may have taken the key first, and could then read and
// change our data.
static bool isOfOtherUser(int id)
{
    shmid_ds segment{};
    // A segment that cannot be examined counts as foreign. The creator's ids are tested because,
    // unlike the owner's, they cannot be changed later.
    return shmctl(id, IPC_STAT, &segment) != 0 || !aaIsOfNode(segment.shm_perm.cuid, segment.shm_perm.cgid);
}

static int getSegment(const char* caller, u32 key, size_t size, int flags, i32 extraFlags)
{
    // Size 0 finds a segment of any size. The removal may be refused; then the second test below
    // catches the segment.
    if (const int former = shmget(xsiKey(key), 0, 0); former >= 0 && isOfOtherUser(former))
        shmctl(former, IPC_RMID, nullptr);
    int id = shmget(xsiKey(key), size, flags | xsiMode | extraFlags);
    if (id >= 0 && isOfOtherUser(id)) {
        id = -1;
        errno = EPERM;
    }
    if (id < 0) {
        const int error = errno;
        print.err("%s: Failed in shmget key=%u size=%zu hugePages=%d errno=%d", caller, key, size, extraFlags,
                  error);
    }
    return id;
}

i32 CreateXsiShmObj(u32 key, size_t size, i32 extraFlags)
{
    // Without IPC_EXCL, an existing segment of this node is returned with its old content.
    return getSegment(__func__, key, size, IPC_CREAT, extraFlags);
}

void* OpenAndMapXsiShmObj(u32 key, size_t size, i32 extraFlags)
{
    const int id = getSegment(__func__, key, size, 0, extraFlags);
    if (id < 0)
        return nullptr;
    void* address = shmat(id, nullptr, 0);
    // shmat() reports failure as -1, but callers get NULL.
    if (address != reinterpret_cast<void*>(-1))
        return address;
    const int error = errno;
    print.err("%s: Failed in shmat key=%u size=%zu hugePages=%d errno=%d", __func__, key, size, extraFlags,
              error);
    return nullptr;
}

u32 CleanUpXsiShm(u32 key)
{
    const char* call = "shmget";
    const int id = shmget(xsiKey(key), 0, 0);
    if (id >= 0) {
        if (shmctl(id, IPC_RMID, nullptr) == 0)
            return 1;
        call = "shmctl";
    } else if (errno == ENOENT) {
        // Nothing to remove is no error: 0 without a message.
        return 0;
    }
    const int error = errno;
    print.err("%s: Failed in %s key=%u errno=%d", __func__, call, key, error);
    return 0;
}

u32 UnmapXsiShmObj(void* address)
{
    // Needs the very address that shmat() returned; the kernel knows the size.
    if (shmdt(address) == 0)
        return 1;
    print.err("%s: Failed to unmap shared memory object from current EE address space %p", __func__, address);
    return 0;
}
