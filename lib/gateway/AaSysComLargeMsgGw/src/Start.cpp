// The gateway's EU. Other threads only use its queue, isWanted and hasEnded.
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaReport.h"
#include "AaServiceShutdown.h"
#include "AaSysComServer.h"
#include "AaSysComStart.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Gateway.h"
#include "IPC.h"
#include <cerrno>
#include <semaphore.h>

using namespace AaLargeMsgGw;

namespace {

enum ELargeMsgGWStatus : u32 { Started = 0, InvalidParameter = 1, OutOfMemory = 2, Failed = 3 };

// Must be complete before the EU is started, because the EU builds its gateway from it.
SLargeMsgGwConfig config;
std::atomic<bool> isWanted{false}; // any process can send the stop message; it is ignored while this is true
sem_t hasEnded;

// The inner block destroys the server and the gateway before the address is given up and the end
// is signalled.
u32 aaSysComLargeMsgGw(void*)
{
    AaSysComEuEnableLargeMessageSupport();
    {
        CLargeMsgGW gateway(config);
        AaServer server([&](AaMessage& message) {
            // While the gateway is wanted, a stop message is passed on like any other. It ends the
            // loop only after the shutdown function has cleared the flag, or if init failed before
            // setting it.
            if (message.id() != AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG || isWanted)
                return gateway.handleMessage(message);
            print.inf("%s%s(): received CE shutdown notification", prefix, "handleMessage");
            server.stop();
        });
        // What had come by then is handled first: it may be the answer that seems overdue.
        for (u64 now = aaNow(); server.serve(gateway.endOverdue(now));) {
            // The time is taken before the backlog is served and is the one endOverdue gets next.
            // Messages queued by then are thus handled before anything is judged overdue at that
            // time.
            now = aaNow();
            // The length is read once: with 3 messages waiting, at most 3 are served here. Later
            // arrivals wait for the next round, so steady traffic cannot hold off the overdue
            // check.
            for (u32 waiting = AaSysComGetQueueLength(AaProEuCurrent()); waiting && server.serve(0);)
                --waiting;
        }
        gateway.handleShutdownNotification();
    }
    print.inf("%s(): exiting thread", __func__);
    AaSysComUserDeregister(AASYSCOM_LMSGGW_CPID);
    // Comes after the clean-up, so a waiter that gets through knows that the gateway is destroyed
    // and the address deregistered.
    sem_post(&hasEnded);
    return 0;
}

// A configured 0 counts as not set and gives the usual value.
u32 parameterOr(u32 key, u32 usual)
{
    const u32 value = AaConfigRadGetValue(key);
    return value ? value : usual;
}

// Registers the EU's address here, so that the next messages reach the EU even if it starts late.
ELargeMsgGWStatus init()
{
    constexpr u32 stackSize = 4132, priority = 12;
    constexpr u64 megabyte = 1 << 20;
    const u32 configured = config.maxMsgSize;
    // Without a configured limit the pool size sets it. A pool of 64 gives 67,108,864 bytes; 4096
    // would give 4,294,967,296, one more than a u32 holds, and is cut to UINT32_MAX.
    if (!configured)
        config.maxMsgSize = u32(std::min<u64>(config.poolSize * megabyte, UINT32_MAX));
    // Must precede the start of the EU, which posts it when it ends.
    sem_init(&hasEnded, 0, 0);
    TAaProEuId euId;
    if (const u32 error = AaSysComEuCreateAndStart(&euId, "LargeMsgGW", aaSysComLargeMsgGw, stackSize,
                                                   priority, nullptr, 0)) {
        print.err("%s%s(): Failed to create large messages GW thread, AaPro error=%d", prefix, __func__,
                  int(error));
        return error == EAaProEuRetVal_InvalidParam  ? InvalidParameter
               : error == EAaProEuRetVal_OutOfMemory ? OutOfMemory
                                                     : Failed;
    }
    print.inf("%s%s(): Successfully created large messages GW thread, euid=0x%X", prefix, __func__, euId);
    print.inf(
        "%s%s(): poolSize=%u, maxMsgSize=%u(%u), maxChunkSize=%u %u %u, responseTimeout=%u, ownSicad=0x%08X, "
        "version=%d",
        prefix, __func__, config.poolSize, config.maxMsgSize, configured, config.chunkSize,
        config.largestHeaderChunk(), config.largestChunk(), config.responseTimeout,
        gatewayOf(u16(config.ownNid)), int(protocolVersion));
    if (!AaSysComUserRegister(AASYSCOM_LMSGGW_CPID, euId)) {
        print.err("%s(): failed to register to CPID=0x%04X, exiting thread", "aaSysComLargeMsgGw",
                  AASYSCOM_LMSGGW_CPID);
        // The EU already runs and has to be ended. The message goes straight to its EU id, since
        // the address could not be registered, and it is obeyed because isWanted is still false.
        AaMessage stop =
            AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, gatewayOf(AASYSCOM_NODE_LOCAL));
        if (stop)
            IPC_send(stop.handle(), euId);
        stop.release();
        return Failed;
    }
    print.inf("%s(): successfully registered to CPID=0x%04X", "aaSysComLargeMsgGw", AASYSCOM_LMSGGW_CPID);
    // Set last, so that the failure path above can still stop the EU.
    isWanted = true;
    return Started;
}

} // namespace

u32 AaSysComCreateAndStartLargeMsgGw()
{
    config = {aaTagU32(aaTagLargeMsgMaxSize).value_or(0),
              parameterOr(aaRadKey("AaSysComLMsgChunkSize"), 50'000),
              aaTagU32(aaTagLargeMsgPoolSize).value_or(0),
              parameterOr(aaRadKey("AaSysComLMsgGwResponseTimeout"), 3'000'000),
              parameterOr(aaRadKey("AaSysComLMsgGwChunkTimeout"), 10'000'000),
              AaSysComGetOwnNid()};
    const ELargeMsgGWStatus status = init();
    if (status != Started)
        AaSysComRaiseNonFatal(aaCodeSysComInvalid, "Failed to start large messages GW, status=%d",
                              int(status));
    return status;
}

void AaSysComShutdownLargeMsgGw()
{
    constexpr u32 patienceMs = 2000;
    constexpr TAaSysComSicad gateway = gatewayOf(AASYSCOM_NODE_LOCAL);
    // Lets one caller through for each successful start; a repeated call, or one without a running
    // gateway, returns here. The flag must be cleared before the message is sent, or the EU would
    // ignore it.
    if (!isWanted.exchange(false))
        return;
    AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, gateway).send(gateway);
    // The deadline is absolute, so a wait resumed after a signal does not extend the two seconds.
    const timespec end = aaDeadline(patienceMs);
    int result;
    while ((result = sem_clockwait(&hasEnded, CLOCK_MONOTONIC, &end)) && errno == EINTR) {
    }
    if (result)
        print.wrn("%s%s(): after %u milliseconds worker thread still running", prefix, "shutdown",
                  patienceMs);
}
