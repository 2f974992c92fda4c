#include "AaAssert.h"
#include "AaAtFork.h"
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaGpuIdFifo.h"
#include "AaPEXO.h"
#include "AaPro.h"
#include "AaProcFile.h"
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Pool.h"
#include "Print.h"
#include "Threads.h"
#include <cstdlib>
#include <cstring>
#include <new>
#include <sys/stat.h>
#include <unistd.h>

namespace AaRtos {

const SFlagCacheInfo* debugFlag = nullptr;
ManagementBlock* rtos_core = nullptr;
SharedTables* rtos_tables = nullptr;
u8* ipcMsgPool = nullptr;
u32* rtosPidMapPtr = nullptr;
HistoryRecord* rtos_msg_history = nullptr;
i32 msgPoolSize = 0;
char rtos_eeName[15] = "";
std::atomic<u32> eeShutdownFlag = 0;
std::atomic<u32> forceCleanMsgPayload = 0;
std::atomic<bool> online = false;
bool severalProcessors = false;
bool isDaemon = false;
Process thisProcess{};
thread_local constinit ThreadState thisThread{};

} // namespace AaRtos

using namespace AaRtos;

namespace {

constexpr const char* managementObject = "AARTOSAPI_SHM_MGMT";
constexpr const char* tablesObject = "AARTOSAPI_SHM_TABLES";
constexpr const char* poolObject = "AARTOSAPI_SHM_IPCS_MSGS";
constexpr const char* pidMapObject = "AARTOSAPI_SHM_PID_MAP";
constexpr const char* historyObject = "AARTOSAPI_SHM_MSG_HISTORY";
constexpr const char* poolSizeTag = "sys.ce.msgpool.size";
constexpr u32 defaultPoolMegabytes = 4;
constexpr u32 maxPoolMegabytes = 2047; // sizes are signed 32-bit numbers
constexpr u32 maxPidMax = 1u << 22;
constexpr u32 forceCleanPayload = aaRadKey("AaRTOSApiForceCleanPayload");
constexpr u64 timeToCall = aaSecond; // how long a stop waits for the threads' next calls
constexpr u32 poolFromDevice = 1;    // AaPEXO_cma_getState(): the device library provides the pool

std::atomic<u32> exitingThread{0}; // see exitFollows

i32 readPoolSize()
{
    u32 megabytes = 0;
    if (AaConfigTagGetU32(poolSizeTag, &megabytes) != EAaConfigRet_Ok)
        megabytes = defaultPoolMegabytes;
    if (megabytes == 0 || megabytes > maxPoolMegabytes) {
        print.err("%s: Tag %s is set to %u, Message Pool Size value must be greater than 0, taking default "
                  "value %u",
                  "getMsgPoolSize", poolSizeTag, megabytes, defaultPoolMegabytes);
        megabytes = defaultPoolMegabytes;
    }
    return i32(megabytes << 20);
}

u32 readPidMax()
{
    char text[24];
    if (aaReadProcFile("/proc/sys/kernel/pid_max", text) < 0)
        aaFail(aaCodeTransport, "failed to open /proc/sys/kernel/pid_max during CE init");
    u32 value = 0;
    if (std::sscanf(text, "%u", &value) != 1)
        aaFail(aaCodeTransport, "failed to read /proc/sys/kernel/pid_max during CE init");
    if (value > maxPidMax)
        aaFail(aaCodeTransport, "read value from /proc/sys/kernel/pid_max exceeds 2^^22");
    return value;
}

u32 pidNamespace()
{
    struct stat info{};
    return stat("/proc/self/ns/pid", &info) == 0 ? u32(info.st_ino) : 0; // 0 without /proc
}

// Ends the process if its PID namespace is not the daemon's. The node identifies threads by their ids, and in
// another namespace, the same ids belong to other threads.
void requirePidNamespaceOfNode()
{
    const u32 own = pidNamespace(), node = rtos_core->pidNamespace;
    if (own == node || own == 0 || node == 0)
        return;
    fprintf(stderr,
            "%s: the node named %s runs in another container (PID namespace); start the program there\n",
            program_invocation_short_name, AaGpuHelpersSharedObjectGetCeName());
    exit(1);
}

// Creates and maps an object filled with zeros. Processes of an earlier run keep the one that they have
// mapped.
void* createObject(const char* name, size_t size)
{
    return aaCreateSharedObject(name, size) ? OpenAndMapShmObj(name, size) : nullptr;
}

void createPool()
{
    if (AaPEXO_cma_getState() != poolFromDevice) {
        ipcMsgPool = static_cast<u8*>(createObject(poolObject, size_t(msgPoolSize)));
        return;
    }
    AaPEXO_cma_processInit();
    u64 virtualAddress = 0;
    if (AaPEXO_cma_alloc(u32(msgPoolSize), &virtualAddress, &rtos_core->poolPhysicalAddress) != EAaPEXORet_Ok)
        print.err("%s: PEXO can not allocate memory and provide physical CMA address", "RTOS_InitCe");
    auto* address = reinterpret_cast<void*>(virtualAddress);
    print.inf("%s: CMA shared memory: physical pool addr=%p -> virtual pool addr=%p size=%u)", "RTOS_InitCe",
              reinterpret_cast<void*>(rtos_core->poolPhysicalAddress), address, u32(msgPoolSize));
    ipcMsgPool = static_cast<u8*>(address);
    if (address != nullptr)
        std::memset(address, 0, size_t(msgPoolSize));
}

// Maps the pool. Its size, which the CE has chosen, is stored at its beginning.
void mapPool()
{
    if (AaPEXO_cma_getState() == poolFromDevice) {
        AaPEXO_cma_processInit();
        u64 virtualAddress = 0;
        if (AaPEXO_cma_getVirtAddress(rtos_core->poolPhysicalAddress, &virtualAddress) != EAaPEXORet_Ok) {
            print.err("%s: PEXO can not provide virtual CMA address", "RTOS_InitEe");
            return;
        }
        auto* address = reinterpret_cast<void*>(virtualAddress);
        msgPoolSize = i32(static_cast<Zone*>(address)->size);
        print.inf("%s: CMA memory segment: physical pool addr=%p -> virtual pool addr=%p size=%u",
                  "RTOS_InitEe", reinterpret_cast<void*>(rtos_core->poolPhysicalAddress), address,
                  u32(msgPoolSize));
        ipcMsgPool = static_cast<u8*>(address);
        return;
    }
    auto* zone = static_cast<Zone*>(OpenAndMapShmObj(poolObject, sizeof(Zone)));
    if (zone == nullptr)
        return;
    msgPoolSize = i32(zone->size);
    UnmapShmObj(zone, sizeof(Zone));
    ipcMsgPool = static_cast<u8*>(OpenAndMapShmObj(poolObject, size_t(msgPoolSize)));
}

void initMutex(pthread_mutex_t* mutex, int type)
{
    if (aaSharedMutexInit(mutex, type) != 0)
        aaFail(1, "mutex operation failed");
}

void learnProcess()
{
    const u32 id = u32(getpid());
    thisProcess = {id, processWord(id, aaThreadStartTime(id))};
}

// A child that continues without exec begins as a process without queues.
void afterFork()
{
    learnProcess();
    thisThread = {};
    exitingThread = 0;
    beingCancelled = 0;
    new (&msgQueueCleanupLock) std::mutex; // another thread may have held it
}

void identifyProcess()
{
    if (thisProcess.id == 0)
        aaAtFork(nullptr, nullptr, afterFork);
    learnProcess();
    severalProcessors = sysconf(_SC_NPROCESSORS_ONLN) > 1;
    debugFlag = Helpers::Common::LightLogger::getFlagInfo(print.featureId);
}

void RTOS_RadObserver(u32 key, u32 value)
{
    if (key != forceCleanPayload)
        return;
    forceCleanMsgPayload = value > 0;
    print.inf("%s: SysCom message payload cleaning by default is %s", __func__,
              value > 0 ? "enabled" : "disabled");
}

bool threadLives(const Slot& slot)
{
    return aaSameStart(aaThreadStartTime(thisProcess.id, slot.threadId), slot.threadStart, 32);
}

// Ends the process's other threads that have a queue: wakes those that wait for messages, whose call then
// ends them, and may cancel the others. The process's first thread only stops waiting, and if the process is
// about to exit, so do all. Returns whether threads are left; with Cancel::Detached, only cancelled ones
// count.
enum class Cancel { None, Detached, All };
bool endThreads(Cancel which)
{
    const std::lock_guard noneCloses(msgQueueCleanupLock);
    bool someAreLeft = false;
    for (u32 id = 1; id < slotCount; ++id) {
        Slot& slot = rtos_core->eus[id];
        if (slot.euId == 0 || slot.process != thisProcess.word || id == thisThread.rtosId || slot.zombie != 0)
            continue;
        const bool waits = slot.receiveState != 0;
        if (!threadLives(slot)) {
            print.in(__func__).dbg("marking eu for cleanup (rtosId=0x%x, euId=0x%x, name=%-.14s)", id,
                                   u32(slot.euId), slot.euName);
            slot.zombie = 1;
        } else if (waits || (!isExitNear() && slot.threadId != thisProcess.id)) {
            if (waits)
                sem_post(&slot.wakeUp);
            else if (const int error = which == Cancel::None ? 0 : cancelThread(id, which == Cancel::All))
                print.wrn("%s: unable to cancel an EU: 0x%x, errno #%d (%s)", "RTOS_ExitEe", u32(slot.euId),
                          error, strerrordesc_np(error));
            someAreLeft |= which != Cancel::Detached || isCancelled(id);
        }
    }
    return someAreLeft;
}

// Returns whether threads are left after the time.
bool awaitThreads(Cancel which, u64 time)
{
    bool someAreLeft;
    for (const u64 end = aaNow() + time; (someAreLeft = endThreads(which)) && aaNow() < end;)
        usleep(1000);
    return someAreLeft;
}

// Lets main end its threads itself before it cancels them, because a cancelled C thread keeps its mutexes.
u32 cancelThreads(void*)
{
    usleep(timeToCall / 1000);
    return endThreads(Cancel::All);
}

} // namespace

