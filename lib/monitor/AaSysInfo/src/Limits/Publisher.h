// How indications of overloads are published.
#pragma once
#include "AaSysComTypes.h"
#include "AaSysInfo.h"
#include <functional>

namespace aaSysInfo {

static_assert(sizeof(SAaSysInfoCpuOverloadIndMsg) == 20 &&
              sizeof(SAaSysInfoCpuCoreSetOverloadIndMsg) == 284 &&
              sizeof(SAaSysInfoMemoryOverloadIndMsg) == 16 &&
              sizeof(SAaSysInfoApplicationOverloadIndMsg) == 48 && sizeof(SAaSysInfoFsOverloadIndMsg) == 264);

constexpr u32 overloadBegin = EAaSysInfoOverloadStatus_Begin, overloadEnd = EAaSysInfoOverloadStatus_End;

// An indication that cannot be published is lost, because the overload's state has already changed.
using Publisher = std::function<void(TAaSysComMsgId id, const void* payload, u32 size)>;

} // namespace aaSysInfo
