// CPIDs and the EUs that own them.
//
// The CPID table contains the owner's EU id for each CPID, or 0xFFFFFFFF. The router reads it without a lock.
// Dynamic CPIDs are assigned with the registry lock held; static ones are simply taken. A killed process
// leaves its entries in the table. aaSysComFreeDeadCpids finds them with the owner marks, which are written
// before the entries.
#include "AaRTOSApi.h"
#include "AaReport.h"
#include "AaSysComInternal.h"
#include "Names.h"
#include "Print.h"
#include <algorithm>

namespace {

// The start time of the calling EU is remembered per thread, so repeated registrations need only
// one lookup. For another EU it is looked up each time.
u32 startTimeOf(u32 euId)
{
    if (euId != AaProEuCurrent())
        return u32(aaThreadStartTime(euId));
    static constinit thread_local AaSysComOwnerMark own{};
    if (own.euId != euId) // also in a forked child
        own = {euId, u32(aaThreadStartTime(euId))};
    return own.startTime;
}

// A mark has two meanings. For an owned CPID it holds the EU and the low 32 bits of its start
// time; after a release it holds aaSysComCpidFree and the number of that release, by which
// longestFree orders the free CPIDs.
void markOwner(u32 cpid, u32 euId, u32 startTime)
{
    if (auto* owners = aaSysComShared.owners.load())
        owners[cpid] = {euId, startTime};
}

// The names of an EU and its process, for prints.
struct EuNames {
    char process[16] = "unknown";
    char thread[20] = "unknown";
    explicit EuNames(u32 euId)
    {
        AaProEeGetName(euId, process, 15);
        AaProEuGetName(euId, thread, sizeof thread);
    }
};

// Takes the CPID for euId whether or not it has an owner, and without the registry lock. It fails
// only if the CPID lies outside the table.
TAaSysComCpid registerStatic(SAaSysComInfo* info, std::atomic<u32>* cpids, TAaSysComCpid cpid, u32 euId)
{
    constexpr const char* function = "UserRegister";
    if (cpid >= info->maxCpids) {
        userPrint.err("%s: requested Cpid 0x%x is bigger than defined max value 0x%x", function, cpid,
                      info->maxCpids);
        return AASYSCOM_CP_INVALID;
    }
    if (cpid >= info->dynamicCpidFirst && cpid <= info->dynamicCpidLast)
        userPrint.in(function).dbg("static CpId 0x%x for euId 0x%x is in dynamic CpId range", cpid, euId);
    // The mark comes before the entry, so that whoever sees the new owner in the table can already
    // compare its start time.
    markOwner(cpid, euId, startTimeOf(euId));
    const u32 previous = cpids[cpid].exchange(euId);
    // Only a CPID that was free adds a user; taking one over leaves the number unchanged.
    if (previous == aaSysComCpidFree) {
        if (AaProEuIsEuIdValid(euId))
            ++info->users;
    } else {
        const EuNames names(euId);
        userPrint.inf("%s: CpId 0x%x was stolen from euId 0x%x, process %s, thread %s", function, cpid,
                      previous, names.process, names.thread);
    }
    return cpid;
}

// Returns the free dynamic CPID that was released first, or 0 if none is free. The answer to a question of
// its last owner may still come, and the next owner must not take it for its own. Call with the registry
// locked.
u32 longestFree(const SAaSysComInfo* info, const std::atomic<u32>* cpids)
{
    const auto* owners = aaSysComShared.owners.load();
    const auto* holders = aaSysComShared.holders.load();
    if (!owners || !holders)
        return 0; // the process is stopping
    const u32 releases = holders->releases;
    // dynamicCpidLast belongs to the range: a last CPID of 99 gives an end of 100, unless the
    // table is shorter.
    const u32 end = std::min(info->dynamicCpidLast + 1u, u32(info->maxCpids));
    u32 found = 0, longest = 0;
    for (u32 cpid = info->dynamicCpidFirst; cpid < end; ++cpid) {
        if (cpids[cpid] != aaSysComCpidFree)
            continue;
        // For a free CPID, startTime is its release number. With releases at 10, marks of 3 and 8
        // give ages of 7 and 2, so the first is chosen. The unsigned subtraction stays correct
        // when the counter wraps around.
        const u32 since = releases - owners[cpid].load().startTime;
        // The test of found is needed for a CPID of age 0, which is not greater than the initial
        // longest. Among equal ages the lowest CPID wins.
        if (!found || since > longest) {
            found = cpid;
            longest = since;
        }
    }
    return found;
}

// Gives euId a dynamic CPID, or returns AASYSCOM_CP_INVALID if the range is not set, the lock is
// not available or no CPID is free.
TAaSysComCpid registerDynamic(SAaSysComInfo* info, std::atomic<u32>* cpids, u32 euId)
{
    constexpr const char* function = "UserRegister";
    if (!AaSysComDynamicCpidRangeIsSet()) {
        userPrint.wrn("%s: Dynamic CpId area is not set, cannot allocate dynamic cpIds for euId 0x%x",
                      function, euId);
        return AASYSCOM_CP_INVALID;
    }
    // Looked up before the lock is taken, since it may have to read from /proc while others would
    // wait.
    const u32 startTime = startTimeOf(euId);
    {
        AaSysComRegistryLock lock;
        if (!lock) {
            userPrint.wrn("%s: semaphore not initialized yet.", function);
            return AASYSCOM_CP_INVALID;
        }
        // Static registrations do not take the lock, so one may get the CPID between the search
        // and the exchange. The next search then finds it occupied and picks another, until none
        // is left.
        while (const u32 cpid = longestFree(info, cpids)) {
            u32 expected = aaSysComCpidFree;
            markOwner(cpid, euId, startTime);
            if (!cpids[cpid].compare_exchange_strong(expected, euId))
                continue; // taken as a static one just now
            ++info->users;
            // Lets aaSysComOwnerOf tell this assignment from an earlier one of the same CPID.
            if (auto* holders = aaSysComShared.holders.load())
                ++holders->timesGiven[cpid];
            return TAaSysComCpid(cpid);
        }
    }
    if (aaSysComShared.owners) // otherwise, the process is stopping
        userPrint.err(
            "%s: Dynamic CpId found no free Id remaining, not registered! (Total %u registered users.)",
            function, info->users.load());
    return AASYSCOM_CP_INVALID;
}

// The common path of both public registrations. CPID 0 asks for a dynamic CPID, and any other
// value is taken as a static one. Returns the registered CPID, or AASYSCOM_CP_INVALID.
TAaSysComCpid userRegister(TAaSysComCpid cpid, u32 euId)
{
    constexpr const char* function = "UserRegister";
    SAaSysComInfo* info = aaSysComInfo();
    auto* cpids = aaSysComShared.cpids.load();
    if (!info || !cpids) {
        userPrint.wrn("%s: SysCom is not initialized, cannot accept registration for euId 0x%x yet", function,
                      euId);
        return AASYSCOM_CP_INVALID;
    }
    const u32 self = AaProEuCurrent();
    // AaSysComMsgQueueExists and AaSysComMsgQueueCreate work on the calling EU, so the queue of
    // another EU is neither checked nor created here.
    if (euId == self && !AaSysComMsgQueueExists()) {
        userPrint.in(function).wrn(
            "Implicit creation of message queue performed; please avoid this by calling "
            "AaSysComMsgQueueCreate()");
        if (!AaSysComMsgQueueCreate()) {
            userPrint.in(function).err("Implicit creation of message queue FAILED; User can't be registered");
            return AASYSCOM_CP_INVALID;
        }
    }
    if (euId != self && userPrint.isOn()) {
        const EuNames caller(self), target(euId);
        userPrint.in(function).dbg("EU 0x%x %s is registering CPID for another EU 0x%x %s", self,
                                   caller.thread, euId, target.thread);
    }
    const TAaSysComCpid registered =
        cpid ? registerStatic(info, cpids, cpid, euId) : registerDynamic(info, cpids, euId);
    if (registered)
        userPrint.in(function).dbg("Registered user Cpid 0x%x, euId 0x%x", registered, euId);
    return registered;
}

// Returns false if another EU has just taken the CPID.
bool release(SAaSysComInfo* info, std::atomic<u32>* cpids, TAaSysComCpid cpid, u32 owner)
{
    // With owner 0 there is no entry to free, and only the name is cleared.
    if (owner) {
        // Frees the entry only if it still contains the owner that the caller read. If EU 7 was
        // read and EU 9 has registered since, the entry, the number of users and the name stay as
        // they are.
        if (!cpids[cpid].compare_exchange_strong(owner, aaSysComCpidFree))
            return false;
        --info->users;
        // This overwrites the mark after the entry has become free. For a dynamic CPID the
        // registry lock must be held, or a new owner could register in between and lose its mark.
        if (auto* holders = aaSysComShared.holders.load())
            markOwner(cpid, aaSysComCpidFree, ++holders->releases);
    }
    sysComNameClear(cpid);
    return true;
}

// Deregisters every CPID whose owner the test accepts. Returns their number.
template <class Test>
u32 deregisterWhere(Test&& test)
{
    const SAaSysComInfo* info = aaSysComInfo();
    const u32 count = info ? info->maxCpids : 0;
    u32 released = 0;
    // Starts at 1 because AaSysComUserDeregister refuses CPID 0.
    for (u32 cpid = 1; cpid < count; ++cpid)
        if (const u32 owner = aaSysComCpidOwner(cpid); owner && test(owner))
            released += AaSysComUserDeregister(TAaSysComCpid(cpid)) != 0;
    return released;
}

// Visits the owned CPIDs in ascending order until visit returns false. No lock is held, so
// registrations made meanwhile may or may not be seen.
template <class Visit>
void forEachUser(Visit&& visit)
{
    const SAaSysComInfo* info = aaSysComInfo();
    const u32 count = info ? info->maxCpids : 0;
    for (u32 cpid = 0; cpid < count; ++cpid)
        if (aaSysComCpidOwner(cpid) && !visit(cpid))
            return;
}

} // namespace

