// Decides whether this process leaves a core, and its maximum size.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaDescriptor.h"
#include "AaErrorCoreSettings.h"
#include "AaPro.h"
#include "AaErrorPrint.h"
#include "AaErrorReporting.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

static constexpr rlim_t noCore = 13; // by this limit, the crash handler script knows that no core is wanted

// The soft limit may not exceed the hard one, or setrlimit refuses it. RLIM_INFINITY therefore
// means "as much as the hard limit allows", and with a hard limit of 0 even noCore becomes 0. The
// struct is updated, so callers can print the value that was tried.
static int setSoftCoreLimit(rlim_t wanted, rlimit& limit)
{
    limit.rlim_cur = std::min(wanted, limit.rlim_max);
    return setrlimit(RLIMIT_CORE, &limit);
}

void AaErrorSetCoreRlimit()
{
    rlimit limit;
    if (getrlimit(RLIMIT_CORE, &limit) == 0)
        setSoftCoreLimit(RLIM_INFINITY, limit);
}

// Only the value 1 raises the limit; any other sets it to noCore. Returns 0, or 1 on failure.
u32 AaErrorSetEeDumpLimit(u32 enable)
{
    // Zeroed, because the message below prints rlim_cur even if getrlimit did not fill it.
    rlimit limit{};
    if (getrlimit(RLIMIT_CORE, &limit) != 0) {
        print.err("%s: failed to getrlimit: %s, rlim_cur: %lld, line=%d", __func__, strerrordesc_np(errno),
                  (long long)limit.rlim_cur, __LINE__);
        return 1;
    }
    if (setSoftCoreLimit(enable == 1 ? RLIM_INFINITY : noCore, limit) != 0) {
        print.err("%s: failed to set rlimit: %s, rlim_cur: %lld", __func__, strerrordesc_np(errno),
                  (long long)limit.rlim_cur);
        return 1;
    }
    print.dbg("%s: core dump generation for that EE has been %s!", __func__,
              enable == 1 ? "enabled" : "disabled");
    return 0;
}

u32 AaErrorEeEnableCoreDump()
{
    // Just sets the flag. The process limit follows when configureCoreGenerationForEE runs for a
    // report.
    aaerrorParameters.eeCoreDumpEnabled = 1;
    print.inf("%s(): called for given EE, this->eeCoreDumpEnabled = %d", __func__, 1);
    return 0;
}

u32 AaErrorEeDisableCoreDump()
{
    aaerrorParameters.eeCoreDumpEnabled = 0;
    print.inf("%s(): called for given EE, this->eeCoreDumpEnabled = %d", __func__, 0);
    return 0;
}

// Changes the configuration value that coreSize compares with 1. Returns 0, or 1 if the value
// could not be set.
u32 AaErrorBtsEnableCoreDump()
{
    EAaConfigRet result = AaConfigRadSetMasterValue(aaErrorRadCoreDumpOamEnabled, 1);
    if (result == EAaConfigRet_Ok)
        print.inf("%s(): enabled BTS core dumps - set ERadQox_AaErrorCoreDumpOamEnabled to 1", __func__);
    else
        print.wrn(
            "%s(): failed to enable BTS core dumps: failed to set ERadQox_AaErrorCoreDumpOamEnabled to 1 - "
            "EAaConfigRet = %d",
            __func__, result);
    return result != EAaConfigRet_Ok;
}

u32 AaErrorBtsDisableCoreDump()
{
    EAaConfigRet result = AaConfigRadSetMasterValue(aaErrorRadCoreDumpOamEnabled, 0);
    if (result == EAaConfigRet_Ok)
        print.inf("%s(): disabled BTS core dumps - set ERadQox_AaErrorCoreDumpOamEnabled to 0", __func__);
    else
        print(
            Wrn,
            "%s(): failed to disable BTS core dumps: failed to set ERadQox_AaErrorCoreDumpOamEnabled to 0 - "
            "EAaConfigRet = %d",
            __func__, result);
    return result != EAaConfigRet_Ok;
}

// The size limit of this process's core, or 0. A report must not read tags, because its thread may hold the
// tag store's lock; it uses the values that the observers saw last.
static u32 coreSize(bool inReport)
{
    // Fixed, because the messages should name the exported function and not this helper.
    static constexpr char name[] = "AaErrorGetCoreSize";
    // This value comes first and is both switch and size: if it is not 0, neither the operator's
    // switch nor the tags are looked at.
    if (u32 size = AaConfigRadGetValue(aaErrorRadCoreDump)) {
        print.inf(
            "%s(): core dumping found to be enabled with size = %d, reason: ERadQox_AaErrorCoreDump set",
            name, size);
        return size;
    }
    const SAaErrorParameters& p = aaerrorParameters;
    bool byOperator = AaConfigRadGetValue(aaErrorRadCoreDumpOamEnabled) == 1;
    u32 ignored;
    // The question is whether the tag is set, so the value read is dropped. In a report,
    // coreEnabledTagSet gives the same answer without touching the tag store.
    bool byTag = inReport ? p.coreEnabledTagSet
                          : AaConfigTagGetU32(aaErrorTagCoreEnabled, &ignored) == EAaConfigRet_Ok;
    if (!byOperator && !byTag) {
        print.inf("%s(): core size not found in R&D configuration - core dumps disabled", name);
        return 0;
    }
    // The operator's switch alone gives no size. With the switch at 1 and a size tag of 500 the
    // result is 500; in a report where no size was observed it is 0, which counts as disabled.
    u32 size = inReport ? p.coreSizeTag : 0;
    EAaConfigRet result = inReport ? EAaConfigRet_Ok : AaConfigTagGetU32(aaErrorTagCoreSize, &size);
    if (result != EAaConfigRet_Ok)
        print.wrn("%s(): failed to get config tag %s - EAaConfigRet = %d", name, aaErrorTagCoreSize, result);
    print.inf("%s(): core dumping found to be enabled with size = %d, reason: %s", name, size,
              byOperator ? "ERadQox_AaErrorCoreDumpOamEnabled" : aaErrorTagCoreEnabled);
    return size;
}