namespace AaRtos {

ThreadStays::ThreadStays()
{
    ++thisThread.stays;
}

ThreadStays::~ThreadStays()
{
    --thisThread.stays;
}

void stopFollows()
{
    u32 runs = 0;
    eeShutdownFlag.compare_exchange_strong(runs, 1);
}

void exitFollows()
{
    exitingThread = u32(gettid());
}

bool isExitNear()
{
    return exitingThread != 0;
}

// Blocks if the process is about to end. But if the thread has disabled cancellation, this returns, because
// the thread may hold a lock that the stop needs.
static void awaitExit()
{
    int cancellation;
    if (!isExitNear() || exitingThread == u32(gettid()))
        return;
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancellation);
    if (cancellation != PTHREAD_CANCEL_ENABLE)
        return;
    RTOS_msgQueueDestroy();
    for (;;)
        pause();
}

void endThread()
{
    awaitExit();
    thisThread.isEnding = true;
    pthread_exit(nullptr);
}

bool isThreadEnding()
{
    return thisThread.isEnding || isCancelled(thisThread.rtosId);
}

bool canReceive()
{
    const ThreadState& me = thisThread;
    return attached() && eeShutdownFlag != 2 && me.rtosId != 0 && isOpen(me.rtosId) &&
           rtos_core->eus[me.rtosId].euId == me.euId;
}