TAaSysComCpid AaSysComEuUserRegister(TAaSysComCpid cpid)
{
    return userRegister(cpid, AaProEuCurrent());
}

// Registers a CPID for any valid EU, while AaSysComEuUserRegister does so for the calling one. The
// id is checked here because an entry with an invalid EU would lead to no receiver.
TAaSysComCpid AaSysComUserRegister(TAaSysComCpid cpid, u32 euId)
{
    if (!AaProEuIsEuIdValid(euId)) {
        AaSysComRaiseNonFatal(aaCodeSysComInvalidEu,
                              "Not possible to register CPID 0x%x with invalid EU ID 0x%x.", cpid, euId);
        return AASYSCOM_CP_INVALID;
    }
    return userRegister(cpid, euId);
}

// Frees a CPID, whichever EU owns it. The CPID is returned even if it had no owner, another EU has
// just taken it or the registry lock was not available; AASYSCOM_CP_INVALID is returned for CPID
// 0, a CPID outside the table or missing shared memory.
TAaSysComCpid AaSysComUserDeregister(TAaSysComCpid cpid)
{
    SAaSysComInfo* info = aaSysComInfo();
    auto* cpids = aaSysComShared.cpids.load();
    if (!info || !cpids)
        return AASYSCOM_CP_INVALID;
    if (cpid >= info->maxCpids) {
        userPrint.err("%s: Given Cpid 0x%x is bigger than max 0x%x", __func__, cpid, info->maxCpids);
        return AASYSCOM_CP_INVALID;
    }
    const u32 owner = aaSysComCpidOwner(cpid);
    const u32 self = AaProEuCurrent();
    if (owner != self && userPrint.isOn()) {
        const EuNames caller(self), target(owner);
        userPrint.in(__func__).dbg("EU 0x%x %s is deregistering CPID 0x%x for another EU 0x%x %s", self,
                                   caller.thread, cpid, owner, target.thread);
    }
    if (!cpid) {
        userPrint.inf("%s: Given Cpid(0x%x) could not be deregistered", __func__, cpid);
        return AASYSCOM_CP_INVALID;
    }
    userPrint.in(__func__).dbg("Deregistered user Cpid 0x%x, euId 0x%x", cpid, owner);
    // Static CPIDs are released without the lock, just as they are registered. Dynamic ones need
    // it, because a registration could otherwise choose the CPID while its mark is being
    // rewritten.
    if (cpid < info->dynamicCpidFirst || cpid > info->dynamicCpidLast) {
        release(info, cpids, cpid, owner);
        return cpid;
    }
    // Remembers the outcome so that the print happens after the lock has been given back.
    bool released = false;
    {
        AaSysComRegistryLock lock;
        if (lock) {
            release(info, cpids, cpid, owner);
            released = true;
        }
    }
    if (!released)
        userPrint.inf("%s: Given dyn. Cpid(0x%x) not deregistered - SysCom init not ready yet", __func__,
                      cpid);
    return cpid;
}

