// The daemon's side. The controller's EU prepares each capture, a worker EU runs it, and the snapshot's EU
// packs the files. One lock guards both lists. The controller holds it from a worker's start until it has
// sent the start status, so that the final status can't arrive first.
#include "AaConfigTag.h"
#include "AaFileHelpers.h"
#include "AaFormat.h"
#include "AaSharedObject.h"
#include "AaSysComServer.h"
#include "AaSysTimer.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "AaZipContainer.h"
#include "PacketCapture.h"
#include <map>

namespace AaPacketCapture {
namespace {

constexpr char archiveName[] = "aapacketcapture.zip";
constexpr char archivePath[] = "/ram/aapacketcapture.zip";

template <size_t N>
std::string textOf(const char (&field)[N])
{
    return {field, aaTextLength(field, N)};
}

EAaPacketCaptureStatus tell(const char* operation, const PacketCaptureException& failure)
{
    const u32 severity = failure.status == EAaPacketCaptureStatus_CaptureSuccess ? Inf : Wrn;
    if (failure.detail)
        print(severity, "PcapController::%s: %s (%s), device: %s", operation, failure.what(),
              failure.detail->c_str(), failure.device.c_str());
    else
        print(severity, "PcapController::%s: %s, device: %s", operation, failure.what(),
              failure.device.c_str());
    return failure.status;
}

struct Requester {
    TAaSysComSicad address;
    u32 captureId;

    void send(EAaPacketCaptureStatus status, SAaPacketCaptureStatistics statistics = {}) const
    {
        const SAaPacketCaptureCallbackTrigger trigger{captureId, status, statistics};
        AaMessage::with(AAPACKETCAPTURE_CALLBACK_TRIGGER_IND_MSG, trigger, address).send(controllerAddress());
    }
};

void prepare(PacketCapture& capture, const SAaPacketCaptureStartSimpleCapture& request, Requester)
{
    capture.applyFilter(request.protocol, request.port);
    capture.openDumpFile();
}

void prepare(PacketCapture& capture, const SAaPacketCaptureStartComplexCapture& request, Requester)
{
    capture.applyFilter(textOf(request.filter));
    capture.openDumpFile();
}

void prepare(PacketCapture& capture, const SAaPacketCaptureStartLiveCapture& request, Requester requester)
{
    requester.send(EAaPacketCaptureStatus_ConnectionInProgress);
    capture.connectToRemotePcapSink(textOf(request.sinkAddress), request.sinkPort);
}

void applyStopConditions(PacketCapture& capture, const SAaPacketCaptureLimits& limits)
{
    if (const i32 count = i32(limits.numOfPacketsToCapture); count > 0)
        capture.numOfPacketsToCapture(count);
    if (const i32 bytes = i32(limits.captureFileSizeBytes); bytes > 0)
        capture.numOfBytesToCapture(bytes);
}

// Returns the requester if only it can stop the capture. Such a capture ends with its requester, because a
// file without limits would grow until the volume is full. A stream already ends with its receiver.
std::optional<TAaProEuId> onlyOneToStop(const PacketCapture& capture, const SAaPacketCaptureLimits& limits,
                                        TAaSysComSicad requester)
{
    if (i32(limits.numOfPacketsToCapture) > 0 || i32(limits.captureFileSizeBytes) > 0 ||
        limits.captureTimeSec || capture.getDumpFileName().empty())
        return {};
    return AaSysComUserQueryEuid(AaSysComSicadGetCpid(requester));
}

// Starts a timer that sends the same message as a caller's stop. Without a limit, it returns 0.
TAaSysTimerId startTimer(u32 seconds, u32 captureId, const std::string& device)
{
    if (seconds == 0)
        return 0;
    AaMessage stop = AaMessage::with(AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG, captureId, controllerAddress());
    if (stop)
        AaSysComMsgSetSender(stop.get(), AASYSCOM_ADDRESS_NONE);
    TAaSysTimerId timer = 0;
    if (const u32 error = AaSysTimermCreateLong(&timer, seconds, 0, stop.get()))
        throw PacketCaptureException(
            EAaPacketCaptureStatus_InitializationFailure,
            aaFormat("Timer error: cannot create timer for AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG (error: %u).",
                     error),
            device);
    stop.release();
    return timer;
}

class PcapController {
public:
    static u32 pcapControllerThread(void*);

private:
    struct PacketCaptureData {
        std::shared_ptr<PacketCapture> capture;
        Requester requester;
        TAaSysTimerId timer;
        std::optional<TAaProEuId> endsWith;
    };

