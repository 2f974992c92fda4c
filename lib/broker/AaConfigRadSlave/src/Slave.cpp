// The slave's EU: its addresses, its loop, its start and stop.
#include "Slave.h"
#include "AaConfigReadiness.h"
#include "AaConfigTag.h"
#include "AaStartupMode.h"
#include "AaSysComServer.h"
#include "AaSysMb.h"
#include "AaTagNames.h"

// Runs the slave as one message loop in its own EU. Start-up creates the EU, which registers its
// addresses and then serves messages until the server ends. slaveSicad links the parts: it must be
// stored before the broker listener is registered, because the listener sends and subscribes with
// it. The listener turns the broker server's state into a new subscription to the master's
// indication or, when the server is gone, into such an indication from the slave to itself.
// Shutdown ends the listener before the subscriptions and leaves the CPIDs to SysCom.
void (*aaConfigRadSlaveEeStartup)(void) = AaConfigRadSlaveEeStartup;
void (*aaConfigRadSlaveEeShutdown)(void) = AaConfigRadSlaveEeShutdown;

namespace AaConfig::Rad {

std::atomic<TAaSysComSicad> slaveSicad{0};

// Ends the old subscription first, because only a new one brings the kept indication.
void subscribeToMaster()
{
    // One copy of the atomic, so that the flush, the subscription and the messages all use the
    // same address.
    const TAaSysComSicad own = slaveSicad;
    // A status other than 0 is a failure. It is only printed, and the subscription is tried
    // anyway.
    if (const u32 status = AaSysMbFlush(own, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Global))
        print.wrn("%s: AaSysMbFlush failed, status = %u", __func__, status);
    if (const u32 status =
            AaSysMbSubscribe(AACONFIG_RAD_MASTER_IND_MSG, own, EAaSysMbSubsMode_All, EAaSysMbZone_Global))
        print.wrn("%s: AACONFIG_RAD_MASTER_IND_MSG subscription failed, status = %u", __func__, status);
    else
        print.dbg("%s: AACONFIG_RAD_MASTER_IND_MSG subscribed with sicad 0x%08X", __func__, own);
}

namespace {

constexpr char cpidTag[] = "qox.service.aaconfig.rad.slave.cpid";
constexpr char addressTag[] = "qox.service.aaconfig.rad.slave.addr";
// Printed by the helpers of handleStartUp too, so that their messages carry its name and not their
// own __func__.
constexpr char starting[] = "handleStartUp";
constexpr u32 stackSize = 2048;
constexpr TAaProEuPriority priority = 14;

// Stays 0 if another process has the CPID. handleSetMasterNidMsg chooses the sender of its reply
// by this.
std::atomic<TAaSysComCpid> configureCpid{0};

// The master can be reached only while the broker server can.
void RadSlaveConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || !length)
        return print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%u)",
                         __func__, name, value, length);
    // Compares the text, not the pointers. The name was checked for NULL above, which string_view
    // needs.
    if (std::string_view(name) != aaTagBrokerServerOnline)
        return print.wrn("%s: Unknown tag %s received from AaConfig", __func__, name);
    // aaLoad below reads a whole u32, so any other length must be refused first.
    if (length != sizeof(u32))
        return print.err("%s: %s tag length %u is not the expected %d (sizeof(TBoolean))", __func__, name,
                         length, int(sizeof(u32)));
    const TAaSysComSicad own = slaveSicad;
    // 0 means that the broker server is gone. The indication goes to the slave's own address, so
    // handleMasterInd gets it through the loop, in turn with the other messages.
    if (aaLoad<u32>(value) == 0) {
        if (AaMessage::create(AACONFIG_RAD_MASTER_IND_MSG, 0, own).send(own))
            return print.inf("%s: AACONFIG_RAD_MASTER_IND_MSG sent to 0x%08X", __func__, own);
        return print.err("%s: Could not create AACONFIG_RAD_MASTER_IND_MSG", __func__);
    }
    subscribeToMaster();
}

