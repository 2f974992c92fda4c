// When the daemon starts, it disables the algorithms of sshd that two tags list.
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaTagValues.h"
#include "Handlers.h"
#include "SshdParameter.h"

namespace AaNet {
namespace {

struct Family {
    const char *name, *tag;
    SshdParameter parameter;
};
constexpr Family algosData[] = {{"MAC", "qox.service.aanet.sshd.disable_macs", macs},
                                {"KEX", "qox.service.aanet.sshd.disable_kex", kexAlgorithms}};

bool hardenSshdConfig(const Family& family)
{
    EAaConfigRet read;
    const std::optional<std::string> unwanted = aaTagText(family.tag, &read);
    if (!unwanted || unwanted->empty()) {
        print.inf("%s: Not disabling SSHD %s algorithms (configRet = %d, algosToDisable = \"%s\")", __func__,
                  family.name, read, unwanted ? "" : "null");
        return false;
    }
    const std::string list = "-" + *unwanted;
    const EAaPEXORet result = AaPEXO_sshd_SetParam(family.parameter, list.c_str(), forThisRun);
    if (result)
        print.wrn("%s: Failed to disable SSHD %s algorithms! (pexoRetVal = %d, algosBlacklist = \"%s\")",
                  __func__, family.name, result, list.c_str());
    else
        print.inf("%s: SSHD %s algorithms disabled (algosBlacklist = \"%s\")", __func__, family.name,
                  list.c_str());
    return !result;
}

u32 sshdConfigHardeningThread(void*)
{
    AaConfigRadWaitConfigurationFile(); // this early, only this file can set the parameter
    if (AaConfigRadGetValue(aaRadKey("AaNetSshdHardeningDisable"))) {
        print.inf("%s: Skipping sshd_config hardening due to RAD flag", __func__);
    } else if (std::ranges::count_if(algosData, hardenSshdConfig)) {
        print.inf("%s: Crypto algorithms disabled, reloading SSHD configuration", __func__);
        AaPEXO_sshd_configReload();
    }
    return 0;
}

} // namespace

void aaNetSshdConfigHardening()
{
    constexpr u32 stackSize = 2048;
    constexpr TAaProEuPriority priority = 4;
    TAaProEuId eu;
    if (AaProEuCreateAndStart(&eu, "sshdConfigHardeningThread", sshdConfigHardeningThread, stackSize,
                              priority, nullptr, 0))
        print.wrn("%s: Unable to start sshdConfigHardeningThread, all algorithms stay enabled.", __func__);
}

} // namespace AaNet
