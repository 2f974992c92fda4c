// Start and stop of the monitors. Only one thread at a time may make these calls.
#include "AaPro.h"
#include "AaSysInfo.h"
#include "Files/Generations.h"
#include "Monitors/Threads.h"
#include "Sampling/Memory.h"
#include <unistd.h>

using namespace aaSysInfo;

namespace {

constinit ThreadParams ceMemoryThreadParams, ceCpuThreadParams, ceSyscomThreadParams, eeMemoryThreadParams;
pid_t eeThreadOwner; // a forked child has the record, but not the thread
Generations* generations;

constexpr u32 ceStopSeconds = 30, eeStartSeconds = 1, eeStopSeconds = 900, eeSignalledStopSeconds = 1;

void registerFeatureBuffer()
{
    constexpr u32 size = 128 * kiB, severityLevel = 5;
    static bool tried;
    if (std::exchange(tried, true))
        return;
    if (const u32 result = AaSysLogRegisterRingBufferAndAddToSnapshot(
            overloadPrint.featureId, size, severityLevel, true, false, "runtime_AaSysInfoOverload.log"))
        print.err("%s: failed to register featureBuffer ret=%d", __func__, result);
}

bool mayStart(const char* function, const ThreadParams& params)
{
    const u32 status = params.threadStatus;
    if (status != notActive)
        print.err("%s: FAILED to start thread. Thread status = %d", function, status);
    return status == notActive;
}

void start(const char* function, ThreadParams& params, const char* name, TAaProEuEntryPoint body)
{
    constexpr u32 stackSize = 1024, priority = 9;
    params.threadStatus = starting;
    params.terminateThread = false;
    TAaProEuId id;
    if (const int result =
            AaProEuCreateAndStartWithPolicy(&id, name, body, stackSize, EAaProEuSchedulingPolicy_Background,
                                            priority, getThreadNiceLevel(), &params, 0, false)) {
        params.threadStatus = notActive;
        return print.err("%s: OUT FAILED in AaProEuCreateAndStart startRes=%d", function, result);
    }
    print.dbg("%s: OUT", function);
}

bool awaitEnd(const char* function, const ThreadParams& params, u32 seconds)
{
    const u64 deadline = aaNow() + seconds * aaSecond;
    for (u32 status; (status = params.threadStatus) != notActive;)
        if (!awaitChange(params.threadStatus, status, deadline)) {
            print.err("%s: FAILED to stop thread thread. Thread status = %d", function, status);
            return false;
        }
    print.dbg("%s: OUT", function);
    return true;
}

bool stop(const char* function, ThreadParams& params)
{
    if (params.threadStatus == notActive) {
        print.err("%s: FAILED sysinfo thread is not active", function);
        return false;
    }
    params.terminateThread = true;
    wakeWaiters(params.terminateThread);
    return awaitEnd(function, params, ceStopSeconds);
}

void unmap(ThreadParams& params)
{
    if (params.sysInfoShared)
        unmapSharedObject(std::exchange(params.sysInfoShared, nullptr));
}

} // namespace

void AaSysInfoInitCe()
{
    registerFeatureBuffer();
    if (!generations)
        generations = new Generations;
    if (isQuotaSet(memoryFilesQuota))
        AaSysInfoInitMemoryCe();
    if (isQuotaSet(cpuFilesQuota))
        AaSysInfoInitCpuCe();
    if (isQuotaSet(syscomFilesQuota))
        AaSysInfoInitSyscomCe();
}

void AaSysInfoUnInitCe()
{
    if (AaSysInfoSyscomCeIsActive())
        AaSysInfoUnInitSyscomCe();
    if (AaSysInfoCpuCeIsActive())
        AaSysInfoUnInitCpuCe();
    if (AaSysInfoMemoryCeIsActive())
        AaSysInfoUnInitMemoryCe();
    delete std::exchange(generations, nullptr);
}

void AaSysInfoInitEe()
{
    if (isQuotaSet(memoryFilesQuota))
        AaSysInfoInitMemoryEe();
}

void AaSysInfoUnInitEe()
{
    if (AaSysInfoMemoryEeIsActive())
        AaSysInfoUnInitMemoryEe();
}