void handleSetMasterNidMsg(AaMessage& request)
{
    // Must come before the payload is read. A longer payload is accepted; a shorter one gets no
    // reply.
    if (request.size() < sizeof(SAaConfigSetMasterNidReq))
        return print.err("%s: Received AACONFIG_SET_MASTERNID_REQ_MSG invalid payload, sender 0x%08X",
                         __func__, request.sender());
    // Already in host order, because the row in AaConfigRadSlave converts each message before it
    // calls the handler.
    const u32 masterNid = request.as<SAaConfigSetMasterNidReq>().masterNid;
    print.inf("%s: Received AACONFIG_SET_MASTERNID_REQ_MSG sender=0x%08X payload=%u masternid=0x%08X "
              "receiver=0x%08X",
              __func__, request.sender(), request.size(), masterNid, request.receiver());
    // The comparison is the result: 0 if the tag was set, 1 if not. The reply is sent in both
    // cases.
    const SAaConfigSetMasterNidResp response{
        AaConfigTagPublicSetU16(aaTagMasterNid, u16(masterNid)) != EAaConfigRet_Ok, masterNid};
    // Replies from the configure address if this process registered it, otherwise from the slave's
    // own.
    const TAaSysComSicad own =
        configureCpid ? AaSysComSicadGet(configureCpid, AaSysComGetOwnNid()) : slaveSicad.load();
    print.dbg(
        "%s: Sending AACONFIG_SET_MASTERNID_RESP_MSG from 0x%08X to 0x%08X, result=%u, masternid=0x%08X",
        __func__, own, request.sender(), response.result, masterNid);
    if (!request.replyWith(AACONFIG_SET_MASTERNID_RESP_MSG, response).send(own))
        print.err("%s: Could not create and send AACONFIG_SET_MASTERNID_RESP_MSGto 0x%08X", __func__,
                  request.sender());
    print.dbg("%s: done", __func__);
}

// Returns the CPID to register, or 0 for a dynamic one.
TAaSysComCpid wantedCpid(bool isCe)
{
    // The configured CPID wins over the static one, but only if it is free. With a configured
    // 0x700, a CE returns 0x700; if 0x700 is in use, it returns AACONFIG_RAD_SLAVE_CPID, or 0 if
    // that is in use too. Outside a CE, the static CPID is not tried.
    TAaSysComCpid cpid = 0, configured = 0;
    if (isCe && AaSysComUserQueryEuid(AACONFIG_RAD_SLAVE_CPID))
        print.err("%s: Static CPID 0x%04X already in use - doing dynamic registration", starting,
                  AACONFIG_RAD_SLAVE_CPID);
    else if (isCe)
        cpid = AACONFIG_RAD_SLAVE_CPID;
    AaConfigTagGetU16(cpidTag, &configured);
    return configured && !AaSysComUserQueryEuid(configured) ? configured : cpid;
}

// Registers the CPID that receives the master node id, unless another process of the node has it.
bool claimConfigureCpid()
{
    if (AaSysComUserQueryEuid(AACONFIG_CONFIGURE_CPID))
        return true;
    // Another process can take the CPID between the query above and this call. So a failed
    // registration is an error only if a second query still finds no owner.
    configureCpid = AaSysComEuUserRegister(AACONFIG_CONFIGURE_CPID);
    if (configureCpid)
        print.inf("%s: registered configureCpid = 0x%X at AaSysCom", starting, configureCpid.load());
    else if (!AaSysComUserQueryEuid(AACONFIG_CONFIGURE_CPID)) {
        print.err("%s: could not register config service", starting);
        return false;
    }
    return true;
}

bool handleStartUp()
{
    const bool isCe = AaStartupIsCeStartupMode();
    print.inf("%s: starting, ce = %d", starting, isCe);
    // Both waits must precede the registration: the slave's address is built from the CPID and the
    // own node id.
    aaConfigAwait(AaConfigDynCpidSem);
    aaConfigAwait(AaConfigOwnNidSem);
    const TAaSysComCpid cpid = AaSysComEuUserRegister(wantedCpid(isCe));
    // Nothing is registered yet, so this failure can return without the clean-up at the end.
    if (!cpid) {
        print.err("%s: Failed to register RadSlave at SysCom", starting);
        return false;
    }
    print.dbg("%s: Cpid = 0x%X", starting, cpid);
    if (claimConfigureCpid()) {
        // Must be stored before the listener is registered. A listener call with address 0 would
        // subscribe for nobody.
        slaveSicad = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
        print.inf("%s: Registered to AaSysCom, SicAdress = 0x%x", starting, slaveSicad.load());
        AaConfigTagSetU32(addressTag, slaveSicad);
        const EAaConfigRet status = AaConfigTagRegister(aaTagBrokerServerOnline, RadSlaveConfigListener);
        if (status == EAaConfigRet_Ok)
            return true;
        print.err("%s: AaConfigTagRegister for %s failed, status = %d", starting, aaTagBrokerServerOnline,
                  status);
    }
    // Reached if the configure CPID or the listener could not be registered. With both values 0
    // again, AaConfigRadSlaveEeShutdown skips what was never set up.
    slaveSicad = configureCpid = 0;
    AaSysComEuCpidsCleanup();
    return false;
}

