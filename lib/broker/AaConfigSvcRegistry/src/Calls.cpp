// The registry's client functions: they check the arguments and return results in memory for the caller.
#include "AaClock.h"
#include "AaMem.h"
#include "AaSysTime.h"
#include "Registry.h"

using namespace AaConfig::Svc;

namespace {

// Checks arguments and prints the first wrong one. ready() also reports a registry that does not run yet.
class Check {
public:
    // Keeps the pointer, not a copy. Callers pass their __func__, which lives as long as the
    // program; it fills the first %s of each complaint.
    explicit Check(const char* function) : function_(function) {}

    // For NULL, both conditions fail, but only the first is printed, so the second complaint never
    // formats a NULL name. The name must also end within the size of Record::name, because it is
    // stored there.
    Check& name(const char* name)
    {
        return require(name, "%s: Service name is NULL")
            .require(name && aaTextEnds(name, sizeof(Record::name)), "%s: Service name %s is too long", name);
    }
    Check& scope(u32 scope)
    {
        return require(scope >= EAaConfigSvcScope_EE && scope <= EAaConfigSvcScope_GLOBAL,
                       "%s: Given scope %u is invalid", scope);
    }
    // Both parts must be set: an address with a node id but CPID 0 is refused, and the reverse
    // too.
    Check& address(TAaSysComSicad sicad)
    {
        return require(AaSysComSicadGetNid(sicad) && AaSysComSicadGetCpid(sicad),
                       "%s: Given sicad 0x%08X is invalid", sicad);
    }
    Check& pointer(const void* pointer, const char* name)
    {
        return require(pointer, "%s: Given pointer %s is invalid", name);
    }

    // Wrong arguments count before readiness, so a caller is not told to try again with a call
    // that cannot succeed. Callers use the result as a condition, which needs EAaConfigRet_Ok to
    // be 0.
    EAaConfigRet ready() const
    {
        if (!isValid_)
            return EAaConfigRet_InvalidParameter;
        if (AaConfigSvcRegIsLocalReady())
            return EAaConfigRet_Ok;
        print.wrn("%s: SvcReg not ready!", function_);
        return EAaConfigRet_NotReady;
    }

private:
    template <class... Arguments>
    Check& require(bool holds, const char* complaint, Arguments... arguments)
    {
        // Once a check has failed, later ones print nothing.
        if (isValid_ && !holds)
            print.wrn(complaint, function_, arguments...);
        // Never becomes true again after a failed check, whatever the later ones find.
        isValid_ &= holds;
        return *this;
    }

    const char* function_;
    bool isValid_ = true;
};

// Withdraws the offers of ended processes. Returns true if another process of this node offers the service.
bool isOfferedByNeighbour(const Key& key)
{
    bool isOffered = false;
    // The predicate has a second task: while it selects the ended offers, it notes any live one
    // from another process of this node. Offers of other origins are not noted.
    const auto hasEnded = [&](const Offer& offer) {
        const bool ended = isOfEnded(offer);
        isOffered |= offer.origin == Origin::ThisNode && !ended;
        return ended;
    };
    // Covers the removal and its messages, but is released on return, so awaitFormerInstance
    // sleeps without it.
    const AaMutexLock lock(changing);
    std::ranges::for_each(unRegisterServicesIf(hasEnded, &key), publishWithdrawal);
    return isOffered;
}

// The former instance of a program that is restarted at once still offers the service while it ends. It has
// three seconds for that, so a process waits only during its first three seconds.
void awaitFormerInstance(const Key& key)
{
    // The order of the conditions matters. The offer is checked first, so ended offers are
    // withdrawn at least once even if the process is older than three seconds. After that time,
    // the loop ends although the service may still be offered, and registerService decides.
    while (isOfferedByNeighbour(key) && aaNow() - startedAt < 3 * aaSecond)
        AaSysTimeSleep(10, EAaSysTimeScale_Milliseconds);
}

// Returns the records in a new block: their number, and then the result of describe for each.
template <class Result, class Describe>
EAaConfigRet handOver(const Records& records, Result** result, Describe&& describe)
{
    // The caller's pointer stays unchanged here, and also if there is no memory.
    if (records.empty())
        return EAaConfigRet_NotRegistered;
    // services is declared with one element, so the size is counted from its offset. For three
    // SAaConfigSvcAddress of 8 bytes after the 4 bytes of count, this is 4 + 3 * 8 = 28 bytes.
    auto* block = static_cast<Result*>(
        AaMemAlloc(0, u32(offsetof(Result, services) + records.size() * sizeof(Result::services))));
    if (!block)
        return EAaConfigRet_NoMemory;
    block->count = u32(records.size());
    std::ranges::transform(records, &block->services[0], describe);
    *result = block;
    return EAaConfigRet_Ok;
}

} // namespace

EAaConfigRet AaConfigRegisterService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                     u32 sicad)
{
    if (const EAaConfigRet result = Check(__func__).name(name).scope(scope).address(sicad).ready())
        return result;
    // The narrower scopes need only the local readiness, which the check above has tested.
    if (scope == EAaConfigSvcScope_GLOBAL && !AaConfigSvcRegIsReady()) {
        print.wrn("%s: SvcReg not ready for GLOBAL scope!", __func__);
        return EAaConfigRet_NotReady;
    }
    const Key key{name, majorVersion, minorVersion};
    // Must come before the lock below, which would otherwise be held for up to three seconds while
    // others want to change the registry.
    awaitFormerInstance(key);
    // Held for both the registration and its message, so that no withdrawal under the same lock
    // can come between them.
    const AaMutexLock lock(changing);
    Record record = recordOf(key);
    record.scope = scope;
    record.sicad = sicad;
    record.eeId = AaProEeCurrent();
    // A refused registration ends here, before anything is published.
    if (const EAaConfigRet result = registerService({record, Origin::ThisProcess}))
        return result;
    // A service for this process only is not published. For the other scopes, the result depends
    // on the sending.
    return scope == EAaConfigSvcScope_EE || publishRecord(AACONFIG_SVC_REG_PUBLIC_REG_MSG, record)
               ? EAaConfigRet_Ok
               : EAaConfigRet_SendFailed;
}