void AaSysInfoInitMemoryCe()
{
    ThreadParams& params = ceMemoryThreadParams;
    print.dbg("%s: IN memoryThreadStatus=%d", __func__, params.threadStatus.load());
    if (!mayStart(__func__, params))
        return;
    if (!params.sysInfoShared) {
        if (checkSharedObjectExist()) {
            print.wrn("%s: Shared object already exists", __func__);
            removeSharedObject();
        }
        params.sysInfoShared = createSharedObject();
        if (!params.sysInfoShared)
            return print.err("%s: OUT FAILED in createSharedObject=%s", __func__,
                             getSharedObjectName().c_str());
        print.inf("%s: shared object created=%s", __func__, getSharedObjectName().c_str());
    }
    start(__func__, params, "AaSysInfoMemoryCeThread", MemoryCeThread);
}

void AaSysInfoInitCpuCe()
{
    print.dbg("%s: IN", __func__);
    if (mayStart(__func__, ceCpuThreadParams))
        start(__func__, ceCpuThreadParams, "AaSysInfoCPUCeThread", CPUCeThread);
}

void AaSysInfoInitSyscomCe()
{
    print.dbg("%s: IN syscomThreadStatus=%d", __func__, ceSyscomThreadParams.threadStatus.load());
    if (mayStart(__func__, ceSyscomThreadParams))
        start(__func__, ceSyscomThreadParams, "AaSysInfoSyscomCeThread", SyscomCeThread);
}

void AaSysInfoInitMemoryEe()
{
    ThreadParams& params = eeMemoryThreadParams;
    print.inf("%s: IN threadStatus=%d processName=%s", __func__, params.threadStatus.load(),
              memory::getProcessName().c_str());
    if (!mayStart(__func__, params))
        return;
    unmap(params);
    params.sysInfoShared = openSharedObject();
    if (!params.sysInfoShared)
        return print.inf("%s: OUT failed in openSharedObject=%s", __func__, getSharedObjectName().c_str());
    eeThreadOwner = getpid();
    start(__func__, params, "AaSysInfoEeThread", EeThread);
}

void AaSysInfoUnInitMemoryCe()
{
    print.dbg("%s: IN memoryThreadStatus=%d", __func__, ceMemoryThreadParams.threadStatus.load());
    if (stop(__func__, ceMemoryThreadParams)) {
        unmap(ceMemoryThreadParams);
        removeSharedObject();
    }
}

void AaSysInfoUnInitCpuCe()
{
    print.dbg("%s: IN", __func__);
    stop(__func__, ceCpuThreadParams);
    ceCpuThreadParams.threadStatus = notActive;
}

void AaSysInfoUnInitSyscomCe()
{
    print.dbg("%s: IN syscomThreadStatus=%d", __func__, ceSyscomThreadParams.threadStatus.load());
    stop(__func__, ceSyscomThreadParams);
}

void AaSysInfoUnInitMemoryEe()
{
    ThreadParams& params = eeMemoryThreadParams;
    if (eeThreadOwner != getpid())
        params.threadStatus = notActive;
    params.terminateThread = true;
    print.dbg("%s: IN threadStatus=%d", __func__, params.threadStatus.load());
    if (params.threadStatus == starting) {
        params.sysInfoShared->ring();
        awaitChange(params.threadStatus, starting, aaNow() + eeStartSeconds * aaSecond);
    }
    if (const u32 status = params.threadStatus; status != running)
        return print.inf("%s: EXIT sysinfo thread is not active threadStatus=%d", __func__, status);
    params.sysInfoShared->ring();
    if (isShuttingDown()) // a slower thread ends with the process, and the monitor frees its slot
        awaitChange(params.threadStatus, running, aaNow() + eeSignalledStopSeconds * aaSecond);
    else if (awaitEnd(__func__, params, eeStopSeconds))
        unmap(params);
}

u32 AaSysInfoMemoryCeIsActive()
{
    return ceMemoryThreadParams.threadStatus != notActive;
}

u32 AaSysInfoCpuCeIsActive()
{
    return ceCpuThreadParams.threadStatus != notActive;
}

u32 AaSysInfoSyscomCeIsActive()
{
    return ceSyscomThreadParams.threadStatus != notActive;
}

u32 AaSysInfoMemoryEeIsActive()
{
    return eeMemoryThreadParams.threadStatus != notActive;
}