u32 AaSysComUserQueryEuid(TAaSysComCpid cpid)
{
    return aaSysComCpidOwner(cpid);
}

u32 AaSysComNumberOfUsersQuery()
{
    SAaSysComInfo* info = aaSysComInfo();
    if (!info) {
        userPrint.err("%s: SysCom is not initialized.", __func__);
        return 0;
    }
    u32 count = 0;
    // The comma expression counts the user and yields true, so the walk goes on to the end of the
    // table.
    forEachUser([&](u32) { return ++count, true; });
    // Replaces the running number of users with the one just counted.
    info->users = count;
    return count;
}

// Writes the number of users to users[0] and their CPIDs behind it: CPIDs 5 and 9 give 2, 5, 9.
// The array needs room for maxCpids + 1 numbers, since the caller passes no capacity.
void AaSysComUsersQuery(u32* users)
{
    if (!users) {
        userPrint.err("%s: User not registered or no CPID", __func__);
        return;
    }
    const SAaSysComInfo* info = aaSysComInfo();
    users[0] = info ? AaSysComUserListQuery(users + 1, info->maxCpids) : 0;
}

// Writes at most capacity CPIDs in ascending order and returns how many were written. A result
// equal to capacity may mean that there are more users.
u32 AaSysComUserListQuery(u32* users, u32 capacity)
{
    if (!users || !aaSysComInfo()) {
        userPrint.err("%s: Not registerd CPID or no SysComInfo.", __func__);
        return 0;
    }
    u32 count = 0;
    forEachUser([&](u32 cpid) {
        if (count == capacity)
            return false;
        users[count++] = cpid;
        return true;
    });
    return count;
}

