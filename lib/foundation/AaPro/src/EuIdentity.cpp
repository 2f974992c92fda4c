// Ids and names of threads and processes. Threads that this process started are found in the EU map, all
// others in /proc.
#include "AaAtFork.h"
#include "AaEuSelf.h"
#include "AaProPrint.h"
#include "AaProcFile.h"
#include "AaWire.h"
#include "EuMap.h"
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <sys/prctl.h>
#include <unistd.h>

constinit thread_local u32 aaOwnEuId = 0;

namespace {
constexpr u32 defaultPidMax = 32767;

// A forked child has a copy of the memory, but another thread id.
[[maybe_unused]] const int forkHook = aaAtFork(nullptr, nullptr, [] { aaOwnEuId = 0; });

void readProc(const char* step, const char* path, char* text, size_t size)
{
    if (aaReadProcFile(path, text, size) < 0 && errno != ENOENT && errno != ESRCH)
        print.wrn("%s: open() failed for %s, errno=%d (%s)", step, path, errno, strerror(errno));
}

char* copyName(char* buffer, u32 length, const char* name)
{
    aaCopyText(buffer, length, name);
    return buffer;
}

char* commOf(u32 id, char* buffer, u32 length)
{
    if (!id || !buffer || !length) {
        print.err("%s: invalid parameter, euId = %d, length = %d, buffer = %p", "AaProGetCommForEuId", id,
                  length, static_cast<void*>(buffer));
        return nullptr;
    }
    char path[32], comm[32];
    snprintf(path, sizeof path, "/proc/%u/comm", id);
    readProc("AaProGetCommForEuId", path, comm, sizeof comm);
    comm[strcspn(comm, "\n")] = 0;
    return copyName(buffer, length, comm);
}

// The calling process's name, read once. A new name is written to the other entry, so readers need no lock.
struct EeName {
    char text[AAPRO_EE_NAME_LENGTH];
};
constinit EeName eeNames[2] = {};
constinit std::atomic<const EeName*> eeName = nullptr;
constinit std::mutex eeNameLock;

const EeName* readEeName()
{
    std::lock_guard<std::mutex> held(eeNameLock);
    EeName* place = &eeNames[eeName.load() == &eeNames[0]];
    commOf(AaProEeCurrent(), place->text, sizeof place->text);
    eeName.store(place, std::memory_order_release);
    return place;
}
} // namespace

void aaEeNameChanged()
{
    readEeName();
}

TAaProEuId AaProEuCurrent(void)
{
    if (__builtin_expect(aaOwnEuId == 0, 0))
        aaOwnEuId = u32(gettid());
    return aaOwnEuId;
}

TAaProEeId AaProEeCurrent(void)
{
    return u32(getpid());
}

u32 AaProGetPidMax(void)
{
    static std::atomic<u32> pidMax{0};
    u32 value = pidMax.load(std::memory_order_relaxed);
    if (!value) {
        char text[24];
        readProc("AaProGetPidMax", "/proc/sys/kernel/pid_max", text, sizeof text);
        value = u32(strtoul(text, nullptr, 10));
        if (!value)
            value = defaultPidMax;
        pidMax = value;
    }
    return value;
}

u32 AaProEuIsEuIdValid(TAaProEuId euId)
{
    return euId >= 1 && euId < AaProGetPidMax();
}

u64 AaProEuGetSystemId(TAaProEuId euId)
{
    if (euId == aaEuCurrent())
        return u64(pthread_self());
    SAaProTidMapEntry entry;
    return euMapFind(euId, entry) ? u64(entry.thread) : 0;
}

char* AaProEuGetName(TAaProEuId euId, char* buffer, u32 length)
{
    if (!euId || !buffer || !length) {
        print.err("%s: invalid parameter, length = %d, buffer = %p", "AaProEuGetName", length,
                  static_cast<void*>(buffer));
        return nullptr;
    }
    SAaProTidMapEntry entry;
    if (euMapFind(euId, entry))
        return copyName(buffer, length, entry.name);
    commOf(euId, buffer, length);
    if (*buffer)
        return buffer;
    print.err("%s: Can't obtain euName, euId = %d euName = %s", "AaProEuGetName", euId, buffer);
    return nullptr;
}

char* AaProEuGetNameCurrent(char* buffer, u32 length)
{
    if (!buffer || !length) {
        print.err("%s: invalid parameter, length = %d, buffer = %p", "AaProEuGetNameCurrent", length,
                  static_cast<void*>(buffer));
        return nullptr;
    }
    if (myTidMapEntry)
        return copyName(buffer, length, myTidMapEntry->name);
    static constinit thread_local char kernelName[16] = {};
    if (!*kernelName)
        prctl(PR_GET_NAME, kernelName);
    return copyName(buffer, length, kernelName);
}

char* AaProEeGetName(TAaProEuId euId, char* buffer, u32 length)
{
    char path[32], status[320];
    snprintf(path, sizeof path, "/proc/%u/status", euId);
    if (aaReadProcFile(path, status, sizeof status) < 0)
        print.wrn("%s: open() failed for %s, errno=%d", __func__, path, errno);
    return commOf(u32(aaProcNumber(status, "Tgid:")), buffer, length);
}

char* AaProEeGetNameCurrent(char* buffer, u32 length)
{
    if (!buffer || !length) {
        print.err("%s: invalid parameter, length = %d, buffer = %p", "AaProEeGetNameCurrent", length,
                  static_cast<void*>(buffer));
        return nullptr;
    }
    const EeName* name = eeName.load(std::memory_order_acquire);
    return copyName(buffer, length, (name ? name : readEeName())->text);
}

u32 AaProGetMode(void)
{
    return 1;
}

void AaProInitEeEarly(void)
{
    if (myTidMapEntry)
        return;
    auto* entry = new SAaProTidMapEntry;
    entry->id = AaProEuCurrent();
    entry->thread = pthread_self();
    prctl(PR_GET_NAME, entry->name);
    euMapAdd(entry);
    myTidMapEntry = entry;
}