EAaConfigRet AaConfigUnRegisterService(const char* name, u32 majorVersion, u32 minorVersion)
{
    if (const EAaConfigRet result = Check(__func__).name(name).ready())
        return result;
    const AaMutexLock lock(changing);
    // The key is enough. The removed record brings back the scope, which decides below whether
    // others must be told.
    const auto record = unRegisterService(recordOf({name, majorVersion, minorVersion}), true);
    if (!record)
        return EAaConfigRet_NotRegistered;
    // It was not published when it was registered, so there is nothing to withdraw elsewhere.
    if (record->scope == EAaConfigSvcScope_EE)
        return EAaConfigRet_Ok;
    if (record->scope != EAaConfigSvcScope_CE && record->scope != EAaConfigSvcScope_GLOBAL) {
        print.err("%s: scope %u not allowed", __func__, record->scope);
        return EAaConfigRet_InvalidParameter;
    }
    return publishWithdrawal(*record) ? EAaConfigRet_Ok : EAaConfigRet_SendFailed;
}

EAaConfigRet AaConfigSubscribeService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                      u32 sicad)
{
    const EAaConfigRet result = Check(__func__).name(name).scope(scope).address(sicad).ready();
    // Subscribes only if the check returned EAaConfigRet_Ok; otherwise its result is passed on.
    return result ? result : subscribeService({name, majorVersion, minorVersion}, {sicad, scope});
}

EAaConfigRet AaConfigUnSubscribeService(const char* name, u32 majorVersion, u32 minorVersion, u32 sicad)
{
    const EAaConfigRet result = Check(__func__).name(name).address(sicad).ready();
    // Needs no scope: the key and the address tell which subscription ends.
    return result ? result : unSubscribeService({name, majorVersion, minorVersion}, sicad);
}

EAaConfigRet AaConfigGetService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                SAaConfigSvcGetResult** found)
{
    if (const EAaConfigRet result =
            Check(__func__).name(name).scope(scope).pointer(found, "svcRegGetRsp_ptr").ready())
        return result;
    print.dbg("%s: name = %s, major = 0x%x, minor = 0x%x, scope = %u)", __func__, name, majorVersion,
              minorVersion, scope);
    const Key key{name, majorVersion, minorVersion};
    // Each result has its own minor version, because a lookup can ask for any.
    return handOver(findServices(scope, &key), found, [](const Record& service) {
        return SAaConfigSvcAddress{service.minorVersion, service.sicad};
    });
}

EAaConfigRet AaConfigGetServiceWithTimeout(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                           u32 timeout, SAaConfigSvcGetResult** found)
{
    constexpr u32 pauseMs = 100;
    // Checked once before the loop. Otherwise a wrong argument would be tried until the timeout,
    // or forever with timeout 0. A registry that is not ready also returns here, without waiting.
    EAaConfigRet result = Check(__func__).name(name).scope(scope).pointer(found, "svcRegGetRsp_ptr").ready();
    if (result)
        return result;
    print.dbg("%s: name = %s, major = 0x%x, minor = 0x%x, scope = %u, timeout = %u)", __func__, name,
              majorVersion, minorVersion, scope, timeout);
    // With timeout 250, rest is 250, 150 and 50: three lookups, each followed by a full pause if
    // it fails, so about 300 ms. With timeout 0, the condition is always true and rest stays 0,
    // because min keeps the subtraction from wrapping around.
    for (u32 rest = timeout; rest || !timeout; rest -= std::min(rest, pauseMs)) {
        print.dbg("%s: timeout '%u', rest_time '%u'", __func__, timeout, rest);
        // Any other result is tried again, not only EAaConfigRet_NotRegistered. The last one is
        // returned when the time is over.
        if ((result = AaConfigGetService(name, majorVersion, minorVersion, scope, found)) == EAaConfigRet_Ok)
            break;
        AaSysTimeSleep(pauseMs, EAaSysTimeScale_Milliseconds);
    }
    return result;
}

EAaConfigRet AaConfigReverseLookupOfService(u32 sicad, SAaConfigSvcReverseLookupResult** found)
{
    if (const EAaConfigRet result = Check(__func__).address(sicad).pointer(found, "revLookupRsp_ptr").ready())
        return result;
    // Without a key, the lookup is not limited to one service; the next line keeps those of the
    // given address. If none is left, handOver returns EAaConfigRet_NotRegistered.
    Records services = findServices(EAaConfigSvcScope_GLOBAL);
    std::erase_if(services, [=](const Record& service) { return service.sicad != sicad; });
    return handOver(services, found, [](const Record& service) {
        // The name is written out because __func__ would be "operator()" in this lambda.
        print.dbg("%s: found name '%s', major version '%u', minor version '0x%X', scope '%u'",
                  "AaConfigReverseLookupOfService", service.name, service.majorVersion, service.minorVersion,
                  service.scope);
        // The empty braces set all of the name to zero, so the bytes after the copied text are
        // defined in the caller's block.
        SAaConfigSvcName name{{}, service.majorVersion, service.minorVersion, service.scope};
        aaCopyText(name.name, service.name);
        return name;
    });
}