u32 rtos_check_shutdown()
{
    if (eeShutdownFlag.load() != 2)
        return 0;
    if (thisThread.stays != 0)
        return 1;
    const u32 tid = u32(gettid()), calls = ++thisThread.blockedCalls;
    if (calls == 1 && tid == thisProcess.id) // it may call on and on
        print.inf("%s: EE: 0x%x, application is going down...", __func__, thisProcess.id);
    else if (calls == 1)
        print.inf("%s: EE: 0x%x, application is going down. Exit EU with euid=0x%x, call cnt=%u", __func__,
                  thisProcess.id, tid, calls);
    awaitExit();
    if (!isExitNear() && tid != thisProcess.id && calls == 1 && !thisThread.exitAnnounced)
        endThread();
    return 1;
}

bool refused(const char* function)
{
    if (rtos_check_shutdown() != 0 && thisThread.blockedCalls == 1)
        print.wrn("%s: IPC is blocked due to EE shutdown", function);
    return true;
}

} // namespace AaRtos

void RTOS_InitCe()
{
    LightLoggerEarlyRegister();
    identifyProcess();
    isDaemon = true;
    msgPoolSize = readPoolSize();
    rtos_core = static_cast<ManagementBlock*>(createObject(managementObject, sizeof(ManagementBlock)));
    AA_ASSERT(rtos_core != 0);
    rtos_tables = static_cast<SharedTables*>(createObject(tablesObject, sizeof(SharedTables)));
    AA_ASSERT(rtos_tables != 0);
    rtos_core->pidMax = readPidMax();
    rtos_core->pidNamespace = pidNamespace();
    createPool();
    AA_ASSERT(ipcMsgPool != 0);
    rtosPidMapPtr = static_cast<u32*>(createObject(pidMapObject, rtos_core->pidMax * sizeof(u32)));
    AA_ASSERT(rtosPidMapPtr != 0);
    u32 status = AaGpuEuIdFifo_Init(freeIds(), 0, slotCount - 1);
    AA_ASSERT(status != 1);
    RTOS_ipcInitCe(ipcMsgPool, u64(msgPoolSize));
    for (Shelf& shelf : rtos_tables->shelves) {
        initMutex(&shelf.mutex, PTHREAD_MUTEX_ERRORCHECK);
        initShelf(shelf);
    }
    initMutex(&rtos_core->shmIpcMutex, PTHREAD_MUTEX_RECURSIVE);
    initMutex(&rtos_core->analyserMutex, PTHREAD_MUTEX_RECURSIVE);
    for (u32 id = 0; id < slotCount; ++id) {
        Slot& slot = rtos_core->eus[id];
        initMutex(&slot.mutex, PTHREAD_MUTEX_ERRORCHECK);
        slot.queueHead = slot.ownedHead = noOffset;
        slot.queueTail = noOffset;
        slot.moving = noOffset;
        rtos_tables->inboxes[id].word = closedInbox;
        rtos_core->usage[id] = -1;
    }
    rtos_msg_history =
        static_cast<HistoryRecord*>(createObject(historyObject, historyLength * sizeof(HistoryRecord)));
    AA_ASSERT(rtos_msg_history != 0);
}

