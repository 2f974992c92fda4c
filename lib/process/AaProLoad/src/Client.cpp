// The supervision calls. Each exchanges a few messages with the load supervision service of its own node.
#include "AaConfigTag.h"
#include "AaProPrint.h"
#include "AaReport.h"
#include "AaSysComAsk.h"
#include "Protocol.h"
#include <cstdio>

namespace {
// In microseconds, which makes 10 s.
constexpr u32 answerTimeout = 10000000;

// A setting that can't be read counts as not disabled, and so does 0; any other value turns the
// supervision off.
bool isDisabled(const char* who, const char* what)
{
    u16 disabled = 0;
    if (AaConfigTagGetU16(supervisionDisabledTag, &disabled) || !disabled)
        return false;
    print.wrn("%s: %s disabled with \"%s\"=%hu!", who, what, supervisionDisabledTag, disabled);
    return true;
}

// As a default argument, __builtin_LINE() gives the line of the call, so the report points to the
// caller and not to this function. snprintf cuts a description after 159 characters.
void report(u32 code, const char* who, const char* text, i32 line = __builtin_LINE())
{
    char description[160];
    snprintf(description, sizeof description, "%s(): %s", who, text);
    aaReport(i32(code), description, aaFileName(__FILE__), line);
}

// Used by registration and deregistration alike. failure is the text reported when the message
// can't be sent; an asker that is not usable is only printed.
template <class Record>
bool send(const AaAsker& asker, TAaSysComMsgId id, const Record& record, const char* who, const char* failure)
{
    if (!asker) {
        print.err("%s(): Invalid CP Id.", who);
        return false;
    }
    const bool sent = asker.send(AaMessage::with(id, record, ownAddress(AAPRO_CMSS_CPID)));
    if (!sent)
        report(aaCodeProNoMemory, who, failure);
    return sent;
}

template <class Record>
TAaProMeasurementIdType ask(const AaAsker& asker, TAaSysComMsgId id, const Record& request, const char* who)
{
    if (!send(asker, id, request, who, "Registration request message can't be created."))
        return 0;
    // Relies on each answer having the id of its request plus 1. New message pairs have to keep to
    // this.
    const AaMessage answer = asker.await({TAaSysComMsgId(id + 1)}, answerTimeout);
    // An answer too short to hold an id is handled like no answer, so as<>() below reads only
    // complete data.
    if (answer.size() < sizeof(TAaProMeasurementIdType)) {
        report(aaCodeProNoAnswer, who, "Received null pointer.");
        return 0;
    }
    const auto measurement = answer.as<TAaProMeasurementIdType>();
    print.inf("%s(): Successful (id=%d).", who, measurement);
    return measurement;
}

// Does not wait for an answer: "Successful" means that the message was sent, not that the service
// knew the measurement.
void tell(TAaSysComMsgId id, TAaProMeasurementIdType measurement, const char* who)
{
    if (send(AaAsker(), id, measurement, who, "Unregistration request message can't be created."))
        print.inf("%s(): Successful (id=%d).", who, measurement);
}
} // namespace

TAaProMeasurementIdType AaProCeCpuLoadSupervisionRegister(u32 level, u32 interval, u32 type, u32 logging,
                                                          TAaSysComSicad address)
{
    static constexpr char who[] = "AaProCeCpuLoadSupervisionRegisterImpl";
    print.inf("%s(level=%d, interval=%d, type=%d, logging=%d, sicAddr=%x).", who, level, interval, type,
              logging, address);
    // Comes before the checks of the arguments, so with the supervision disabled even invalid
    // values give just the warning and 0.
    if (isDisabled(who, "AaProCeCpuLoadSupervision"))
        return 0;
    // Refused before anything is sent, so a bad argument costs no waiting time. Levels 0 to 100
    // pass; 101 does not.
    if (level > 100 || interval == 0 || address == 0) {
        print.err("%s(): Invalid value.", who);
        return 0;
    }
    if (u32(type) > EAaProMeasurementType_Total) {
        print.err("%s(): Invalid measurement type.", who);
        return 0;
    }
    // The values are assigned by position and must follow the order of the fields in the message
    // struct.
    const SAaProCeCpuloadSupervisionRegisterReqMsg request{level, interval, u32(type), logging, address};
    // Named, because its address is printed before the request goes out. If it is not usable, the
    // print is left out and send() reports the error.
    const AaAsker asker;
    if (asker)
        AaSysLogPrint(Inf, "Register with SysCom (cpId=%d)", AaSysComSicadGetCpid(asker.address()));
    return ask(asker, AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG, request, who);
}

void AaProCeCpuLoadSupervisionDeregister(TAaProMeasurementIdType id)
{
    tell(AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG, id, "AaProCeCpuLoadSupervisionDeregisterImpl");
}

TAaProMeasurementIdType AaProCeMemorySupervisionRegister(u32 level, TAaSysComSicad address)
{
    static constexpr char who[] = "AaProCeMemorySupervisionRegisterImpl";
    print.inf("%s(level=%d, sicAddr=%x).", who, level, address);
    if (isDisabled(who, "AaProCeMemorySupervision"))
        return 0;
    if (level > 100 || address == 0) {
        print.err("%s(): Invalid value.", who);
        return 0;
    }
    const SAaProCeMemorySupervisionRegisterReqMsg request{level, address};
    // The temporary asker lives until ask() returns, so it is still there to receive the answer.
    return ask(AaAsker(), AAPRO_CE_MEMORY_SUPERVISION_REGISTER_REQ_MSG, request, who);
}

void AaProCeMemorySupervisionDeregister(TAaProMeasurementIdType id)
{
    tell(AAPRO_CE_MEMORY_SUPERVISION_DEREGISTER_MSG, id, "AaProCeMemorySupervisionDeregisterImpl");
}
