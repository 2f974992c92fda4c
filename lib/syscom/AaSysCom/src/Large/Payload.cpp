// The payload objects of large messages, and the memory that they may take together.
#include "AaConfigTag.h"
#include "AaDescriptor.h"
#include "AaCpu.h"
#include "AaGpuHelpers.h"
#include "AaSharedObject.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "AaTagNames.h"
#include "Print.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Makes, maps and removes the shared memory objects that hold large payloads, and charges their
// sizes to a pool counter shared through aaSysComInfo(). Allocation prepares a name, reserves the
// bytes, creates the object and maps it; another process that gets the message maps the same
// object by name. The first character of the id ties these steps together: once it is written,
// freeing also returns the bytes, and clearing it prevents a second return. The pool limits and
// the name part of the process must be set up before payloads are allocated.
constexpr u32 idSize = sizeof(SAaSysComLargeMsgDescriptor::id);
constexpr char idPrefix[] = "/QOXMSG-";
// Reading and writing for owner and group, nothing for others.
constexpr mode_t objectMode = 0660;

char t_eeName[16] = ""; // of this process, in the names of its objects

bool isAccountingOn()
{
    // Reserving and returning both obey this flag, so it should not change while objects exist.
    // Bytes taken while it was off would otherwise be returned to a counter that never gave them.
    return !aaSysComFlags.largePoolNoLimit.load(std::memory_order_relaxed);
}

bool reserve(u32 bytes)
{
    constexpr const char* function = "AaSysComLargePoolReserve";
    if (!isAccountingOn()) {
        print.in(function).dbg("Pool usage monitor disabled");
        return true;
    }
    SAaSysComInfo* info = aaSysComInfo();
    // Without the shared information this is 0, and the loop refuses before it uses info. That
    // depends on bytes not being 0, which AaSysComLargePayloadAlloc() ensures.
    u32 left = info ? info->largePoolFree.load() : 0;
    // A failed exchange loads the current value into left, and the test runs again. With 1000 free
    // and 300 wanted, if another process takes 800 first, left becomes 200 and the request is
    // refused, so the counter cannot drop below zero.
    do {
        if (left < bytes) {
            print.wrn("%s(): Failed to reserve %u bytes for large message payload", function, bytes);
            return false;
        }
    } while (!info->largePoolFree.compare_exchange_weak(left, left - bytes));
    print.in(function).dbg("Reserved %d bytes for large message payload, pool size before: %u", int(bytes),
                           left);
    return true;
}

// Only objects that this library made are ever opened or removed, whatever a descriptor says.
bool isPayloadId(const SAaSysComLargeMsgDescriptor& d)
{
    // The terminator is checked first because strchr() needs one. The search starts after the
    // leading slash, so "/QOXMSG-a/b" is refused.
    return aaTextEnds(d.id, idSize) && std::strncmp(d.id, idPrefix, sizeof idPrefix - 1) == 0 &&
           !std::strchr(d.id + 1, '/');
}
bool isMappedHere(const SAaSysComLargeMsgDescriptor& d)
{
    // An address means something only in the process that mapped it. A message from another
    // process can carry an address that is in use for something else here.
    return d.address && d.mapper == AaProEeCurrent();
}

void* addressOf(const SAaSysComLargeMsgDescriptor& d)
{
    return reinterpret_cast<void*>(uintptr_t(d.address));
}
void setAddress(SAaSysComLargeMsgDescriptor* d, void* address)
{
    d->address = uintptr_t(address);
    // Address and mapper change together, so a cleared address never keeps an old owner.
    d->mapper = address ? AaProEeCurrent() : 0;
}

