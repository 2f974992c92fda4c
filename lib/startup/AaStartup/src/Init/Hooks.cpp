// The configuration hooks that the start code of a process calls: they fill tags that are still unset.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaTagNames.h"
#include "FileSystem.h"
#include "Startup.h"

namespace {
void defaultU32(const char* name, u32 value)
{
    if (!AaConfigTagIsSet(name))
        AaConfigTagSetU32(name, value);
}

void defaultU16(const char* name, u16 value)
{
    if (!AaConfigTagIsSet(name))
        AaConfigTagSetU16(name, value);
}

void defaultString(const char* name, const char* value)
{
    if (!AaConfigTagIsSet(name))
        AaConfigTagSetString(name, value);
}

u32 tagU32(const char* name)
{
    u32 value = 0;
    AaConfigTagGetU32(name, &value);
    return value;
}

u16 tagU16(const char* name)
{
    u16 value = 0;
    AaConfigTagGetU16(name, &value);
    return value;
}

// Sets the tick rate. Without it, every scaled time is 0, and time-outs and load supervision do not work.
void tickResolution()
{
    defaultU32(aaTagTimeResolution, 1000000000);
}

void configurationFiles()
{
    defaultString(aaTagRadFileLocation, "/rom/swconfig.txt");
    defaultString(aaTagRadOneFileLocation, "/rom/swconfig_oneshot.txt");
    defaultString(aaTagRadLocalFileLocation, "/rom/swconfig_local.txt");
    defaultString(aaTagRadLocalOneFileLocation, "/rpram/swconfig_local_oneshot.txt");
    defaultString(aaTagPcfFileLocation, "/rom/pcf.xml");
}

void watchdog()
{
    static constexpr const char* tag = aaTagWatchdogEnabled;
    static constexpr char step[] = "QoxCePreConfiguration";
    u32 enabled = 0;
    if (!AaStartupRatModeEnabled())
        AaConfigTagSetU32(tag, 1);
    else if (AaConfigTagGetU32(tag, &enabled) == EAaConfigRet_Ok)
        print.inf("%s(): RAT mode enabled, %s is set to %s!", step, tag,
                  enabled == 1 ? "ENABLED" : "DISABLED");
    else
        print.inf("%s(): RAT mode enabled, unknown %s tag value!", step, tag);
}

void publishReadOnlyMark()
{
    static constexpr const char* tag = aaTagFsPersistentReadOnly;
    static constexpr char step[] = "AaStartupPublishTagSettingsInsideVirtualNode";
    if (!AaStartupRatModeEnabled() || !AaConfigTagIsSet(tag))
        return;
    u32 value = 0;
    if (const u32 error = u32(AaConfigTagGetU32(tag, &value)))
        print.wrn("%s: Failed to get tag '%s' value, error = %u", step, tag, error);
    else if (const u32 error = u32(AaConfigTagPublicSetU32(tag, value)))
        print.wrn("%s: Failed to set tag '%s' publicly, error = %u", step, tag, error);
}
} // namespace

void QoxEarlyConfiguration(void)
{
    defaultU32("qox.service.aasyslog.buffersize", 0x400000);
    defaultU32("qox.service.aasyslog.postmortemlogsize", 0x100000);
    defaultU32("qox.service.aasyslog.startuplogsize", 0x100000);
    defaultU32("qox.service.aasyslog.priority", 10);
    defaultU32("qox.service.aasyslog.packetsize", 1472);
    defaultU32("qox.service.aasyslog.flowlow", 100000);
    defaultU32("qox.service.aasyslog.flowmedium", 140000);
    defaultU32("qox.service.aasyslog.flowhigh", 140000);
    defaultU32(aaTagMemAdapterEnabled, 1);
    tickResolution();
}

void QoxCePreConfiguration(void)
{
    if (const u16 ownNid = tagU16(aaTagDaemonOwnNid))
        AaConfigTagSetU16(aaTagOwnNid, ownNid);
    const u32 printIp = tagU32("qox.daemon.startup.print.ip");
    const u32 printPort = tagU32("qox.daemon.startup.print.port");
    if (printIp && printPort) {
        defaultU32(aaTagLogOutputMode, 2);
        defaultU32("qox.service.aasyslog.udpaddress", printIp);
        defaultU32("qox.service.aasyslog.udpport", printPort);
    } else {
        defaultU32(aaTagLogOutputMode, 4);
    }
    AaStartupConfigureFileSystem();
    configurationFiles();
    defaultString(aaTagOsPcfFileLocation, "rom/pcf.xml");
    defaultU32(aaTagMaxCpids, 0x1B01);
    defaultU16(aaTagDynamicCpidStart, 0x1701);
    defaultU16(aaTagDynamicCpidEnd, 0x1B01);
    print.dbg("%s(): IP_STACK_ONLINE setting disabled in QOX. Waiting for TESKA to set the tag", __func__);
    defaultU32(aaTagShellStreamPort, 15007);
    watchdog();
    defaultU32(aaTagTestPortBufferSize, 500000);
}

void QoxCePostConfiguration(void)
{
    const u16 masterNid = tagU16("qox.daemon.startup.master.nid");
    if (masterNid) {
        AaConfigTagPublicSetU16(aaTagMasterNid, masterNid);
    } else if (tagU32(aaTagDaemonTestPort)) {
        if (!AaConfigTagIsSet("qox.daemon.startup.set.masternid.disabled"))
            AaConfigTagPublicSetU16(aaTagMasterNid, tagU16(aaTagDaemonOwnNid));
        AaConfigRadPersistentMemory(2);
    }
    publishReadOnlyMark();
}

void QoxEePreConfiguration(void)
{
    tickResolution(); // some applications do not call QoxEarlyConfiguration
    AaStartupConfigureFileSystem();
    configurationFiles();
    print.dbg("%s(): IP_STACK_ONLINE setting disabled in QOX. Waiting for TESKA to set the tag", __func__);
}

void QoxEePostConfiguration(void)
{
    AaConfigRadPersistentMemory(2);
}

void QoxCeShutdown(void) {}
void QoxEeShutdown(void) {}
