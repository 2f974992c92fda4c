// CPU affinity from a tag, the test plug-in and the small notifications of the start-up.
#include "AaConfigTag.h"
#include "AaCpu.h"
#include "AaPEXO.h"
#include "AaPro.h"
#include "AaTagNames.h"
#include "Startup.h"
#include <cstring>
#include <dlfcn.h>
#include <utility>

void* handle_libQOX_SCT = nullptr;

// Works on the calling EU. The old mask is returned only after a real change; 0 stands for an
// unset tag, a rejected mask, a failed call and a mask that already matched.
u32 AaStartupSetCpuAffinityMaskFromTag(const char* tagName)
{
    if (!tagName) {
        print.wrn("%s: Invalid attribute tag name given as parameter", __func__);
        return 0;
    }
    u32 wanted;
    if (AaConfigTagGetU32(tagName, &wanted) != EAaConfigRet_Ok)
        return 0;
    const TAaProEuId eu = AaProEuCurrent();
    const u32 old = AaCpuAffinityGetCoreMask(eu);
    if (wanted == 0) {
        print.wrn("%s('%s'): Invalid CPU affinity mask 0x%x set in tag", __func__, tagName, wanted);
        return 0;
    }
    if (old == 0) {
        print.wrn("%s('%s'): Invalid CPU affinity mask 0x%x returned from AaCpuAffinityGetCoreMask", __func__,
                  tagName, old);
        return 0;
    }
    if (old == wanted)
        return 0;
    if (AaCpuAffinitySetCoreMask(eu, wanted) == -1) {
        print.wrn("%s('%s'): Changing CPU affinity mask from 0x%x to 0x%x failed", __func__, tagName, old,
                  wanted);
        return 0;
    }
    print.inf("%s('%s'): CPU affinity mask changed from 0x%x to 0x%x", __func__, tagName, old, wanted);
    return old;
}

void AaStartupTryRegisterTbtsQoxTest(void** handle)
{
    print.inf("%s: Looking for libQOX_SCT.so", __func__);
    *handle = nullptr;
    // The first path that loads ends the search. "./" means the current directory, while the name
    // without a slash makes dlopen use the library search path.
    for (const char* path : {"./libQOX_SCT.so", "libQOX_SCT.so", "/opt/QOX/libQOX_SCT.so"}) {
        // Keep the code in memory: the plug-in's tests may still run after the stop has closed it.
        *handle = dlopen(path, RTLD_LAZY | RTLD_NODELETE);
        if (*handle)
            break;
        print.inf("%s: %s", __func__, dlerror());
    }
    if (!*handle)
        return;
    // Clears any older error. A symbol's address may legally be null, so only dlerror after dlsym
    // tells whether the lookup failed.
    dlerror();
    void* symbol = dlsym(*handle, "registerTbtsQoxTest");
    if (const char* error = dlerror()) {
        print.inf("%s: %s", __func__, error);
        dlclose(*handle);
        *handle = nullptr;
        return;
    }
    print.inf("%s: libQOX_SCT.so successfully found.", __func__);
    // A lookup without an error may still give null; then nothing is called, but the handle stays
    // open for the caller.
    if (symbol)
        reinterpret_cast<void (*)()>(symbol)();
}

// The pointer is cleared before the close, so a second call finds null and does not close the same
// handle again.
void aaStartupClosePlugin()
{
    if (handle_libQOX_SCT)
        dlclose(std::exchange(handle_libQOX_SCT, nullptr));
}

void AaStartupNotifySystemReady(void)
{
    print.dbg("%s: IN", __func__);
    if (const i32 result = AaPEXO_system_notifyReady())
        print.wrn("%s: failed to notify QOX readiness to the system manager, reason %d", __func__, result);
    print.dbg("%s: OUT", __func__);
}

// Accepts one tag with one value and then publishes the node's own id as the master's. Anything
// else is logged and changes nothing.
void AaStartupConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || !length) {
        print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%d)",
                  __func__, static_cast<const void*>(name), value, length);
        return;
    }
    if (strcmp(name, "qox.service.aasyscom.qox.master") != 0) {
        print.wrn("%s: Unknown tag name received from AaConfig %s", __func__, name);
        return;
    }
    const char* text = static_cast<const char*>(value);
    // The value need not end in a zero byte, so its length limits the search. "TRUE" passes with
    // length 4, or with length 5 if the fifth byte is zero; "TRUE1" with length 5 and "TRU" with
    // length 3 are refused.
    if (strnlen(text, length) != 4 || memcmp(text, "TRUE", 4) != 0) {
        print.err("%s: %s tag - not expected value %.*s", __func__, name, int(length), text);
        return;
    }
    u16 ownNid = 0;
    AaConfigTagGetU16(aaTagDaemonOwnNid, &ownNid);
    if (AaConfigTagPublicSetU16(aaTagMasterNid, ownNid))
        print.wrn("%s: Failed to set config-tag AASYSCOM_CONFIG_TAG_MASTERNID!", __func__);
}