bool map(SAaSysComLargeMsgDescriptor* d, int descriptor, const char* function)
{
    // The mapping outlives the file descriptor, so callers may close theirs afterwards. The size
    // must not be 0, which mmap() rejects.
    void* address = mmap(nullptr, d->size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (address == MAP_FAILED) {
        print.err("%s: Failed to map shared memory object '%s' to current EE address space. Errno %d.",
                  function, d->id, errno);
        return false;
    }
    setAddress(d, address);
    return true;
}

// Writes a new name without its first character. As soon as this character is written, freeing the message
// also returns the reserved bytes, even if its process is killed.
void prepareId(char (&id)[idSize])
{
    char random[31];
    AaGpuHelpersRandomStringBuild(random, sizeof random);
    // Leaves the first character zero, which marks the name as unfinished, and terminates the
    // rest.
    std::memset(id, 0, idSize);
    // Writes from the second character on, so node "N" and process "p" give "QOXMSG-N-p-" and the
    // random part. Too long a name loses its end, where the random part is.
    std::snprintf(id + 1, idSize - 1, "%s%s-%s-%s", idPrefix + 1, AaGpuHelpersSharedObjectGetCeName(),
                  t_eeName, random);
}

// Creates an object with a unique name.
u32 createObject(SAaSysComLargeMsgDescriptor* d, AaDescriptor& object)
{
    constexpr const char* function = "AaSysComLargePayloadAlloc";
    for (u32 retries = 0; retries < 3; ++retries) {
        // The first round uses the name that the caller prepared before reserving; only a
        // collision needs a new one.
        if (retries != 0)
            prepareId(d->id);
        // Completes the name, so the bytes must already be reserved at this point.
        d->id[0] = idPrefix[0];
        print.in(function).dbg("Generated payload id (retries=%d): %s", int(retries), d->id);
        // O_EXCL makes an existing name fail with EEXIST; otherwise two messages could end up
        // sharing one object.
        object.reset(shm_open(d->id, O_RDWR | O_CREAT | O_EXCL, objectMode));
        if (object)
            return AaSysComLargeResult_Ok;
        if (errno != EEXIST) {
            print.err("%s(): Failed to create shared memory object for name '%s'. Errno %d.", function, d->id,
                      errno);
            return AaSysComLargeResult_SystemCall;
        }
        print.wrn("%s(): Message payload ID [%s]: shm already exists, trying again (retries=%d)", function,
                  d->id, int(retries));
    }
    print.err("%s(): Message Payload ID [%s]: failed to generate unique ID", function, d->id);
    return AaSysComLargeResult_NoName;
}

// Lets all processes of the node open the object, whatever the creator's umask, but no other users.
void openToAll(const SAaSysComLargeMsgDescriptor* d, int descriptor)
{
    constexpr const char* function = "AaSysComLargePayloadAlloc";
    // The umask limits the mode given to shm_open(): with 027, 0660 becomes 0640 and the group
    // could not write. The error is kept because fstat() may overwrite errno.
    const int error = fchmod(descriptor, objectMode) ? errno : 0;
    struct stat status {};
    const int statError = fstat(descriptor, &status) ? errno : 0;
    // Keeps the permission bits and drops the file type.
    const unsigned long mode = status.st_mode & 07777;
    if (!error)
        print.in(function).dbg("payload id: %s, shm created with permissions 0%lo", d->id, mode);
    else if (!statError)
        print.wrn("%s(): payload id: %s, shm created, failed to set permissions (errno=%d), actual "
                  "permissions 0%lo",
                  function, d->id, error, mode);
    else
        print.wrn(
            "%s(): payload id: %s, shm created, failed to set permissions (errno=%d), actual permissions "
            "uknown (errno=%d)",
            function, d->id, error, statError);
}

u32 createMapped(SAaSysComLargeMsgDescriptor* d)
{
    constexpr const char* function = "AaSysComLargePayloadAlloc";
    AaDescriptor object;
    if (const u32 result = createObject(d, object))
        return result;
    openToAll(d, object.get());
    // Allocate the memory now: with a full /dev/shm, writing the payload would cause a fatal signal.
    const int error = aaAllocateFile(object.get(), d->size);
    if (error)
        print.err("%s(): Failed to resize shared memory object '%s' to size %u. Errno %d.", function, d->id,
                  d->size, error);
    else
        print.in(function).dbg("Created shm object '%s' of size %u.", d->id, d->size);
    if (!error && map(d, object.get(), function))
        return AaSysComLargeResult_Ok;
    // Removes the half-made object while its name is still known. The caller then clears the id
    // and returns the bytes.
    shm_unlink(d->id);
    return AaSysComLargeResult_SystemCall;
}

// Removes the objects of the daemon's previous run. Its messages are gone with the old pool, so nothing else
// would free them. An object with one more hyphen in its name may belong to a running node "NAME-2".
void removeFormerObjects()
{
    // The closing hyphen keeps a node "NAME" from matching "NAME2".
    const std::string own = std::string(idPrefix) + AaGpuHelpersSharedObjectGetCeName() + '-';
    std::error_code error;
    // Directory entries lack the leading slash that shm_unlink() expects, so it is added. Exactly
    // one hyphen may follow the node's part: for node "N", "/QOXMSG-N-p-x" is removed but
    // "/QOXMSG-N-2-p-x" is kept.
    for (std::filesystem::directory_iterator each("/dev/shm", error), end; !error && each != end;
         each.increment(error))
        if (const std::string id = '/' + each->path().filename().string();
            id.starts_with(own) && id.find('-', own.size()) == id.rfind('-') && shm_unlink(id.c_str()) == 0)
            print.inf("%s(): Removed the payload of a former run, id=[%s]", __func__, id.c_str());
}

} // namespace

