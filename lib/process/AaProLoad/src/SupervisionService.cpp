// The daemon's load supervision service. One EU measures for all supervisions of the node.
#include "AaConfigTag.h"
#include "AaProLoadServices.h"
#include "AaServiceEu.h"
#include "CpuLoadSupervision.h"
#include "MemorySupervision.h"

namespace {
constexpr char service[] = "AaProCpuMemSupervisionService";

struct Kind {
    TAaSysComMsgId id;
    const char* name; // for the prints
};
// Takes the number and the printed name from the same token, so the two can't drift apart.
#define KIND(id)                                                                                             \
    Kind                                                                                                     \
    {                                                                                                        \
        id, #id                                                                                              \
    }

// Whether the message has at least size bytes. If not, prints an error with the message's name.
bool holds(const AaMessage& message, u32 size, Kind kind)
{
    if (message.size() < size)
        print.err("%s(%s): Received null pointer.", service, kind.name);
    return message.size() >= size;
}

// Builds the row that creates a supervision, starts it and answers with its id. The response's
// number must directly follow the request's, as 0x0B4C follows 0x0B4B and 0x0B51 follows 0x0B50.
template <class Record, class T>
AaServer::Row registration(Kind kind, SupervisionMgr<T>& all)
{
    const auto handle = [kind, &all](AaMessage& message) {
        // Stays 0 if the request is refused. Real ids start at 1, so the client can tell the
        // difference.
        TAaProMeasurementIdType id = 0;
        if (!holds(message, sizeof(Record), kind)) {
            // An empty message gets no response, while one that is merely too short is answered
            // with id 0.
            if (message.size() == 0)
                return;
        } else if (T* supervision = all.create(message.as<Record>(), AaSysComClient(message.sender()))) {
            // Starting comes before the response. A memory supervision takes its first sample
            // here, so its client may receive an overload indication before it learns the id.
            supervision->start();
            id = supervision->id();
        } else {
            print.err("%s(%s): create() returned null pointer.", service, kind.name);
        }
        sendFromService(kind.id + 1, &id, sizeof id, message.sender(), "sendResponse");
    };
    return {kind.id, 0, handle};
}

// Calls use with the supervision whose id is in the message. A timer's message may arrive after the
// supervision has ended.
template <class T, class Use>
AaServer::Row withSupervision(Kind kind, SupervisionMgr<T>& all, Use use,
                              EAaSysLogSeverityLevel unknown = Wrn)
{
    // The row outlives this function, so the handler keeps its own copy of use but refers to the
    // caller's manager.
    const auto handle = [kind, &all, use, unknown](AaMessage& message) {
        if (!holds(message, sizeof(u32), kind))
            return;
        if (T* supervision = all.find(message.as<u32>()))
            use(*supervision);
        else
            print(unknown, "%s(%s): find() returned null pointer.", service, kind.name);
    };
    return {kind.id, 0, handle};
}

// Stops the supervision first, because its timer would otherwise go on sending messages for an id
// that no longer exists. The reference is invalid after destroy(), so callers must not touch the
// supervision again.
template <class T>
void end(T& supervision, SupervisionMgr<T>& all)
{
    supervision.stop();
    all.destroy(supervision.id());
}

template <class T>
AaServer::Row deregistration(Kind kind, SupervisionMgr<T>& all)
{
    // An unknown id is an error here, since a client sent it. For a timer's message it is just a
    // warning.
    return withSupervision(
        kind, all, [&all](T& supervision) { end(supervision, all); }, Err);
}

// Removes a supervision whose client was killed, because that client cannot deregister it.
template <class T>
AaServer::Row evaluation(Kind kind, SupervisionMgr<T>& all)
{
    // The check runs when the timer's message arrives, so a supervision may outlive its client by
    // up to one period.
    return withSupervision(kind, all, [&all](T& supervision) {
        if (!supervision.client.isProcessGone())
            return supervision.snapshot();
        // The print uses the supervision and so has to come before end(), which destroys it.
        print.inf("%s: Process %u is gone, ending its supervision (id=%d).", service,
                  supervision.client.process(), supervision.id());
        end(supervision, all);
    });
}

void serve()
{
    // The managers are declared before the server because its rows refer to them and they must
    // outlive it.
    SupervisionMgr<MemorySupervision> memory;
    SupervisionMgr<CpuLoadSupervision> cpu;
    print.inf("%s started.", service);
    // The lambda picks the public log() without arguments, which an overloaded method's name alone
    // would not do.
    const auto log = [](CpuLoadSupervision& supervision) { supervision.log(); };
    AaServer server(print, service,
                    {
                        registration<SAaProCeCpuloadSupervisionRegisterReqMsg>(
                            KIND(AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG), cpu),
                        deregistration(KIND(AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG), cpu),
                        evaluation(KIND(AAPRO_CE_CPULOAD_SUPERVISION_TIMER_MSG), cpu),
                        withSupervision(KIND(AAPRO_CE_CPULOAD_SUPERVISION_LOGTIMER_MSG), cpu, log),
                        registration<SAaProCeMemorySupervisionRegisterReqMsg>(
                            KIND(AAPRO_CE_MEMORY_SUPERVISION_REGISTER_REQ_MSG), memory),
                        deregistration(KIND(AAPRO_CE_MEMORY_SUPERVISION_DEREGISTER_MSG), memory),
                        evaluation(KIND(AAPRO_CE_MEMORY_SUPERVISION_TIMER_MSG), memory),
                    });
    // Has to be set before run(), which handles the messages.
    server.onUnknown = [](AaMessage& message) {
        print.err("%s: Discarding unknown message (id=0x%x).", service, message.id());
    };
    server.run();
}

constinit AaServiceEu
    supervisionEu({"AaProCmss", {AAPRO_CMSS_CPID}, 4096, 12, EAaProEuSchedulingPolicy_Background, 1}, serve);
} // namespace

void AaProCpuMemSupervisionInit()
{
    u16 disabled = 0;
    // The service stays enabled if the tag is missing, can't be read or is 0. Any other value
    // keeps the EU from being started, so no supervision can be registered.
    if (AaConfigTagGetU16(supervisionDisabledTag, &disabled) == EAaConfigRet_Ok && disabled) {
        print.wrn("%s: AaProCpuMemSupervision disabled with \"%s\"=%hu!", __func__, supervisionDisabledTag,
                  disabled);
        return;
    }
    // Only a missing CPID is reported here. Other results of start() pass without a print.
    if (supervisionEu.start() == AaServiceEu::Start::NoCpid)
        print.err("%s: Registering service to SysCom unsuccessful, service not started!", service);
}

// Does nothing, because the EU ends with the daemon.
void AaProCpuMemSupervisionExit() {}