void RTOS_InitEe(const char* eeName)
{
    const bool first = thisProcess.id == 0;
    identifyProcess();
    eeShutdownFlag = 0;
    if (eeName != nullptr) {
        size_t length = strnlen(eeName, sizeof rtos_eeName - 1);
        std::memcpy(rtos_eeName, eeName, length);
        rtos_eeName[length] = '\0';
    }
    aaMapSharedObject(rtos_core, managementObject);
    AA_ASSERT(rtos_core != 0);
    requirePidNamespaceOfNode();
    print.inf("%s: init rtos proc table: eeName=%s, STARTADR=%p, ENDADR=%p, nof proc=%u", __func__,
              rtos_eeName, static_cast<void*>(rtos_core),
              static_cast<void*>(reinterpret_cast<u8*>(rtos_core + 1) - 1), slotCount);
    aaMapSharedObject(rtos_tables, tablesObject);
    AA_ASSERT(rtos_tables != 0);
    AaGpuEuIdFifo_CreateSemaphoreForEe();
    aaMapSharedObject(rtosPidMapPtr, pidMapObject, rtos_core->pidMax * sizeof(u32));
    AA_ASSERT(rtosPidMapPtr != 0);
    if (ipcMsgPool == nullptr)
        mapPool();
    AA_ASSERT(ipcMsgPool != 0);
    RTOS_ipcInitEe(ipcMsgPool);
    print.inf(
        "%s: init rtos ipc pool: eeName=%s, pool STARTADR=%p, ENDADR=%p, size=%ld, total pages=%ld, page "
        "offset=%ld, page addr=%p",
        __func__, rtos_eeName, static_cast<void*>(ipcMsgPool), static_cast<void*>(ipcMsgPool + msgPoolSize),
        long(rtos_ipcZone->size), long(rtos_ipcZone->totalPages), long(rtos_ipcZone->pageOffset),
        static_cast<void*>(ipcMsgPool + rtos_ipcZone->pageOffset));
    aaMapSharedObject(rtos_msg_history, historyObject, historyLength * sizeof(HistoryRecord));
    AA_ASSERT(rtos_msg_history != 0);
    if (eeName != nullptr)
        pthread_setname_np(pthread_self(), rtos_eeName);
    online = true;
    if (first)
        disownFormerProgram();
    rtos_cleanup_zombie_eus(1);
}