// Reduces the size to 0 or 1. Both callers log under the exported function's name.
static u32 coreDumpEnabled(bool inReport)
{
    bool enabled = coreSize(inReport) != 0;
    print.inf(enabled
                  ? "%s(): configured core size found to be greater than 0 => core dumps are enabled"
                  : "%s(): configured core size found to be not greater than zero => core dumps are disabled",
              "AaErrorIsCoreDumpEnabled");
    return enabled;
}

u32 AaErrorGetCoreSize()
{
    return coreSize(false);
}
u32 AaErrorIsCoreDumpEnabled()
{
    return coreDumpEnabled(false);
}
u32 coreDumpEnabledInReport()
{
    return coreDumpEnabled(true);
}

// Values that are not four bytes long are ignored. A name other than the size tag is taken for the
// enabled tag, so register this function for these two tags only.
static void coreTagObserver(const char* name, const void* value, u32 length)
{
    if (length != sizeof(u32))
        return;
    bool size = std::strcmp(name, aaErrorTagCoreSize) == 0;
    // Copied bytewise, as nothing is known about the alignment of value.
    std::memcpy(size ? &aaerrorParameters.coreSizeTag : &aaerrorParameters.coreEnabledTag, value, length);
    if (!size)
        aaerrorParameters.coreEnabledTagSet = true;
}

// Must run before the first report that relies on tags. Until the observer has been called,
// reports see no enabled tag and a size of 0.
void observeCoreTags()
{
    AaConfigTagRegister(aaErrorTagCoreSize, coreTagObserver);
    AaConfigTagRegister(aaErrorTagCoreEnabled, coreTagObserver);
}

u32 configureCoreGenerationForEE()
{
    u32 reason = 0;
    // Outside a shutdown the general setting is tested before the EE's own flag, so if both are
    // off the reason is 3, not 2. During a shutdown only the shutdown setting decides: if it is
    // on, the reason stays 0 without a look at the size or the flag.
    if (!AaProCeShutdownInProgressGet())
        reason = !coreDumpEnabledInReport() ? 3 : aaerrorParameters.eeCoreDumpEnabled ? 0 : 2;
    else if (AaConfigRadGetValue(aaErrorRadCoreInShutdown))
        print.inf("%s: ERadQoxMcu_AaErrorEnableCoreInShutdown enabled!", __func__);
    else
        reason = 1;
    print.inf("%s: %d", __func__, reason);
    // Applies the decision to the process: reason 0 raises the soft limit, any other sets noCore.
    AaErrorSetEeDumpLimit(reason == 0);
    return reason;
}

u32 AaErrorEeCoreExcludePages(void* address, u32 length)
{
    // madvise needs a start on a page boundary, so the start moves down and the length grows by
    // the same amount. With 4096-byte pages, address 0x12345 and length 0x100 give offset 0x345,
    // start 0x12000 and length 0x445. The kernel works on whole pages, so neighbouring data on the
    // same pages is missing from the core too.
    uintptr_t inPage = uintptr_t(address) & uintptr_t(sysconf(_SC_PAGESIZE) - 1);
    void* start = static_cast<char*>(address) - inPage;
    size_t grown = size_t(length) + inPage;
    if (madvise(start, grown, MADV_DONTDUMP) != 0) {
        print.err("%s(): madvise error: %s for %p/%zu (original %p/%u)", __func__, strerrordesc_np(errno),
                  start, grown, address, length);
        return 1;
    }
    print.inf("%s(): memory %p/%zu excluded from core file (original %p/%u)", __func__, start, grown, address,
              length);
    return 0;
}

static bool writeProcFile(const char* path, const char* text)
{
    // There is no O_CREAT, so the file must exist already.
    AaDescriptor file(open(path, O_WRONLY | O_CLOEXEC));
    // Each step runs only if the one before succeeded, and a failed close counts as a failed
    // write.
    return file && aaWriteAll(file.get(), text) && file.close();
}

// Affects this process and the children it forks later, which inherit the filter. Returns 0, or 1
// on failure.
u32 AaErrorCreateDumpFilterFile()
{
    return !writeProcFile("/proc/self/coredump_filter", "27");
}

// The setting belongs to the whole system, not just this process, and writing it needs privileges.
// A failure is logged as a warning and returns 4.
u32 AaErrorWriteSUIDSafeDumpable()
{
    static constexpr char path[] = "/proc/sys/fs/suid_dumpable";
    bool written = writeProcFile(path, "0");
    print(written ? Dbg : Wrn,
          written ? "%s(): written SUID-safe file: %s" : "%s(): failed to written SUID-safe file: %s",
          __func__, path);
    return written ? 0 : 4;
}
