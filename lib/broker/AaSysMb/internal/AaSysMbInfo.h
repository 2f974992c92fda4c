// The state of the message broker, in memory that all processes of the node map. Only the CE writes it,
// without a lock. A detached process keeps the mapping, because another thread may still read it.
#pragma once
#include "AaSem.h"
#include "AaSysMb.h"
#include <atomic>

constexpr auto* aaMbInfoName = "AASYSMB_SHMEM_LOCAL_INFO";
static_assert(sizeof(SAaSysMbLocalInfo) == 12);

inline u32 aaMbIsServerOnline(SAaSysMbLocalInfo* info)
{
    return std::atomic_ref(info->serverOnline).load();
}
inline u32 aaMbIsLocalOnline(SAaSysMbLocalInfo* info)
{
    return std::atomic_ref(info->localOnline).load();
}

// Returns a copy of the state, all 0 while this process is not attached. Another thread may change that.
inline SAaSysMbLocalInfo aaMbInfo()
{
    const SAaSysMbLocalInfo* info = std::atomic_ref(localSysMbInfo).load();
    return info ? *info : SAaSysMbLocalInfo{};
}

// Posted when SysCom is online in the CE. A thread that has waited for it posts it again for the next one.
// NULL before AaSysMbLocalInit.
extern SAaSem* aaSysMbSysComReadySem;
// 1 as soon as the broker server of this process has its SysCom address.
extern std::atomic<u32> aaSysMbServerThreadRegisteredToSyscom;
