// Measures the time from the known master node id to the synchronised R&D parameters of domain 1.
#include "AaConfig.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaStartup.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Print.h"
#include <atomic>
#include <cstring>
#include <string_view>

static std::atomic<u64> begin{0};
static std::atomic<u64> end{0};

static bool synchedTag(char (&buffer)[AACONFIG_TAG_NAME_SIZE], i32& written)
{
    written = AaConfigRadGetDomainSynchedTagString(buffer, sizeof buffer, 1);
    return written >= 1 && written < i32(sizeof buffer);
}

void AaConfigRegisterPostStartupMeasure(void)
{
    char domainTag[AACONFIG_TAG_NAME_SIZE];
    i32 written;
    if (!synchedTag(domainTag, written)) {
        print.err("%s: cannot get QOX R&D doman synched tag name, charsStore=%d", __func__, written);
        return;
    }
    for (const char* tag : {static_cast<const char*>(domainTag), aaTagMasterNid})
        if (AaConfigTagRegisterOneShot(tag, AaConfigMeassurePostStartup))
            print.err("%s: QOX startup time won't work correctly, %s could not be registered.", __func__,
                      tag);
}

void AaConfigMeassurePostStartup(const char* name, const void* value, u32 length)
{
    if (!AaConfigTagDataIsValid(name, value, length))
        return;
    if (end) {
        print.dbg("%s: was called even though time measure finished. name: %s", __func__, name);
        return;
    }
    char domainTag[AACONFIG_TAG_NAME_SIZE];
    i32 written;
    if (!synchedTag(domainTag, written)) {
        print.err("%s: cannot get QOX R&D domain synched tag name, charsStored=%d", __func__, written);
        return;
    }
    const bool isMasterNid = std::string_view(name) == aaTagMasterNid;
    if (!isMasterNid && std::string_view(name) != domainTag) {
        print.err("%s: Unknown tag name received; Name is: %s", __func__, name);
        return;
    }
    u32 word = 0;
    if (length == (isMasterNid ? sizeof(u16) : sizeof(u32)))
        std::memcpy(&word, value, length);
    if (word && isMasterNid && !begin) {
        begin = AaTicks64Get();
        print.dbg("%s: QOX startup time - started time measurement for PostStartup", __func__);
    } else if (word && !isMasterNid) {
        end = AaTicks64Get();
        const u64 ticks = begin ? end - begin : 0;
        print.dbg("%s: QOX startup time - stopped time measurement for %s with %lld ticks", __func__,
                  "PostStartup", static_cast<long long>(ticks));
        AaStartupPrintStartupTime(ticks, 2);
    } else {
        print.wrn("%s: Invalid arguments for tag: %s", __func__, name);
    }
}
