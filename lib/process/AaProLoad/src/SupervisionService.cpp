// The load supervision service of the daemon. All supervisions of the node are measured in this one EU.
#include "AaConfigTag.h"
#include "AaProServices.h"
#include "AaSysCom.h"
#include "AaWire.h"
#include "CpuLoadSupervision.h"
#include "MemorySupervision.h"

namespace {
constexpr char service[] = "AaProCpuMemSupervisionService";

struct Request {
    const char* name; // of the message, for the prints
    const void* payload;
    u32 size;
    TAaSysComSicad sender;

    bool holds(u32 wanted) const
    {
        if (size < wanted)
            print.err("%s(%s): Received null pointer.", service, name);
        return size >= wanted;
    }
};

template <class Message, class T>
void registerNew(SupervisionMgr<T>& all, const Request& request, TAaSysComMsgId answerId)
{
    TAaProMeasurementIdType id = 0;
    if (!request.holds(sizeof(Message))) {
        if (request.size == 0)
            return;
    } else if (T* supervision = all.create(aaLoad<Message>(request.payload))) {
        supervision->start();
        id = supervision->id();
    } else {
        print.err("%s(%s): create() returned null pointer.", service, request.name);
    }
    sendFromService(answerId, &id, sizeof id, request.sender, "sendResponse");
}

// Calls use with the supervision that the message names. A timer's message may come after its end.
template <class T, class Use>
void withSupervision(SupervisionMgr<T>& all, const Request& request, Use&& use,
                     EAaSysLogSeverityLevel unknown = Wrn)
{
    if (!request.holds(sizeof(u32)))
        return;
    if (T* supervision = all.find(aaLoad<u32>(request.payload)))
        use(*supervision);
    else
        print(unknown, "%s(%s): find() returned null pointer.", service, request.name);
}

template <class T>
void deregister(SupervisionMgr<T>& all, const Request& request)
{
    withSupervision(
        all, request,
        [&all](T& supervision) {
            supervision.stop();
            all.destroy(supervision.id());
        },
        Err);
}

u32 serve(void*)
{
    SupervisionMgr<MemorySupervision> memory;
    SupervisionMgr<CpuLoadSupervision> cpu;
    if (AaSysComEuUserRegister(loadSupervisionCpid) == 0) {
        print.err("%s: Registering service to SysCom unsuccessful, service not started!", service);
        return 0;
    }
    print.inf("%s started.", service);
    for (;;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (!message)
            continue;
        Request request{"", AaSysComMsgGetPayload(message), AaSysComMsgGetPayloadSize(message),
                        AaSysComMsgGetSender(message)};
        switch (AaSysComMsgGetId(message)) {
        case AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG:
            request.name = "AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG";
            registerNew<SAaProCeCpuloadSupervisionRegisterReqMsg>(
                cpu, request, AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_RESP_MSG);
            break;
        case AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG:
            request.name = "AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG";
            deregister(cpu, request);
            break;
        case AAPRO_CE_CPULOAD_SUPERVISION_TIMER_MSG:
            request.name = "AAPRO_CE_CPULOAD_SUPERVISION_TIMER_MSG";
            withSupervision(cpu, request, [](CpuLoadSupervision& s) { s.snapshot(); });
            break;
        case AAPRO_CE_CPULOAD_SUPERVISION_LOGTIMER_MSG:
            request.name = "AAPRO_CE_CPULOAD_SUPERVISION_LOGTIMER_MSG";
            withSupervision(cpu, request, [](CpuLoadSupervision& s) { s.log(); });
            break;
        case AAPRO_CE_MEMORY_SUPERVISION_REGISTER_REQ_MSG:
            request.name = "AAPRO_CE_MEMORY_SUPERVISION_REGISTER_REQ_MSG";
            registerNew<SAaProCeMemorySupervisionRegisterReqMsg>(
                memory, request, AAPRO_CE_MEMORY_SUPERVISION_REGISTER_RESP_MSG);
            break;
        case AAPRO_CE_MEMORY_SUPERVISION_DEREGISTER_MSG:
            request.name = "AAPRO_CE_MEMORY_SUPERVISION_DEREGISTER_MSG";
            deregister(memory, request);
            break;
        case AAPRO_CE_MEMORY_SUPERVISION_TIMER_MSG:
            request.name = "AAPRO_CE_MEMORY_SUPERVISION_TIMER_MSG";
            withSupervision(memory, request, [](MemorySupervision& s) { s.snapshot(); });
            break;
        default:
            print.err("%s: Discarding unknown message (id=0x%x).", service, AaSysComMsgGetId(message));
        }
        AaSysComMsgDestroy(&message);
    }
}
} // namespace

void AaProCpuMemSupervisionInit()
{
    u16 disabled = 0;
    if (AaConfigTagGetU16(supervisionDisabledTag, &disabled) == EAaConfigRet_Ok && disabled) {
        print.wrn("%s: AaProCpuMemSupervision disabled with \"%s\"=%hu!", __func__, supervisionDisabledTag,
                  disabled);
        return;
    }
    TAaProEuId eu;
    AaSysComEuCreateAndStartWithPolicy(&eu, "AaProCmss", serve, 4096, EAaProEuSchedulingPolicy_Background, 12,
                                       1, nullptr, 0, 0);
}

// The EU ends with the daemon.
void AaProCpuMemSupervisionExit() {}
