// The API, for any process. Each start has an EU that sends the request and passes the controller's statuses
// to the callback.
#include "AaSharedObject.h"
#include "AaSysComServer.h"
#include "Protocol.h"
#include <map>

using namespace AaPacketCapture;

namespace {

// A stop may be called before the callback EU has sent the start request. That EU then sends the stop
// afterwards.
enum class Stage { Starting, StartingAndStopped, Active, Finished };

struct Captures {
    std::mutex mutex;
    std::map<u32, Stage> stages;
};
Captures& captures()
{
    static Captures& all = *new Captures;
    return all;
}

Stage moveOn(u32 captureId, Stage stage)
{
    const AaMutexLock lock(captures().mutex);
    return std::exchange(captures().stages[captureId], stage);
}

bool sendStop(u32 captureId)
{
    return AaMessage::with(AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG, captureId, controllerAddress())
        .send(AASYSCOM_ADDRESS_NONE);
}

void passStatuses(u32 captureId, TAaPacketCaptureResultCb callback)
{
    const auto pass = [&](AaMessage& message, AaServer& server) {
        const auto trigger = message.as<SAaPacketCaptureCallbackTrigger>();
        if (trigger.captureId != captureId || trigger.status >= std::size(statusToStr))
            return;
        const auto status = EAaPacketCaptureStatus(trigger.status);
        callback(captureId, status, trigger.statistics);
        if (isFinal(status))
            server.stop();
    };
    AaServer server(print, "CallbackThread",
                    {{AAPACKETCAPTURE_CALLBACK_TRIGGER_IND_MSG, sizeof(SAaPacketCaptureCallbackTrigger),
                      [&](AaMessage& message) { pass(message, server); }}});
    server.run();
}

template <class Request>
struct ThreadParams {
    Request request;
    TAaPacketCaptureResultCb callback;
};

template <class Request>
u32 CallbackThread(void* argument)
{
    const auto [request, callback] = *static_cast<const ThreadParams<Request>*>(argument);
    if (!callback) {
        print.wrn("%s: Missing thread parameters", __func__);
        return 0;
    }
    const TAaSysComCpid cpid = AaSysComEuUserRegister(0);
    if (cpid && AaMessage::with(Request::id, request, controllerAddress())
                    .send(AaSysComSicadGet(cpid, AaSysComGetOwnNid()))) {
        if (moveOn(request.captureId, Stage::Active) == Stage::StartingAndStopped)
            sendStop(request.captureId);
        passStatuses(request.captureId, callback);
    } else {
        print.wrn(cpid ? "%s: Failed to create message" : "%s: AaSysComEuUserRegister failed", __func__);
        callback(request.captureId, EAaPacketCaptureStatus_InitializationFailure, {});
    }
    moveOn(request.captureId, Stage::Finished);
    if (cpid)
        AaSysComUserDeregister(cpid);
    return 0;
}

template <size_t N>
bool take(char (&field)[N], const char* text, const char* what, const char* function)
{
    const size_t length = strlen(text);
    if (length >= N)
        print.wrn("%s: %s length is limited to %u, received=%zu.", function, what, u32(N - 1), length);
    aaCopyText(field, text);
    return length < N;
}

template <class Request>
EAaPacketCaptureStatus start(Request request, TAaPacketCaptureResultCb callback, u32* captureId,
                             const char* function)
{
    Counter* counter = InitSharedMem();
    if (!counter)
        return EAaPacketCaptureStatus_InitializationFailure;
    request.captureId = ++*counter;
    if (!AaProEuGetName(AaProEuCurrent(), request.euName, sizeof request.euName))
        request.euName[0] = '\0';

    moveOn(request.captureId, Stage::Starting);
    const ThreadParams<Request> parameters{request, callback};
    TAaProEuId eu = 0;
    if (AaSysComEuCreateAndStart(&eu, "PcapCbackThread", CallbackThread<Request>, euStackSize, euPriority,
                                 &parameters, sizeof parameters) != 0) {
        print.wrn("%s: AaSysComEuCreateAndStart failed", function);
        const AaMutexLock lock(captures().mutex);
        captures().stages.erase(request.captureId);
        return EAaPacketCaptureStatus_InitializationFailure;
    }
    *captureId = request.captureId;
    return EAaPacketCaptureStatus_Ok;
}

} // namespace

Counter* AaPacketCapture::InitSharedMem()
{
    static std::mutex initMtx;
    static Counter* counter = nullptr;
    const AaMutexLock lock(initMtx);
    if (!aaMapSharedObject(counter, counterName))
        print.wrn("%s: Failed to map to memory!", __func__);
    return counter;
}

EAaPacketCaptureStatus AaPacketCaptureStartWithSimpleFilter(const char* interface, u16 port,
                                                            EAaPacketCaptureProtocol protocol,
                                                            SAaPacketCaptureLimits limits,
                                                            TAaPacketCaptureResultCb callback, u32* captureId)
{
    SAaPacketCaptureStartSimpleCapture request{.port = port, .protocol = protocol, .limits = limits};
    if (!interface || !captureId)
        print.wrn("%s: Passing nullptr, interface=%p, captureId=%p.", __func__, interface, captureId);
    else if (take(request.interface, interface, "Interface", __func__))
        return start(request, callback, captureId, __func__);
    return EAaPacketCaptureStatus_InitializationFailure;
}

EAaPacketCaptureStatus AaPacketCaptureStartWithComplexFilter(const char* interface, const char* filter,
                                                             SAaPacketCaptureLimits limits,
                                                             TAaPacketCaptureResultCb callback,
                                                             u32* captureId)
{
    SAaPacketCaptureStartComplexCapture request{.limits = limits};
    if (!interface || !filter || !captureId)
        print.wrn("%s: Passing nullptr, interface=%p, filter=%p, captureId=%p.", __func__, interface, filter,
                  captureId);
    else if (take(request.interface, interface, "Interface", __func__) &&
             take(request.filter, filter, "Filter", __func__))
        return start(request, callback, captureId, __func__);
    return EAaPacketCaptureStatus_InitializationFailure;
}

EAaPacketCaptureStatus AaPacketCaptureStartLiveCapture(const char* interface, const char* sinkAddress,
                                                       u16 sinkPort, TAaPacketCaptureResultCb callback,
                                                       u32* captureId)
{
    SAaPacketCaptureStartLiveCapture request{.sinkPort = sinkPort};
    if (!interface || !sinkAddress || !captureId)
        print.wrn("%s: Passing nullptr, interface=%p, sinkAddress=%p, captureId=%p.", __func__, interface,
                  sinkAddress, captureId);
    else if (take(request.interface, interface, "Interface", __func__) &&
             take(request.sinkAddress, sinkAddress, "Address", __func__))
        return start(request, callback, captureId, __func__);
    return EAaPacketCaptureStatus_InitializationFailure;
}

EAaPacketCaptureStatus AaPacketCaptureStop(u32 captureId)
{
    {
        const AaMutexLock lock(captures().mutex);
        const auto found = captures().stages.find(captureId);
        if (found == captures().stages.end())
            return EAaPacketCaptureStatus_UnknownCaptureId;
        if (found->second == Stage::Starting)
            found->second = Stage::StartingAndStopped;
        if (found->second != Stage::Active)
            return EAaPacketCaptureStatus_Ok;
    }
    return sendStop(captureId) ? EAaPacketCaptureStatus_Ok : EAaPacketCaptureStatus_InitializationFailure;
}