u32 AaSysComLargePayloadAlloc(SAaSysComLargeMsgDescriptor* d)
{
    if (!d)
        return AaSysComLargeResult_NullDescriptor;
    setAddress(d, nullptr);
    // An empty payload needs no object, so it gets neither a name nor a reservation.
    if (!d->size)
        return AaSysComLargeResult_Ok;
    prepareId(d->id);
    if (!reserve(d->size))
        return AaSysComLargeResult_PoolExhausted;
    if (const u32 result = createMapped(d)) {
        // Cleared before the bytes are returned, so that a clean-up in between cannot return them
        // again.
        d->id[0] = '\0';
        AaSysComLargePoolUnreserve(d->size);
        return result;
    }
    d->location = AaSysComLargeLocation_Object;
    print.in(__func__).dbg("created and mapped shm for payload, id=%s, size=%u, ptr=%p", d->id, d->size,
                           addressOf(*d));
    return AaSysComLargeResult_Ok;
}

int aaSysComLargePayloadOpen(const SAaSysComLargeMsgDescriptor& d)
{
    // Without O_CREAT a missing object is an error rather than a new empty one, and the mode
    // argument has no effect. A foreign name sets errno itself, since the callers log it.
    return isPayloadId(d) ? shm_open(d.id, O_RDWR, 0770) : (errno = EINVAL, -1);
}

u32 AaSysComLargePayloadLookup(SAaSysComLargeMsgDescriptor* d)
{
    if (!d)
        return AaSysComLargeResult_NullDescriptor;
    // Nothing to map for inline or empty payloads, and a mapping made by this process is used
    // again.
    if (d->location != AaSysComLargeLocation_Object || !d->size || isMappedHere(*d))
        return AaSysComLargeResult_Ok;
    // Drops an address from another process first, so that a failure below leaves NULL and not a
    // pointer that is invalid here.
    setAddress(d, nullptr);
    const AaDescriptor object(aaSysComLargePayloadOpen(*d));
    // Reading beyond the object's end would cause a fatal signal.
    struct stat status {};
    // A larger object is accepted, but one of 1000 bytes is refused for a size of 4096.
    const bool whole = object && fstat(object.get(), &status) == 0 && u64(status.st_size) >= d->size;
    if (!whole)
        print.err("%s(): Failed to open shm for payload, id=[%.*s]. Errno %d.", __func__, int(idSize), d->id,
                  errno);
    if (!whole || !map(d, object.get(), __func__))
        return AaSysComLargeResult_SystemCall;
    print.in(__func__).dbg("payload id: %s, shm mapped to ptr=%p", d->id, addressOf(*d));
    return AaSysComLargeResult_Ok;
}

