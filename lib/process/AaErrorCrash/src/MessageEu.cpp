// The CE's message EU. It applies changes of the core dump settings, and publishes the reports of the crash
// handler script.
#include "AaConfigRad.h"
#include "AaServiceEu.h"
#include "AaSysComOwnNode.h"
#include "Configuration.h"
#include "CrashFiles.h"
#include "AaErrorPrint.h"

static constexpr char handling[] = "handleIncomingMessage";
// Set before the EU starts, because the message handlers receive nothing but the message.
static SAaErrorParameters* parameters;

// Reacts only to the two core dump settings, and only if the notification comes from the own node.
static void settingChanged(const AaMessage& message)
{
    const u32 key = message.as<u32>();
    const bool own = aaSysComIsOwnNode(AaSysComSicadGetNid(message.sender()));
    if (own && (key == aaErrorRadCoreDump || key == aaErrorRadCoreDumpOamEnabled)) {
        // The parameters must be brought up to date first, since the core pattern is configured
        // from them.
        AaErrorUpdateParamtersStructure(parameters);
        AaErrorConfigureCorePattern(parameters);
    }
}

// Publishes the payload again under the id it came with, so that a started dump and a completed
// one remain different messages.
static void publish(const AaMessage& message)
{
    const auto info = message.as<SAaErrorCoreDumpInfo>();
    if (AaErrorPublishDumpMsg(message.id(), &info) != 0)
        print.inf("%s(): failed to publish message with ID = %u", handling, message.id());
}

static void refuseShort(const AaMessage& message)
{
    if (message.id() == AACONFIG_RAD_CHANGE_NOTIF_MSG)
        print.inf("%s():Unable to get payload from AACONFIG_RAD_CHANGE_NOTIF_MSG", handling);
    else
        print.inf("%s(): payload of received message with ID = %u is NULL", handling, message.id());
}

// Subscribes to both settings, then serves messages until the server ends. The sizes in the table
// belong to the types that the handlers read from the payload; refuseShort logs the messages that
// are too short.
static void AaErrorMsgRecThread()
{
    AaConfigRadSubscribeNotifs(aaErrorRadCoreDumpOamEnabled, aaErrorAddress);
    AaConfigRadSubscribeNotifs(aaErrorRadCoreDump, aaErrorAddress);
    AaServer server(print, __func__,
                    {
                        {AACONFIG_RAD_CHANGE_NOTIF_MSG, sizeof(u32), settingChanged},
                        {AAERROR_CORE_DUMP_STARTED_IND_MSG, sizeof(SAaErrorCoreDumpInfo), publish},
                        {AAERROR_CORE_DUMP_COMPLETED_IND_MSG, sizeof(SAaErrorCoreDumpInfo), publish},
                    });
    server.onShort = refuseShort;
    server.onUnknown = [](AaMessage& message) {
        print.inf("%s():Unknown message received 0x%x from 0x%x", handling, message.id(), message.sender());
    };
    // While the own node id is unknown, the wait is limited, so that the loop also comes round
    // without a message and can ask for the id. Once ownNid is set, it waits without limit and the
    // block below is not entered again.
    while (server.serve(parameters->ownNid ? AASYSCOM_WAIT_FOREVER : 1000000))
        if (!parameters->ownNid && AaSysComGetOwnNid()) { // the core pattern and the cores' folder contain it
            AaErrorUpdateParamtersStructure(parameters);
            AaErrorConfigureCorePattern(parameters);
            // This must come last, because it reads the folder from the updated parameters.
            AaErrorReportDumps(parameters);
        }
}

static constinit AaServiceEu messageEu({"AaErrorMsgRecThread", {aaErrorCpid}, 2048, 8}, AaErrorMsgRecThread);

// Fails only if the EU could not be started. A CPID that could not be registered is logged, but
// still gives 0.
u32 AaErrorStartAaErrorMsgRecThread(SAaErrorParameters* forEu)
{
    parameters = forEu;
    u32 error;
    const AaServiceEu::Start result = messageEu.start(&error);
    if (result == AaServiceEu::Start::NoCpid)
        print.err(
            "%s(): failed to register CPID for AaError message receiver process - AaError IS NOT receiving "
            "messages",
            "AaErrorMsgRecThread");
    if (result != AaServiceEu::Start::NoEu)
        return 0;
    print.err("%s(), AaSysComEuCreateAndStart failed, ret=%d", __func__, error);
    return EAaErrorInternalRet_EuNotStarted;
}