void RTOS_InitRad()
{
    forceCleanMsgPayload = AaConfigRadGetValue(forceCleanPayload) > 0;
    if (u32 result = u32(AaConfigRadFlagRegister(forceCleanPayload, RTOS_RadObserver)); result != 0)
        print.wrn("%s: Failed to register RAD flag observer for 0x%08X result=%u", __func__,
                  forceCleanPayload, result);
    print.inf("%s: SysCom message payload cleaning by default is %s", __func__,
              forceCleanMsgPayload != 0 ? "enabled" : "disabled");
    LightLoggerRegister();
}

void RTOS_LateInit()
{
    RTOS_InitRad();
    print.inf("%s: finished, MsgPoolSize=%u bytes, AaRTOS MsgHeaderSize=%lu bytes", __func__,
              u32(msgPoolSize), static_cast<unsigned long>(sizeof(Message)));
}

// The shared objects stay mapped, because a thread that could not be ended may still use them. Threads
// without a queue are not ended and may write to any message of the process. So this frees only unread
// messages; the others are freed after the end of the process.
void RTOS_ExitEe()
{
    print.inf("%s: entered", __func__);
    if (!attached())
        return;
    AaCancelGuard cancel;
    atexit(RTOS_EUCleanupNotify); // a thread that runs exit() has to reach its end
    if (eeShutdownFlag.exchange(2) == 2)
        return; // another thread does this

    // main may destroy what the threads use, so it first waits for their next call. Then it continues, to
    // join those that it can join.
    if (awaitThreads(Cancel::None, timeToCall) && !isExitNear()) {
        awaitThreads(Cancel::Detached, timeToCall / 2);
        TAaProEuId eu;
        AaProEuCreateAndStart(&eu, "AaRTOSCancel", cancelThreads, 16384, 12, nullptr, 0);
    }
    if (thisThread.rtosId != 0)
        rtos_core->eus[thisThread.rtosId].zombie = 1;
    rtos_cleanup_zombie_eus(0);
    thisThread.rtosId = 0;
    thisThread.cached = nullptr;
    online = false;
    print.inf("%s: finished", __func__);
}

void RTOS_ExitCe()
{
    print.inf("%s: entered", __func__);
    AaGpuEuIdFifo_Uninit();
    if (AaPEXO_cma_getState() == 0)
        CleanUpShm(poolObject);
    CleanUpShm(tablesObject);
    CleanUpShm(managementObject);
    print.inf("%s: finished", __func__);
}
