#include "AaAssert.h"
#include "AaConfigTag.h"
#include "AaMessage.h"
#include "AaTagNames.h"
#include "Common/Requests.h"
#include "Control/ControlThread.h"
#include "Print.h"

using namespace AaSysComKernelGw;

// Runs with the tag lock held, so it does not wait for the thread that it creates.
static void listenerConfigTag(const char* name, const void* value, u32 length)
{
    static std::atomic<bool> isInitialized{false};
    if (!name || !value || !length) {
        print.wrn("%s(): Invalid parameters, name=%p, value=%p, length=%u.", __func__,
                  static_cast<const void*>(name), value, length);
    } else if (!std::string_view(name).starts_with(aaTagOwnNid)) {
        print.wrn("%s(): Unknown configuration tag, name=%s, value=%p, length=%u.", __func__, name, value,
                  length);
    } else if (length != sizeof(TAaSysComNid)) {
        print.wrn("%s(): Invalid size, length=%u, expected=%u.", __func__, length, u32(sizeof(TAaSysComNid)));
    } else if (aaLoad<TAaSysComNid>(value) && !isInitialized.exchange(true)) { // 0: not known yet
        AaSysComKernelGwCreate();
        AaSysComKernelGwRegisterRouteInfoFile();
    }
}

u32 AaSysComKernelGwInitCe()
{
    AA_ASSERT(EAaConfigRet_Ok == AaConfigTagRegister(aaTagOwnNid, listenerConfigTag));
    return 0;
}

bool AaSysComKernelGwCreate()
{
    constexpr const char* name = "kernel_gw";
    constexpr ControlThreadInParams in{4096, 5, EAaProEuSchedulingPolicy_RealTime};
    TAaProEuId eu;
    const u32 result = AaSysComEuCreateAndStartWithPolicy(&eu, name, kernel_gw, in.stackSize, in.policy,
                                                          in.priority, 0, &in, sizeof in, 0);
    if (result)
        print.err("%s(): Failed to create %s thread, priority=%u stackSize=%u policy=%d, result=%d!",
                  __func__, name, in.priority, in.stackSize, int(in.policy), int(result));
    else
        print.inf("%s(): Successfully created %s thread, euId=%#X priority=%u stackSize=%u policy=%d.",
                  __func__, name, eu, in.priority, in.stackSize, int(in.policy));
    return !result;
}

void AaSysComKernelGwExitCe()
{
    allowExit();
    if (!AaMessage::create(AASYSCOM_KERNELGW_EXIT_MSG, 0, controlThreadSicad).send(AASYSCOM_ADDRESS_NONE))
        print.wrn("%s(): Failed to create request, id=%#x, kernelGwSicAddr=%#x.", __func__,
                  AASYSCOM_KERNELGW_EXIT_MSG, controlThreadSicad);
}
