// Tags that show the progress of the start, as semaphores for which an EU can wait.
#include "AaConfigReadiness.h"
#include "AaConfigTag.h"
#include "AaSem.h"
#include "AaTagNames.h"
#include "Print.h"
#include <cstring>
#include <string_view>

SAaSem* AaConfigMasterNidSem = nullptr;
SAaSem* AaConfigOwnNidSem = nullptr;
SAaSem* AaConfigDynCpidSem = nullptr;
SAaSem* AaConfigMbServerSem = nullptr;
SAaSem* AaConfigMblocalSem = nullptr;

namespace {

struct Readiness {
    const char* tag;
    SAaSem** semaphore;
    u32 length; // 0: any value means ready; otherwise a non-zero value of this length
};
const Readiness readiness[] = {
    {aaTagMasterNid, &AaConfigMasterNidSem, sizeof(u16)},
    {aaTagSysComRemoteReady, &AaConfigOwnNidSem, 0},
    {aaTagSysComRegisterDynamicReady, &AaConfigDynCpidSem, 0},
    {aaTagBrokerServerOnline, &AaConfigMbServerSem, sizeof(u32)},
    {aaTagBrokerLocalOnline, &AaConfigMblocalSem, 0},
};

} // namespace

// The CE calls this twice, because it also runs the start of an EE. So an observer is registered only
// together with its semaphore. Otherwise, each set would post twice.
void aaConfigCreateReadiness()
{
    for (const Readiness& ready : readiness)
        if (!*ready.semaphore) {
            AaSemCreateC(ready.semaphore, 0);
            AaConfigTagRegister(ready.tag, AaConfigTagListener);
        }
}

void aaConfigAwait(SAaSem* readiness)
{
    if (!readiness)
        return;
    AaSemWait(readiness);
    AaSemPost(readiness);
}

u32 AaConfigTagDataIsValid(const char* name, const void* value, u32 length)
{
    if (name && value && length)
        return 1;
    print.err("%s: Invalid config tag arguments: name=%p value=%p length=%d", __func__, name, value, length);
    return 0;
}

void AaConfigTagListener(const char* name, const void* value, u32 length)
{
    if (!AaConfigTagDataIsValid(name, value, length))
        return;
    for (const Readiness& ready : readiness) {
        if (std::string_view(name) != ready.tag || (ready.length && ready.length != length))
            continue;
        u32 word = 0;
        std::memcpy(&word, value, ready.length);
        if (*ready.semaphore && (word || !ready.length))
            AaSemPost(*ready.semaphore);
        return;
    }
    print.wrn("%s: Unknown tag name received from AaConfig %s", __func__, name);
}
