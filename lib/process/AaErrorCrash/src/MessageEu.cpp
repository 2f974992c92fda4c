// The CE's message EU: follows the core dump settings and passes on what the crash handler script tells.
#include "AaConfigRad.h"
#include "AaSysCom.h"
#include "AaErrorConfiguration.h"
#include "CrashFiles.h"
#include "NodeId.h"
#include "AaErrorPrint.h"

#include <cstring>

static void handleIncomingMessage(void* message, SAaErrorParameters* parameters)
{
    TAaSysComMsgId id = AaSysComMsgGetId(message);
    const void* payload = AaSysComMsgGetPayload(message);
    u32 size = AaSysComMsgGetPayloadSize(message);
    switch (id) {
    case AACONFIG_RAD_CHANGE_NOTIF_MSG: {
        u32 key = 0;
        if (!payload || size < sizeof key) {
            print.inf("%s():Unable to get payload from AACONFIG_RAD_CHANGE_NOTIF_MSG", __func__);
            break;
        }
        std::memcpy(&key, payload, sizeof key);
        bool own = AaSysComSicadGetNid(AaSysComMsgGetSender(message)) == AaSysComGetOwnNid();
        if (own && (key == aaErrorRadCoreDump || key == aaErrorRadCoreDumpOamEnabled)) {
            AaErrorUpdateParamtersStructure(parameters);
            AaErrorConfigureCorePattern(parameters);
        }
        break;
    }
    case AAERROR_CORE_DUMP_STARTED_IND_MSG:
    case AAERROR_CORE_DUMP_COMPLETED_IND_MSG:
        if (!payload || size < sizeof(SAaErrorCoreDumpInfo)) {
            print.inf("%s(): payload of received message with ID = %u is NULL", __func__, id);
            break;
        }
        if (AaErrorPublishDumpMsg(id, static_cast<const SAaErrorCoreDumpInfo*>(payload)) != 0)
            print.inf("%s(): failed to publish message with ID = %u", __func__, id);
        break;
    default:
        print.inf("%s():Unknown message received 0x%x from 0x%x", __func__, id,
                  AaSysComMsgGetSender(message));
    }
}

static u32 AaErrorMsgRecThread(void* argument)
{
    SAaErrorParameters* parameters = *static_cast<SAaErrorParameters**>(argument);
    if (!AaSysComEuUserRegister(aaErrorCpid)) {
        print.err(
            "%s(): failed to register CPID for AaError message receiver process - AaError IS NOT receiving "
            "messages",
            __func__);
        return 1;
    }
    TAaSysComSicad own = AaSysComSicadGet(aaErrorCpid, AaSysComGetOwnNid());
    AaConfigRadSubscribeNotifs(aaErrorRadCoreDumpOamEnabled, own);
    AaConfigRadSubscribeNotifs(aaErrorRadCoreDump, own);
    for (;;) {
        void* message = AaSysComMsgReceive(aaErrorNodeIdAwaited() ? 1000000 : AASYSCOM_WAIT_FOREVER);
        if (message) {
            handleIncomingMessage(message, parameters);
            AaSysComMsgDestroy(&message);
        }
        if (aaErrorNodeIdCame()) {
            AaErrorUpdateParamtersStructure(parameters);
            AaErrorConfigureCorePattern(parameters);
            AaErrorReportDumps(parameters);
        }
    }
}

u32 AaErrorStartAaErrorMsgRecThread(SAaErrorParameters* parameters)
{
    TAaProEuId euId = 0;
    u32 result = AaSysComEuCreateAndStart(&euId, "AaErrorMsgRecThread", AaErrorMsgRecThread, 2048, 8,
                                          &parameters, sizeof parameters);
    if (result == 0)
        return 0;
    print.err("%s(), AaSysComEuCreateAndStart failed, ret=%d", __func__, result);
    return EAaErrorInternalRet_EuNotStarted;
}
