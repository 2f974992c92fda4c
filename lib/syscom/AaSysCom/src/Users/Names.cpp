#include "Names.h"
#include "AaSysComInternal.h"
#include "Print.h"
#include <mutex>
#include <string>
#include <unordered_map>

namespace {

struct Name {
    u32 index; // as in the shared slot; a slot with another one was changed by somebody else since
    std::string text;
};

struct NameTable {
    std::mutex mutex;
    u32 lastIndex = 0;
    std::unordered_map<u32, Name> names;
};

NameTable& table()
{
    static NameTable* only = new NameTable; // EUs may still look at names while the process ends
    return *only;
}

AaSysComNameSlot* slotOf(u32 cpid)
{
    const SAaSysComInfo* info = aaSysComInfo();
    AaSysComNameSlot* names = aaSysComShared.names.load(std::memory_order_acquire);
    return info && names && cpid < info->maxCpids ? &names[cpid] : nullptr;
}

void store(AaSysComNameSlot* slot, AaSysComNameSlot value)
{
    __atomic_store_n(reinterpret_cast<u64*>(slot), aaLoad<u64>(&value), __ATOMIC_RELEASE);
}
AaSysComNameSlot load(const AaSysComNameSlot* slot)
{
    const u64 raw = __atomic_load_n(reinterpret_cast<const u64*>(slot), __ATOMIC_ACQUIRE);
    return aaLoad<AaSysComNameSlot>(&raw);
}

} // namespace

void sysComNameClear(TAaSysComCpid cpid)
{
    if (AaSysComNameSlot* slot = slotOf(cpid))
        store(slot, {0, 0});
}

TAaSysComCpid AaSysComUserSetName(TAaSysComCpid cpid, const char* name)
{
    AaSysComNameSlot* slot = slotOf(cpid);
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
        AaMutexLock lock(table().mutex);
        Name& own = table().names[cpid];
        own.index = ++table().lastIndex;
        own.text.assign(name, strnlen(name, 2047));
        store(slot, {AaProEeCurrent(), own.index});
    }
    userPrint.in(__func__).dbg("Cp name (%s) set for 0x%04x", name, cpid);
    return cpid;
}

const char* AaSysComUserQueryName(TAaSysComCpid cpid)
{
    const AaSysComNameSlot* slot = slotOf(cpid);
    const AaSysComNameSlot value = slot ? load(slot) : AaSysComNameSlot{};
    if (!value.pid || value.pid != AaProEeCurrent())
        return nullptr;
    AaMutexLock lock(table().mutex);
    const auto found = table().names.find(cpid);
    return found != table().names.end() && found->second.index == value.index ? found->second.text.c_str()
                                                                              : nullptr;
}