u32 AaSysComLargePayloadUnlookup(SAaSysComLargeMsgDescriptor* d)
{
    if (!d || d->location != AaSysComLargeLocation_Object || !d->address)
        return AaSysComLargeResult_Ok;
    // Unmaps only what this process mapped. A foreign address is merely forgotten, because
    // unmapping it here could hit unrelated memory.
    if (isMappedHere(*d) && munmap(addressOf(*d), d->size))
        print.wrn("%s: Failed to munmap shm with payload, id=%s, size=%u, p=%p from current address space",
                  __func__, d->id, d->size, addressOf(*d));
    setAddress(d, nullptr);
    return AaSysComLargeResult_Ok;
}

u32 AaSysComLargePayloadFree(SAaSysComLargeMsgDescriptor* d)
{
    if (!d)
        return AaSysComLargeResult_NullDescriptor;
    if (!d->size || d->location != AaSysComLargeLocation_Object)
        return AaSysComLargeResult_Ok;
    // Remembered before setAddress() clears it, for the unmapping and the log lines.
    void* const address = isMappedHere(*d) ? addressOf(*d) : nullptr;
    if (address && munmap(address, d->size))
        print.wrn("%s(): Failed to munmap shm with payload, id=%s, size=%u, p=%p from current address space",
                  __func__, d->id, d->size, address);
    setAddress(d, nullptr);
    // An empty name means that the allocation failed or the object was already freed, so there are
    // no bytes to return.
    if (!d->id[0])
        return AaSysComLargeResult_Ok;
    if (!isPayloadId(*d)) {
        print.wrn("%s(): refused to remove [%.*s]", __func__, int(idSize), d->id);
        return AaSysComLargeResult_Ok;
    }
    // Removes the name only. Other processes that have the object mapped can go on using it, and
    // the memory goes when the last mapping ends.
    if (shm_unlink(d->id)) {
        const int error = errno;
        // An object that is already gone still has its bytes returned below, as its name shows
        // that they were reserved. After other errors the id and the reservation stay, so a later
        // call can try again.
        if (error != ENOENT) {
            print.wrn("%s(): Failed to unlink shm with payload, errno=%d, id=[%s], size=%u", __func__, error,
                      d->id, d->size);
            return AaSysComLargeResult_RemoveFailed;
        }
        print.wrn("%s(): Tried to unlink non-existing shm with payload, errno=%d, id=[%s], size=%u", __func__,
                  error, d->id, d->size);
    } else {
        print.in(__func__).dbg("destroyed shm for payload, id=%s, size=%u, ptr=%p", d->id, d->size, address);
    }
    const u32 size = d->size;
    d->id[0] = '\0'; // a second clean-up of the message finds nothing to do
    AaSysComLargePoolUnreserve(size);
    return AaSysComLargeResult_Ok;
}

void AaSysComLargePoolUnreserve(u32 bytes)
{
    SAaSysComInfo* info = aaSysComInfo();
    if (!isAccountingOn() || !info)
        return;
    // The result of += is the value after this very addition, even if other processes change the
    // counter meanwhile.
    const u32 free = info->largePoolFree += bytes;
    print.in(__func__).dbg("Unreserved %d bytes in large message pool, pool size: %u", int(bytes), free);
    // More free than the pool holds means that bytes were returned without being taken. This is
    // only reported; the counter is not corrected.
    if (free > info->largePoolSize)
        print.wrn("%s(): invalid usage, size=%u is bigger than limitation=%u", __func__, free,
                  info->largePoolSize);
}

