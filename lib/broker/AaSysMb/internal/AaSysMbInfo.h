// The block through which the local broker tells the node's processes where it stands. Only the local broker
// writes it, nobody locks it. A process that detaches forgets its address but keeps the mapping: a thread may
// be about to read.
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

// What the block tells now; all 0 while this process is not attached, which a thread may change meanwhile.
inline SAaSysMbLocalInfo aaMbInfo()
{
    const SAaSysMbLocalInfo* info = std::atomic_ref(localSysMbInfo).load();
    return info ? *info : SAaSysMbLocalInfo{};
}

// Posted once when SysCom is online in the CE; who waits for it posts it again. NULL before AaSysMbLocalInit.
extern SAaSem* aaSysMbSysComReadySem;
// 1 once the broker server of this process has its address.
extern std::atomic<u32> aaSysMbServerThreadRegisteredToSyscom;
