/*
 * Decides whether allocation tracing runs and in which mode, and switches it accordingly. For both
 * questions a RAD parameter takes precedence over a config tag. A change of the enable tag reaches
 * AaMemAdapter_AllocTracing_DeriveEffectiveState(), which compares the wanted state with the
 * current one and calls switchOn() or switchOff() under the config tag lock. The mode is worked
 * out anew at each switch-on, so a mode tag that changes in between is just remembered.
 */
#include "Switch.h"
#include "AaConfigTagLock.h"
#include "AaFormat.h"
#include "AaGuards.h"
#include "AaTagValues.h"
#include "AaWire.h"
#include "Pools.h"
#include "Trace/HeapLog.h"
#include "Trace/Tracing.h"

namespace aamemadapter {
namespace {

constexpr char enableTag[] = "qox.service.aamemadapter.heap.tracing.enable";
constexpr char modeTag[] = "qox.service.aamemadapter.heap.tracing.mode";
constexpr u32 modeKey = aaRadKey("AaMemAdapterHeapTracingMode");

// The mode of the last switch-on; it keeps its value while tracing is off. Atomic, because
// effectiveMode() reads it without the lock.
constinit std::atomic<Mode> effectiveHeapTraceMode{Mode::AaMem};
// Used when the parameter holds no valid mode.
Mode modeConfigTag = Mode::AaMem;

// Holds as long as MallocToFile has the highest value of the modes that can be chosen.
constexpr bool isMode(u32 value)
{
    return value <= u32(Mode::MallocToFile);
}

// A valid parameter wins over the tag. Whatever the source, malloc and mallocToFile need the
// wrapper library; without it the result is aamem, so the effective mode can differ from the
// configured one.
Mode deriveEffectiveMode()
{
    static constexpr char step[] = "AaMemAdapter_AllocTracing_DeriveEffectiveMode";
    const u32 parameter = AaConfigRadGetValue(modeKey);
    std::string source = aaFormat("ERadQox_AaMemAdapterHeapTracingMode: 0x%x=%u", modeKey, parameter);
    const bool byParameter = isMode(parameter);
    // radUndecided is the normal way to leave the choice to the tag, so it causes no warning.
    if (!byParameter && parameter != radUndecided)
        print.wrn(
            "%s: invalid value set for Allocation Tracing mode through %s! (this is ignored and we keep to "
            "current mode)",
            step, source.c_str());
    const Mode mode = byParameter ? Mode(parameter) : modeConfigTag;
    if (!byParameter)
        source = aaFormat("%s=%u", modeTag, u32(mode));
    const char* const by = byParameter ? "through" : "with";
    if (mode == Mode::AaMem) {
        print.inf("%s: aamem-mode set for Allocation Tracing (%s)", step, source.c_str());
    } else if (AaMemAdapter_Helpers_IsDynLibMapped(wrapperLibrary)) {
        print.inf("%s: %s-mode set for Allocation Tracing %s %s%s", step, nameOf(mode), by, source.c_str(),
                  byParameter && mode == Mode::Malloc ? ")" : "");
    } else {
        print.inf("%s: This process is not linked against %s, therefore %s-mode is not possible! (%s-mode "
                  "%sset for "
                  "Allocation Tracing %s %s)",
                  step, wrapperLibrary, nameOf(mode), nameOf(mode), byParameter ? "was " : "", by,
                  source.c_str());
        print.inf("%s: Fallback to aamem-mode!", step);
        return Mode::AaMem;
    }
    return mode;
}

void switchOn()
{
    const Mode mode = deriveEffectiveMode();
    // Stored before tracing begins, so effectiveMode() already gives the new mode when the first
    // block is recorded.
    effectiveHeapTraceMode = mode;
    listenToBlocks(mode == Mode::AaMem); // first: the free of every recorded block must be seen
    beginTracing(mode);
}

// Gives nothing for a null value or a length other than 4 bytes. memcpy() is used because the
// pointer need not be aligned for a u32.
std::optional<u32> wordOf(const void* value, u32 length)
{
    u32 word;
    if (!value || length != sizeof word)
        return {};
    memcpy(&word, value, sizeof word);
    return word;
}

void tracingModeConfigTagListener(const char* name, const void* value, u32 length)
{
    const auto word = wordOf(value, length);
    // Doesn't touch running tracing; the next switchOn() uses the value. A tag without a usable
    // value leaves the last mode in place.
    if (word && isMode(*word))
        modeConfigTag = Mode(*word);
    else if (word)
        print.wrn("%s: invalid value set for Allocation Tracing mode through %s=%u! (this is ignored and we "
                  "keep to "
                  "current mode)",
                  __func__, name, *word);
}

void tracingStateConfigTagListener(const char*, const void* value, u32 length)
{
    AaMemAdapter_AllocTracing_DeriveEffectiveState(wordOf(value, length));
}

} // namespace

void switchOff()
{
    const AaCancelGuard cancel;
    // AaMemAdapter_AllocTracing_DeriveEffectiveState() calls this function with the lock already
    // held, so the same thread has to be able to take it twice.
    const AaConfigTagLock lock;
    if (activeMode() == Mode::Off)
        return;
    // The reverse of the order in switchOn(): blocks are listened to until recording has ended, so
    // no free of a recorded block is missed.
    endTracing();
    listenToBlocks(false);
}

void AaMemAdapter_AllocTracing_DeriveEffectiveState(std::optional<u32> tagValue)
{
    const AaCancelGuard cancel;
    const AaConfigTagLock lock;
    u32 wanted = AaConfigRadGetValue(tracingEnableKey);
    std::string source = aaFormat("ERadQox_AaMemAdapterHeapTracingEnable: 0x%x", tracingEnableKey);
    // 0 and 1 decide at once; a larger value leaves the decision to the tag. With parameter 1 and
    // tag 0 tracing goes on; with an undecided parameter and no tag the default 0 keeps it off.
    if (wanted > 1) {
        if (!tagValue)
            tagValue = aaTagU32(enableTag);
        wanted = tagValue.value_or(0);
        source = tagValue ? enableTag : "default value";
    }
    // A tag value such as 5 is no state and changes nothing. The comparison below also needs
    // wanted to be 0 or 1, because that is what AaMemAdapter_AllocTracing_IsEnabled() returns.
    if (wanted > 1 || !isRunning())
        return;
    if (wanted == AaMemAdapter_AllocTracing_IsEnabled())
        return print.inf("%s: no change of Allocation Tracing state (%s=%u)", __func__, source.c_str(),
                         wanted);
    wanted ? switchOn() : switchOff();
    print.inf("%s: %s Allocation Tracing (%s=%u)", __func__, wanted ? "ENABLED" : "DISABLED", source.c_str(),
              wanted);
}

void AaMemAdapter_AllocTracing_RegisterModeListener()
{
    const AaConfigTagLock lock;
    modeConfigTag = Mode(std::min(aaTagU32(modeTag).value_or(0), u32(Mode::MallocToFile)));
    AaConfigTagRegister(modeTag, tracingModeConfigTagListener);
    print.inf("%s: Registered listener on config tag %s for Allocation Tracing mode", __func__, modeTag);
}

void AaMemAdapter_AllocTracing_RegisterTagListeners()
{
    AaConfigTagRegister(enableTag, tracingStateConfigTagListener);
    print.inf("%s: Registered listener on config tag %s for Allocation Tracing state", __func__, enableTag);
}

Mode effectiveMode()
{
    return effectiveHeapTraceMode;
}

} // namespace aamemadapter

