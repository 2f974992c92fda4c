// Caches the R&D parameters that are needed for every message.
#include "AaConfigRad.h"
#include "AaSysComInternal.h"
#include "AaSysComLightLogger.h"
#include "Print.h"

namespace {

struct CachedFlag {
    u32 id;
    std::atomic<u32>* value;
};
constexpr CachedFlag flags[] = {
    {aaRadKey("AaSysComLMsgGwPoolNoLimit"), &aaSysComFlags.largePoolNoLimit},
    {aaRadKey("AaSysComLargeMsgRerouteEnable"), &aaSysComFlags.largeReroute},
    {aaRadKey("AaSysComMsgRerouteEnable"), &aaSysComFlags.reroute},
    {aaRadKey("AaSysComMessageStatisticsEnable"), &aaSysComFlags.messageStatistics},
    {aaRadKey("AaHTTP"), &aaSysComFlags.warnAboutEchoRoutes}};

const char* nameOf(u32 id)
{
    const char* name = AaConfigRadGetTagString(id);
    return name ? name : "";
}

void AaSysComRadObserver(u32 id, u32 value)
{
    for (const CachedFlag& flag : flags) {
        if (flag.id != id)
            continue;
        const u32 before = flag.value->exchange(value);
        if (before != value)
            print.inf("%s(): RAD flag %s (id 0x%08X) changed from 0x%08X to 0x%08X", __func__, nameOf(id), id,
                      before, value);
    }
}

} // namespace

void AaSysComInitEarly()
{
    LightLoggerRegister();
    for (const CachedFlag& flag : flags) {
        *flag.value = AaConfigRadGetValue(flag.id);
        print.inf("%s(): Initial cached RAD flag %s (id 0x%08X) value=0x%08X.", __func__, nameOf(flag.id),
                  flag.id, flag.value->load());
        if (AaConfigRadFlagRegister(flag.id, AaSysComRadObserver))
            print.wrn("%s(): Failed to register RAD flag observer for %s (id 0x%08X)", __func__,
                      nameOf(flag.id), flag.id);
        AaSysComRadObserver(flag.id, AaConfigRadGetValue(flag.id)); // it may have changed in between
    }
}