u32 AaConfigRadSlave(void*)
{
    if (!handleStartUp())
        return 0;
    // Inside the lambdas, __func__ would be "operator()", so they capture this name.
    const char* const function = __func__;
    const auto row = [=](TAaSysComMsgId id, const char* name, void (*handle)(AaMessage&)) {
        return AaServer::Row{id, 0, [=](AaMessage& message) {
                                 print.dbg("%s: 0x%x received %s from 0x%x", function, slaveSicad.load(),
                                           name, message.sender());
                                 // Every handler relies on this step and must not convert the
                                 // message again.
                                 toHostOrder(message);
                                 handle(message);
                             }};
    };
// Yields two arguments, the id and its name as text. The # operator takes the name before it is
// expanded, so the log shows the name and not the number.
#define NAMED(id) id, #id
    // A message without a row ends in onUnknown, which only prints it. Requests for set and for
    // default parameters share handleGetRDParamsReq.
    AaServer server(print, function,
                    {
                        row(NAMED(AACONFIG_RAD_MASTER_IND_MSG), handleMasterInd),
                        row(NAMED(AACONFIG_SET_MASTERNID_REQ_MSG), handleSetMasterNidMsg),
                        row(NAMED(AACONFIG_RAD_DOMAIN_REGISTER_RSP_MSG), handleDomainRegisterRsp),
                        row(NAMED(AACONFIG_RAD_DOMAIN_UNREGISTER_RSP_MSG), handleDomainUnRegisterRsp),
                        row(NAMED(AACONFIG_RAD_SLAVE_RESET_IND_MSG), keepResetInd),
                        row(NAMED(AACONFIG_RAD_SET_PARAMS_REQ_MSG), handleSetRDParamsReq),
                        row(NAMED(AACONFIG_RAD_GET_PARAMS_REQ_MSG), handleGetRDParamsReq),
                        row(NAMED(AACONFIG_RAD_GET_DEFAULT_PARAMS_REQ_MSG), handleGetRDParamsReq),
                        row(NAMED(AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG), handleExtGetRDParamsReq),
                        row(NAMED(AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG), handleNonDefGetRDParamsReq),
                        row(NAMED(AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG), handleExtSetRDParamsReq),
                    });
#undef NAMED
    server.onUnknown = [=](AaMessage& message) {
        print.wrn("%s: 0x%x received unknown message 0x%x from 0x%x", function, slaveSicad.load(),
                  message.id(), message.sender());
    };
    print.inf("%s: ready", function);
    // Both functions run before each wait, and the shorter time wins: with 500000 and 200000
    // microseconds, serve gets 200000. So their timed work goes on while no messages arrive.
    while (server.serve(std::min(watchNeighbours(), repeatUnanswered()))) {
    }
    return 0;
}

} // namespace
} // namespace AaConfig::Rad

using namespace AaConfig::Rad;

u16 AaConfigRadSlaveGetCpid(void)
{
    return AaSysComSicadGetCpid(slaveSicad);
}

// Returns once the EU is created. Registration happens later in the EU, so its failures appear
// only in the log.
void AaConfigRadSlaveEeStartup(void)
{
    TAaProEuId euId = 0;
    if (const u32 status = AaSysComEuCreateAndStart(&euId, "AaConfigRadSlave", AaConfigRadSlave, stackSize,
                                                    priority, nullptr, 0))
        print.err("%s: AaConfigRadSlave starting failed, status = %u", __func__, status);
}

void AaConfigRadSlaveEeShutdown(void)
{
    // 0 means that the start-up has not got as far as an address, or has undone it.
    if (const TAaSysComSicad own = slaveSicad) {
        // Must come before the flush: a listener call after the flush could subscribe again
        // through subscribeToMaster.
        AaConfigTagUnregister(aaTagBrokerServerOnline, RadSlaveConfigListener);
        if (const u32 status = AaSysMbFlush(own, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Global))
            print.inf("%s: AaSysMbFlush failed, status = %u", __func__, status);
        print.inf("%s: Letting SysCom to clean up AaConfigRadSlave cpid 0x%X", __func__,
                  AaSysComSicadGetCpid(own));
    }
    // Runs even if the slave has no address.
    aaConfigRadSlavePrepareShutdown();
    if (configureCpid)
        print.inf("%s: Letting SysCom to clean up configure cpid 0x%X", __func__, configureCpid.load());
}

void AaConfigRadPersistentMemory(u32 value)
{
    print.dbg("%s: %u", __func__, value);
}