using namespace aamemadapter;

u32 AaMemAdapter_AllocTracing_IsEnabled(void)
{
    // Asks for the active mode, because the effective mode keeps its last value after tracing was
    // switched off.
    return activeMode() != Mode::Off;
}

u32 AaMemAdapter_AllocTracing_CurrentModeIsForAaMemPools(void)
{
    return effectiveMode() == Mode::AaMem;
}

void AaMemAdapter_AllocTracing_GetModeString(char* buffer, u32 length)
{
    // A length of 0 has to stop here, or the index length - 1 below would wrap around.
    if (!buffer || length == 0)
        return;
    aaCopyText(buffer, length, nameOf(effectiveMode()));
    buffer[length - 1] = '\0';
}

// Returns Unknown for a null text or a name that matches no mode. Otherwise it stores the mode as
// a parameter; effectiveHeapTraceMode follows in switchOn().
u32 AaMemAdapter_AllocTracing_SetModeFromString(const char* text, const char* fileName)
{
    for (const Mode mode : {Mode::AaMem, Mode::Malloc, Mode::MallocToFile}) {
        if (!text || strcmp(text, nameOf(mode)) != 0)
            continue;
        if (mode != Mode::AaMem && !AaMemAdapter_Helpers_IsDynLibMapped(wrapperLibrary))
            return EAaMemAdapterModeRet_NoWrapper;
        // Done before the comparison with the current mode, so a new file name is accepted even if
        // the mode stays mallocToFile.
        if (mode == Mode::MallocToFile && fileName) {
            const AaConfigTagLock lock;
            AaMemAdapter_TracePool_mallocToFile_SetDumpFileName(fileName);
        }
        if (mode == effectiveMode())
            return EAaMemAdapterModeRet_AlreadySet;
        AaConfigRadSetValue(modeKey, u32(mode));
        return EAaMemAdapterModeRet_Changed;
    }
    return EAaMemAdapterModeRet_Unknown;
}