// Frees the payload objects of messages that the transport destroys itself. It must not touch the transport.
static void AaSysComCheckAndUnmapLargeMsgPayloadCallback(void* message)
{
    // Shorter messages cannot hold a complete descriptor and are left alone before their header is
    // read.
    constexpr u32 smallest = aaSysComHeaderSize + sizeof(SAaSysComLargeMsgDescriptor);
    if (IPC_getRealMessageSize(message) > smallest) // includes what the transport adds
        AaSysComCheckAndUnmapLargeMsgPayload(message);
}
const TIpcMsgCleanup msgCleanupCallbacksTable[2] = {AaSysComCheckAndUnmapLargeMsgPayloadCallback, nullptr};

void AaSysComInitLargeMsgs()
{
    constexpr u32 megabyte = 1u << 20;
    constexpr u32 noLimit = 0x40000000;
    constexpr const char* function = "AaSysComInitLargeMsgs";
    SAaSysComInfo* info = aaSysComInfo();
    if (!info)
        return;
    removeFormerObjects();
    // Reads one setting and logs the outcome with the text for each case. A missing or unreadable
    // setting gives 0, which callers cannot tell from a configured 0.
    const auto read = [&](const char* tag, const char* found, const char* missing, const char* failed) {
        u32 value = 0;
        const EAaConfigRet result = AaConfigTagGetU32(tag, &value);
        if (result == EAaConfigRet_Ok)
            print.inf(found, function, value);
        else if (result == EAaConfigRet_NotFound)
            print.inf(missing, function);
        else
            print.wrn(failed, function, int(result));
        return result == EAaConfigRet_Ok ? value : 0;
    };
    const u32 megabytes =
        read(aaTagLargeMsgPoolSize, "%s(): Read configured large message pool size limit: %u",
             "%s(): Large message pool size limit not configured, using default value",
             "%s(): Error %d reading large message pool size config tag, using default value");
    if (megabytes)
        print.inf("%s(): Large message pool size limit: %u megabytes", function, megabytes);
    else
        print.inf("%s(): Large message pool size limit 0, large message processing disabled", function);
    // Capped at 4095 megabytes, because 4096 times 1048576 no longer fits in 32 bits; a setting of
    // 5000 gives 4293918720 bytes. With 0, every reservation fails, so only payloads that fit
    // inline work.
    info->largePoolSize = std::min(megabytes, 0xFFFFFFFFu / megabyte) * megabyte;
    info->largePoolFree = info->largePoolSize;

    u32 largest = read(aaTagLargeMsgMaxSize, "%s(): Read configured large message size limit: %u",
                       "%s(): Large message size limit not configured, using default value",
                       "%s(): Error %d reading max large message size config tag, using default value");
    if (largest) {
        print.inf("%s(): Large message size limit: %u bytes", function, largest);
    } else {
        print.inf("%s(): No limitation to large message size", function);
        // Even without a configured limit, one payload can have at most 1073741824 bytes, and it
        // must still find room in the pool.
        largest = noLimit;
    }
    info->largeMaxPayload = largest;
}

void AaSysComInitLargeMsgsEE()
{
    // A slash in the process name would make isPayloadId() refuse this process's own objects, so
    // such a name is replaced by a random one, as is an empty one.
    if (AaProEeGetNameCurrent(t_eeName, sizeof t_eeName) && t_eeName[0] && !std::strchr(t_eeName, '/')) {
        print.inf("%s(): EE name for large payload shm naming: %s", __func__, t_eeName);
    } else {
        AaGpuHelpersRandomStringBuild(t_eeName, sizeof t_eeName);
        print.inf("%s(): Randomized EE name for large payload shm naming: %s", __func__, t_eeName);
    }
    IPC_RegisterEECallbacks(msgCleanupCallbacksTable, std::size(msgCleanupCallbacksTable));
}
