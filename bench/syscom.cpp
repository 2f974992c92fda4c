// What do addresses, routing and checks add to the message transport, and what does tracing add? A thread
// sends messages to itself: through the transport alone, then through SysCom without the trace service, with
// the idle service, and while a client traces another id. Prints the time from creating to destroying a
// message. Run it in a node: ./run build/bench/syscom
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include "AaTrace.h"
#include "AaTraceMessages.h"
#include "IPC.h"
#include "Measure.h"

namespace {

constexpr int rounds = 30, messages = 100'000;
constexpr u32 payloadSize = 100;

double throughTransport()
{
    return nanoseconds(rounds, messages, [eu = AaProEuCurrent()](int) {
        u32 size;
        void* message = IPC_msgBufAlloc(16 + payloadSize, 0x2001, 0);
        IPC_send(&message, eu);
        message = IPC_receive(&size);
        IPC_msgBufFree(&message);
    });
}

double throughSysCom(u32 self)
{
    return nanoseconds(rounds, messages, [=](int) {
        void* message = AaSysComMsgCreate(0x2001, payloadSize, self);
        AaSysComMsgSendS(&message, self);
        message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        AaSysComMsgDestroy(&message);
    });
}

void traceAnotherId(u32 self)
{
    const SAaTraceMonCtrlReq request{
        .mode = EAaTraceMode_Both, .type = EMonitorType_Raw, .ids = {0x2002}, .format = EAaTraceFormat_Log};
    AaSysComMsgSendC32(AATRACE_MON_CTRL_REQ_MSG, &request, sizeof request,
                       AaSysComSicadGet(AATRACE_CONTROLLER_CPID, AASYSCOM_NODE_LOCAL), self);
    void* answer = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
    AaSysComMsgDestroy(&answer);
}

} // namespace

int main()
{
    qoxApplicationStart();
    TAaSysComCpid cpid = 0;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    const u32 self = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    AaTraceExitEe();
    std::printf("transport %.0f ns, SysCom %.0f ns", throughTransport(), throughSysCom(self));
    AaTraceInitEe();
    std::printf(", with the idle trace service %.0f ns", throughSysCom(self));
    traceAnotherId(self);
    std::printf(", while another id is traced %.0f ns\n", throughSysCom(self));
    qoxApplicationStop();
}