// Frees the CPIDs of all EUs in the calling process, while AaSysComEuCpidsCleanup frees only those
// of the calling EU.
void AaSysComCleanupCpids()
{
    userPrint.in(__func__).dbg("Starting Cpid garbage collector");
    const u32 self = AaProEeCurrent();
    deregisterWhere([=](u32 euId) { return AaProEuIsEuIdValid(euId) && AaRtos::processOfEu(euId) == self; });
    userPrint.in(__func__).dbg("Cpid garbage collector - done");
}

void AaSysComEuCpidsCleanup()
{
    const u32 self = AaProEuCurrent();
    if (const u32 released = deregisterWhere([=](u32 euId) { return euId == self; }))
        userPrint.inf("%s(): Unregistered %u CPIDs.", __func__, released);
}

// Frees CPIDs whose owner no longer runs, for example after its process was killed, and returns
// their number. Each entry first gets the cheap check by its mark; only if that does not settle it
// is the start time of the thread looked up and compared.
u32 aaSysComFreeDeadCpids()
{
    SAaSysComInfo* info = aaSysComInfo();
    auto* cpids = aaSysComShared.cpids.load();
    const auto* owners = aaSysComShared.owners.load();
    if (!info || !cpids || !owners)
        return 0;
    u32 freed = 0;
    u32 lastEu = 0; // most EUs own neighbouring CPIDs
    u64 lastStart = 0;
    for (u32 cpid = 1; cpid < info->maxCpids; ++cpid) {
        u32 euId = cpids[cpid];
        if (euId == aaSysComCpidFree)
            continue;
        const AaSysComOwnerMark mark = owners[cpid];
        if (mark.euId == euId && AaRtos::surelyRuns(euId, mark.startTime))
            continue; // without reading a file of /proc
        // Looks up the start time once per run of equal owners: if one EU owns CPIDs 10 to 12, the
        // value found for 10 serves for 11 and 12.
        if (euId != lastEu) {
            lastEu = euId;
            lastStart = aaThreadStartTime(euId);
        }
        // A mark with another EU id is from a registration that is not complete, perhaps of a killed process.
        const bool alive = mark.euId != euId ? lastStart != 0 : aaSameStart(lastStart, mark.startTime, 32);
        // The start time reveals a reused EU id: if the mark says 500 and the thread with that id
        // started at 90000, the registered owner is dead.
        if (alive)
            continue;
        {
            const AaSysComRegistryLock lock;
            // A new owner may have taken the CPID since euId was read. It then keeps the CPID,
            // which is not counted as freed.
            if (!release(info, cpids, TAaSysComCpid(cpid), euId))
                continue;
        }
        userPrint.wrn("%s: EU 0x%x is gone, CPID 0x%x is free again", __func__, euId, cpid);
        ++freed;
    }
    // Leftovers reported by the RTOS are cleaned up even if no CPID was freed in this pass.
    if (freed || AaRtos::rtos_ee_left_remains())
        AaRtos::rtos_cleanup_zombie_eus(1);
    return freed;
}

// The range counts as set only when both of its bounds are nonzero; registerDynamic refuses to
// assign before that.
u32 AaSysComDynamicCpidRangeIsSet()
{
    const SAaSysComInfo* info = aaSysComInfo();
    return info && info->dynamicCpidFirst && info->dynamicCpidLast;
}
u32 AaSysComOwnNidIsSet()
{
    return aaSysComOwnNid() != 0;
}
// Ignores the EU id and returns 0 in every case.
u32 AaSysComGetEEofEU(u32)
{
    return 0;
}