    static PcapController& controller()
    {
        static PcapController& one = *new PcapController;
        return one;
    }

    template <class Request>
    AaServer::Row startRow()
    {
        return {Request::id, sizeof(Request),
                [this](AaMessage& message) { onStartCapture(message.as<Request>(), message.sender()); }};
    }
    template <class Request>
    void onStartCapture(const Request& request, TAaSysComSicad sender);
    bool startWorker(const PacketCaptureData& data);
    void onStop(u32 captureId);
    void stopAbandoned();
    static u32 pcapWorkerThread(void* captureId);
    void run(u32 captureId);

    static int trblPrepareCb(const char*, const void*);
    static int trblStoreCb(const char*, const void*);
    static int trblDeleteCb(const char*, const void*);

    std::mutex mutex_;
    std::map<u32, PacketCaptureData> captures_; // the running ones
    std::vector<std::string> finishedFiles_;    // oldest first
    size_t archived_ = 0;                       // how many of them are complete in the archive
    std::string directory_;                     // the directory of the latest file
};

template <class Request>
void PcapController::onStartCapture(const Request& request, TAaSysComSicad sender)
{
    if (AaSysComSicadGetNid(sender) != AaSysComGetOwnNid()) // a capture shows this node's own packets
        return print.wrn("PcapController::%s: Request of another node refused, sender=0x%x", __func__,
                         sender);
    const Requester requester{sender, request.captureId};
    const std::string device = textOf(request.interface);
    try {
        const auto capture = std::make_shared<PacketCapture>(device, textOf(request.euName));
        capture->pcapOpen();
        applyStopConditions(*capture, request.limits);
        prepare(*capture, request, requester);
        const TAaSysTimerId timer = startTimer(request.limits.captureTimeSec, request.captureId, device);
        if (startWorker({capture, requester, timer, onlyOneToStop(*capture, request.limits, sender)}))
            return;
        if (timer)
            AaSysTimerDelete(timer);
        throw PacketCaptureException(EAaPacketCaptureStatus_InitializationFailure,
                                     "Capture thread not started", device);
    } catch (const PacketCaptureException& failure) {
        requester.send(tell(__func__, failure));
    }
}

bool PcapController::startWorker(const PacketCaptureData& data)
{
    const u32 id = data.requester.captureId;
    const AaMutexLock lock(mutex_);
    if (!captures_.emplace(id, data).second)
        return false;
    TAaProEuId eu = 0;
    if (AaProEuCreateAndStart(&eu, "PcapThread", pcapWorkerThread, euStackSize, euPriority, &id, sizeof id) !=
        EAaProEuRetVal_NoError) {
        captures_.erase(id);
        return false;
    }
    if (!data.capture->getDumpFileName().empty())
        directory_ = data.capture->getDumpFilePath();
    data.requester.send(EAaPacketCaptureStatus_StartSuccess);
    return true;
}

void PcapController::onStop(u32 captureId)
{
    const AaMutexLock lock(mutex_);
    if (const auto found = captures_.find(captureId); found != captures_.end())
        found->second.capture->stopProcessing();
    else
        print.inf("PcapController::%s: Received AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG with unknown captureId",
                  "receiveMessage");
}

void PcapController::stopAbandoned()
{
    const AaMutexLock lock(mutex_);
    for (const auto& [id, data] : captures_)
        if (const TAaProEuId eu = AaSysComUserQueryEuid(AaSysComSicadGetCpid(data.requester.address));
            data.endsWith && (!eu || eu != *data.endsWith))
            data.capture->stopProcessing();
}

u32 PcapController::pcapWorkerThread(void* captureId)
{
    controller().run(aaLoad<u32>(captureId));
    return 0;
}

void PcapController::run(u32 captureId)
{
    const PacketCaptureData data = [&] {
        const AaMutexLock lock(mutex_);
        return captures_.at(captureId);
    }();
    EAaPacketCaptureStatus status = EAaPacketCaptureStatus_CaptureSuccess;
    try {
        data.capture->capturePackets();
    } catch (const PacketCaptureException& end) {
        status = tell("pcapWorkerThread", end);
    }
    if (data.timer)
        AaSysTimerDelete(data.timer);
    {
        const AaMutexLock lock(mutex_);
        if (const std::string& name = data.capture->getDumpFileName(); !name.empty())
            finishedFiles_.push_back(data.capture->getDumpFilePath() + name);
        captures_.erase(captureId);
    }
    data.requester.send(status, data.capture->getCaptureStats());
}

int PcapController::trblPrepareCb(const char*, const void*)
{
    PcapController& self = controller();
    const AaMutexLock lock(self.mutex_);
    const auto writesFile = [](const auto& entry) {
        return !entry.second.capture->getDumpFileName().empty();
    };
    return !self.finishedFiles_.empty() || std::ranges::any_of(self.captures_, writesFile)
               ? AATRBL_CB_OK
               : AATRBL_CB_NOT_READY;
}

int PcapController::trblStoreCb(const char*, const void*)
{
    PcapController& self = controller();
    std::string directory;
    size_t finished;
    {
        const AaMutexLock lock(self.mutex_);
        for (const auto& [id, data] : self.captures_)
            if (!data.capture->getDumpFileName().empty())
                data.capture->flush();
        directory = self.directory_;
        finished = self.finishedFiles_.size();
    }
    const AaFilePrivacy privacy; // like that of the captures
    if (directory.empty() ||
        AaZipContainerCreateArchive(directory.substr(0, directory.rfind('/')).c_str(), archivePath) != 0) {
        if (AaFileExists(archivePath)) // remove it here, because no delete callback follows
            AaFileRemove(archivePath);
        return AATRBL_CB_FAILED;
    }
    const AaMutexLock lock(self.mutex_);
    self.archived_ = finished;
    return AATRBL_CB_OK;
}

// Captures that ended after the archive was started are incomplete in it, so they stay for the next one.
int PcapController::trblDeleteCb(const char*, const void*)
{
    PcapController& self = controller();
    const AaMutexLock lock(self.mutex_);
    const size_t archived = std::exchange(self.archived_, 0);
    const auto first = self.finishedFiles_.begin(), end = first + (aaTrblIsCollected() ? archived : 0);
    std::for_each(first, end, [](const std::string& file) { AaFileRemove(file.c_str()); });
    self.finishedFiles_.erase(first, end);
    AaFileRemove(archivePath);
    return 0;
}

u32 PcapController::pcapControllerThread(void*)
{
    PcapController& self = controller();
    if (const u32 result = AaTrblFileRegister(archiveName, archivePath, EAaTrblPriority_Normal, 1,
                                              trblPrepareCb, trblStoreCb, trblDeleteCb, nullptr))
        print.wrn("PcapController::%s: AaTrblFileRegister failed res=%u", __func__, result);
    AaSysComEuUserRegister(AAPACKETCAPTURE_CPID);

    // Create the counter after the address: callers take it as the sign that requests are received.
    constexpr char function[] = "AaPacketCaptureStartController";
    if (!aaCreateSharedObject(counterName, sizeof(Counter)))
        print.err("%s(): Failed to create shared memory!", function);

    AaServer server(print, "PcapController",
                    {self.startRow<SAaPacketCaptureStartSimpleCapture>(),
                     self.startRow<SAaPacketCaptureStartComplexCapture>(),
                     self.startRow<SAaPacketCaptureStartLiveCapture>(),
                     {AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG, sizeof(u32),
                      [&](AaMessage& message) { self.onStop(message.as<u32>()); }}});
    constexpr u32 lookPeriodUs = 5'000'000;
    while (server.serve(lookPeriodUs))
        self.stopAbandoned();
    return 0;
}

void AaPacketCaptureStartController()
{
    static std::atomic<bool> isStarted = false;
    if (isStarted.exchange(true))
        return;
    TAaProEuId eu = 0;
    if (AaSysComEuCreateAndStart(&eu, "PcapCtrl", PcapController::pcapControllerThread, euStackSize,
                                 euPriority, nullptr, 0) == 0)
        return print.inf("%s(): Successfully started control thread, euid=0x%x.", __func__, eu);
    print.err("%s(): Failed to start control thread!", __func__);
    isStarted = false;
}

void AaPacketCaptureConfigTagCallback(const char*, const void* value, u32 length)
{
    if (length == sizeof(u32) && aaLoad<u32>(value) == 1)
        AaPacketCaptureStartController();
}

} // namespace
} // namespace AaPacketCapture

void AaPacketCaptureInit(void)
{
    using namespace AaPacketCapture;
    CleanUpShm(counterName); // left by the last daemon
    if (AaConfigTagRegister(enabledTag, AaPacketCaptureConfigTagCallback) != EAaConfigRet_Ok)
        print.err("%s(): Failed to register callback for %s configuration tag!", __func__, enabledTag);
}
