/*
 * Keeps a name for each CPID. The text stays in a table of the process that set it, while the
 * shared slot holds only the process id and a running index. A query first checks that the slot
 * belongs to this process and then that its index matches the local entry, so a name that was
 * cleared or replaced elsewhere is not returned.
 */
#include "Names.h"
#include "AaSysComInternal.h"
#include "Print.h"
#include <mutex>
#include <string>
#include <unordered_map>

namespace {

struct Name {
    u32 index; // as in the shared slot, unless another process has changed the name since
    std::string text;
};

struct NameTable {
    std::mutex mutex;
    u32 lastIndex = 0;
    std::unordered_map<u32, Name> names;
};

NameTable& table()
{
    static NameTable* only = new NameTable; // EUs may still read names while the process ends
    return *only;
}

std::atomic<AaSysComNameSlot>* slotOf(u32 cpid)
{
    const SAaSysComInfo* info = aaSysComInfo();
    auto* names = aaSysComShared.names.load();
    return info && names && cpid < info->maxCpids ? &names[cpid] : nullptr;
}

} // namespace

void sysComNameClear(TAaSysComCpid cpid)
{
    // The text stays in the local table, but a query no longer returns it because process id 0 is
    // rejected.
    if (auto* slot = slotOf(cpid))
        *slot = {0, 0};
}

TAaSysComCpid AaSysComUserSetName(TAaSysComCpid cpid, const char* name)
{
    auto* slot = slotOf(cpid);
    if (!slot) {
        const SAaSysComInfo* info = aaSysComInfo();
        userPrint.err("%s: aaSysComInfoPidpExtra (%p) is NULL or CpId is too big (0x%x) (max=0x%x) or name "
                      "is NULL (%s)",
                      __func__, static_cast<void*>(aaSysComShared.names.load()), cpid,
                      info ? info->maxCpids : 0, name ? name : "NULL");
        return AASYSCOM_CP_INVALID;
    }
    if (!name || !*name) {
        sysComNameClear(cpid);
        userPrint.in(__func__).dbg("Cp name cleared for 0x%04x", cpid);
        return cpid;
    }
    {
        // The lock also covers the store to the slot, so that threads naming the same CPID leave
        // text and slot with the same index.
        AaMutexLock lock(table().mutex);
        Name& own = table().names[cpid];
        own.index = ++table().lastIndex;
        own.text.assign(name, strnlen(name, 2047));
        *slot = {AaProEeCurrent(), own.index};
    }
    userPrint.in(__func__).dbg("Cp name (%s) set for 0x%04x", name, cpid);
    return cpid;
}

// The result points into the local table and is valid until this process sets the name of the CPID
// again.
const char* AaSysComUserQueryName(TAaSysComCpid cpid)
{
    const auto* slot = slotOf(cpid);
    const AaSysComNameSlot value = slot ? slot->load() : AaSysComNameSlot{};
    if (!value.pid || value.pid != AaProEeCurrent())
        return nullptr;
    AaMutexLock lock(table().mutex);
    const auto found = table().names.find(cpid);
    return found != table().names.end() && found->second.index == value.index ? found->second.text.c_str()
                                                                              : nullptr;
}
