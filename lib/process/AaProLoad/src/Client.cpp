// The supervision calls: a short talk with the load supervision service of the own node.
#include "AaConfigTag.h"
#include "AaProPrint.h"
#include "AaReport.h"
#include "AaSysCom.h"
#include "AaWire.h"
#include "Protocol.h"
#include <cstdio>
#include <cstring>

namespace {
constexpr u32 answerTimeout = 10000000;

bool isDisabled(const char* what)
{
    u16 disabled = 0;
    if (AaConfigTagGetU16(supervisionDisabledTag, &disabled) || !disabled)
        return false;
    print.wrn("%s: %s disabled with \"%s\"=%hu!", what, what, supervisionDisabledTag, disabled);
    return true;
}

void report(u32 code, const char* who, const char* text, i32 line = __builtin_LINE())
{
    char description[160];
    snprintf(description, sizeof description, "%s(): %s", who, text);
    aaReport(i32(code), description, aaFileName(__FILE__), line);
}

// An address for one talk.
class Caller {
public:
    explicit Caller(const char* who) : cpid_(AaSysComUserRegister(0, AaProEuCurrent()))
    {
        if (!cpid_)
            print.err("%s(): Invalid CP Id.", who);
    }
    void leave()
    {
        if (cpid_)
            AaSysComUserDeregister(cpid_);
    }
    explicit operator bool() const { return cpid_; }
    TAaSysComSicad address() const { return ownAddress(cpid_); }

private:
    TAaSysComCpid cpid_;
};

bool send(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad sender, const char* who,
          const char* kind)
{
    void* message = AaSysComMsgCreate(id, size, ownAddress(loadSupervisionCpid));
    if (!message) {
        char text[80];
        snprintf(text, sizeof text, "%s request message can't be created.", kind);
        report(aaCodeProNoMemory, who, text);
        return false;
    }
    memcpy(AaSysComMsgGetPayload(message), payload, size);
    AaSysComMsgSendS(&message, sender);
    return true;
}

TAaProMeasurementIdType ask(TAaSysComMsgId id, const void* payload, u32 size, const char* who)
{
    Caller caller(who);
    if (!caller)
        return 0;
    TAaProMeasurementIdType result = 0;
    if (send(id, payload, size, caller.address(), who, "Registration")) {
        const u16 filter[] = {1, u16(id + 1)};
        void* answer = AaSysComMsgReceiveSelective(answerTimeout, filter);
        if (answer && AaSysComMsgGetPayloadSize(answer) >= sizeof result) {
            result = aaLoad<u32>(AaSysComMsgGetPayload(answer));
            print.inf("%s(): Successful (id=%d).", who, result);
        } else {
            report(aaCodeProNoAnswer, who, "Received null pointer.");
        }
        AaSysComMsgDestroy(&answer);
    }
    caller.leave();
    return result;
}

void tell(TAaSysComMsgId id, TAaProMeasurementIdType measurement, const char* who)
{
    Caller caller(who);
    if (caller && send(id, &measurement, sizeof measurement, caller.address(), who, "Unregistration"))
        print.inf("%s(): Successful (id=%d).", who, measurement);
    caller.leave();
}
} // namespace

TAaProMeasurementIdType AaProCeCpuLoadSupervisionRegister(u32 level, u32 interval, u32 type, u32 logging,
                                                          TAaSysComSicad address)
{
    static constexpr char who[] = "AaProCeCpuLoadSupervisionRegisterImpl";
    print.inf("%s(level=%d, interval=%d, type=%d, logging=%d, sicAddr=%x).", who, level, interval, type,
              logging, address);
    if (isDisabled("AaProCeCpuLoadSupervision"))
        return 0;
    if (level > 100 || interval == 0 || address == 0) {
        print.err("%s(): Invalid value.", who);
        return 0;
    }
    if (u32(type) > EAaProMeasurementType_Total) {
        print.err("%s(): Invalid measurement type.", who);
        return 0;
    }
    const SAaProCeCpuloadSupervisionRegisterReqMsg request{level, interval, u32(type), logging, address};
    return ask(AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG, &request, sizeof request, who);
}

void AaProCeCpuLoadSupervisionDeregister(TAaProMeasurementIdType id)
{
    tell(AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG, id, "AaProCeCpuLoadSupervisionDeregisterImpl");
}

TAaProMeasurementIdType AaProCeMemorySupervisionRegister(u32 level, TAaSysComSicad address)
{
    static constexpr char who[] = "AaProCeMemorySupervisionRegisterImpl";
    print.inf("%s(level=%d, sicAddr=%x).", who, level, address);
    if (isDisabled("AaProCeMemorySupervision"))
        return 0;
    if (level > 100 || address == 0) {
        print.err("%s(): Invalid value.", who);
        return 0;
    }
    const SAaProCeMemorySupervisionRegisterReqMsg request{level, address};
    return ask(AAPRO_CE_MEMORY_SUPERVISION_REGISTER_REQ_MSG, &request, sizeof request, who);
}

void AaProCeMemorySupervisionDeregister(TAaProMeasurementIdType id)
{
    tell(AAPRO_CE_MEMORY_SUPERVISION_DEREGISTER_MSG, id, "AaProCeMemorySupervisionDeregisterImpl");
}
