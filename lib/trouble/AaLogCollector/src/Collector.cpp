// The control EU, and the functions through which the two feeds write to the files.
//
// The feeds write with stateLock held. The control EU must not hold it while it asks a feed's service,
// because that service may be waiting in a write.
#include "AaConfigRad.h"
#include "AaLogCollector.h"
#include "AaPayloadWords.h"
#include "AaServiceEu.h"
#include "AaSysComAsk.h"
#include "AaSysLogMsg.h"
#include "AaTagValues.h"
#include "AaTraceMessages.h"
#include "AaTraceRecord.h"
#include "FileSet.h"
#include <ranges>

using namespace aaLogCollector;

namespace {

constexpr char directoryTag[] = "qox.service.aalogcollector.dirpath", defaultDirectory[] = "/rpram/syslog/";
constexpr size_t longestDirectory = 127;
constexpr double leastFilesPerFeed = 2.5;
constexpr u32 feedPatienceUs = 1'500'000;

constinit std::mutex stateLock;
constinit FileSet* files = nullptr; // NULL while not streaming

std::unique_ptr<FileSet> exchangeFiles(std::unique_ptr<FileSet> next)
{
    const AaMutexLock held(stateLock);
    return std::unique_ptr<FileSet>(std::exchange(files, next.release()));
}

struct Exchange {
    TAaSysComCpid service;
    TAaSysComMsgId request;
    u32 size; // of the request, which contains only zeros
    const char *answerName, *purpose;
};
constexpr Exchange starts[feeds] = {{AASYSLOG_CPID, AASYSLOG_START_RAMDISK_REQ_MSG, 4,
                                     "AASYSLOG_START_RAMDISK_RESP_MSG", "start AaSysLog log"},
                                    {AATRACE_CONTROLLER_CPID, AATRACE_START_RAMDISK_REQ_MSG, 0,
                                     "AATRACE_START_RAMDISK_RESP_MSG", "start AaTrace"}};
constexpr Exchange stops[feeds] = {
    {AASYSLOG_CPID, AASYSLOG_STOP_RAMDISK_REQ_MSG, 8, "AASYSLOG_STOP_RAMDISK_RESP_MSG", "stop AaSysLog log"},
    {AATRACE_CONTROLLER_CPID, AATRACE_STOP_RAMDISK_REQ_MSG, 0, "AATRACE_STOP_RAMDISK_RESP_MSG",
     "stop AaTrace"}};

bool askFeed(const Exchange& exchange)
{
    const TAaSysComMsgId answerId[] = {TAaSysComMsgId(exchange.request + 1)};
    while (AaMessage(aaSysComReceiveOnly(0, answerId))) { // a late answer to an earlier exchange
    }
    const TAaSysComNid node = AaSysComGetOwnNid();
    if (!AaMessage::create(exchange.request, exchange.size, AaSysComSicadGet(exchange.service, node))
             .send(AaSysComSicadGet(AALOG_COLLECTOR_CPID, node)))
        print.wrn("%s: failed to create request message", __func__);
    else if (const AaMessage answer{aaSysComReceiveOnly(feedPatienceUs, answerId)};
             answer.size() < sizeof(u32))
        print.wrn("%s: failed to receive %s", __func__, exchange.answerName);
    else if (const u32 status = aaPayloadWord(answer))
        print.wrn("%s: failed to %s streaming (errno: %d)", __func__, exchange.purpose, status);
    else
        return true;
    return false;
}

std::string readDirectory()
{
    EAaConfigRet result;
    std::string path = aaTagText(directoryTag, &result).value_or("").substr(0, longestDirectory);
    if (path.empty()) {
        print.inf("%s: Public tag %s not found (%d), using default path: %s", __func__, directoryTag, result,
                  defaultDirectory);
        return defaultDirectory;
    }
    print.inf("%s: Public tag %s found, using path: %s", __func__, directoryTag, path.c_str());
    return path.ends_with('/') ? path : path + "/";
}

// Opens the files before it starts the feeds, so that no line is lost.
class Control {
public:
    EAaLogCollectorStatus start(const AaMessage& request);
    EAaLogCollectorStatus stop();

private:
    bool startFeeds(const StreamSettings& settings);
    void stopFeeds();

    bool isOn_[feeds] = {};
};

constexpr char starting[] = "handleStartRamdiskReq", stopping[] = "handleStopRamdiskReq";

EAaLogCollectorStatus Control::start(const AaMessage& request)
{
    const u32 dirSize = aaPayloadWord(request),
              type = aaPayloadWord(request, offsetof(SAaLogCollectorStartReq, type));
    if (isOn_[Lines] || isOn_[Traces]) {
        print.wrn("%s: failed to start log streaming: log streaming already started", starting);
        return EAaLogCollectorStatus_AlreadyStarted;
    }
    if (request.size() < sizeof(SAaLogCollectorStartReq) || type > EAaLogCollectorType_Both) {
        print.wrn("%s: failed to start log streaming: invalid log type parameter", starting);
        return EAaLogCollectorStatus_InvalidParameter;
    }
    const u32 fileSize = AaConfigRadGetValue(aaRadKey("AaLogCollectorFileSize"));
    if (const u64 least = u64(fileSize * leastFilesPerFeed * (type == EAaLogCollectorType_Both ? feeds : 1));
        dirSize < least) {
        print.wrn("%s: failed to start log streaming: configured log directory size (%d bytes) is lower than "
                  "minimum required size (%d bytes)",
                  starting, dirSize, int(least));
        return EAaLogCollectorStatus_InvalidParameter;
    }
    const StreamSettings settings{readDirectory(),
                                  dirSize,
                                  fileSize,
                                  {type != EAaLogCollectorType_Traces, type != EAaLogCollectorType_Lines}};
    if (!AaFileDirExists(settings.directory.c_str()) &&
        AaFileCreateDir(settings.directory.c_str()) != EAaFileRet_Ok) {
        print.wrn("%s: failed to start log streaming: failed to create log directory %s.", starting,
                  settings.directory.c_str());
        return EAaLogCollectorStatus_NoDirectory;
    }
    exchangeFiles(std::make_unique<FileSet>(settings));
    if (!startFeeds(settings)) {
        stopFeeds();
        exchangeFiles(nullptr);
        return EAaLogCollectorStatus_FeedFailed;
    }
    print.inf("%s: log streaming successfully started in mode %d", starting, type);
    return EAaLogCollectorStatus_Ok;
}

bool Control::startFeeds(const StreamSettings& settings)
{
    const bool isAll = settings.has[Lines] && settings.has[Traces];
    for (const Feed feed : {Lines, Traces})
        if (settings.has[feed] && !(isOn_[feed] = askFeed(starts[feed]))) {
            print.wrn("%s: failed to start %s log streaming%s", starting,
                      feed == Lines ? "syslog"
                      : isAll       ? "atrace"
                                    : "aatrace",
                      isAll ? " (mode all)" : "");
            return false;
        }
    return true;
}

void Control::stopFeeds()
{
    for (const Feed feed : {Lines, Traces})
        if (std::exchange(isOn_[feed], false))
            askFeed(stops[feed]);
}

EAaLogCollectorStatus Control::stop()
{
    if (!isOn_[Lines] && !isOn_[Traces]) {
        print.wrn("%s: failed to stop log streaming: log streaming not started", stopping);
        return EAaLogCollectorStatus_NotStarted;
    }
    stopFeeds();
    exchangeFiles(nullptr)->close();
    print.inf("%s: log streaming successfully stopped", stopping);
    return EAaLogCollectorStatus_Ok;
}

void AaLogCollectorCtrlTask()
{
    static constexpr char name[] = "AaLogCollectorCtrlTask";
    print.inf("AaLogCollectorCtrlTask: started and registered to syscom (cpid=0x%x)", AALOG_COLLECTOR_CPID);
    Control control;
    const auto start = [&](AaMessage& request) {
        if (!request.replyWith(AALOG_COLLECTOR_START_RAMDISK_RESP_MSG, u32(control.start(request))).send())
            print.err("%s: failed to start log streaming: failed to create "
                      "AALOG_COLLECTOR_START_RAMDISK_RESP_MSG message",
                      starting);
    };
    const auto stop = [&](AaMessage& request) {
        if (!request.replyWith(AALOG_COLLECTOR_STOP_RAMDISK_RESP_MSG, u32(control.stop())).send())
            print.err("%s: failed to stop log streaming: failed to create "
                      "AALOG_COLLECTOR_STOP_RAMDISK_RESP_MSG message",
                      stopping);
    };
    AaServer server(
        print, name,
        {{AALOG_COLLECTOR_START_RAMDISK_REQ_MSG, 0, start}, {AALOG_COLLECTOR_STOP_RAMDISK_REQ_MSG, 0, stop}});
    server.onUnknown = [](AaMessage& m) {
        print.wrn("%s: received unknown message msg id: 0x%x", name, m.id());
    };
    server.run();
}

constinit AaServiceEu controlEu({"AaLogColCtrlTask", {AALOG_COLLECTOR_CPID}, 1024, 9},
                                AaLogCollectorCtrlTask);

} // namespace

u32 AaLogCollectorSyslogWrite(const char* lines, u32 length)
{
    const AaMutexLock held(stateLock);
    if (!files || !lines || !files->reserve(Lines, length))
        return 0;
    for (const auto line : std::views::split(std::string_view(lines, length), '\0'))
        if (!line.empty())
            files->write(Lines, line.data(), line.size());
    files->flush(Lines);
    return length;
}

u32 AaLogCollectorTraceWrite(void* indication)
{
    if (!indication)
        return 0;
    const auto* const payload = static_cast<const u8*>(AaSysComMsgGetPayload(indication));
    const u32 size = payload ? AaSysComMsgGetPayloadSizeExt(indication) : 0;
    const auto head = size < AATRACE_MON_MSG_LEN_MIN ? SAaTraceMonInd{} : aaLoad<SAaTraceMonInd>(payload);
    const u32 length = aaBig(head.length);
    if (length < sizeof(SAaSysComMsgHeader) || length > size - sizeof head) {
        print.wrn("%s: indication of %u bytes tells of a message of %u", __func__, size, length);
        return 0;
    }
    const u8* const message = payload + sizeof head;
    const SAaTraceTimestamp time = aaTraceTimestampOf(aaLoadBig<u64>(head.time));
    SAaTraceRecordHeader header{};
    AaTraceRuvo2FillHeader(header, message, 0, &time, aaBig(head.frame), length);
    const AaMutexLock held(stateLock);
    if (!files || !files->reserve(Traces, sizeof header + length))
        return 0;
    files->write(Traces, &header, sizeof header);
    files->write(Traces, message, length);
    files->flush(Traces);
    return length;
}

void AaLogCollectorInitCe(void)
{
    if (controlEu.start() == AaServiceEu::Start::Running)
        print.inf("%s: AaLogCollector initialized at CE level.", __func__);
    else
        print.err("%s: failed to start log collector thread", __func__);
}

void AaLogCollectorExitCe(void)
{
    print.inf("%s: AaLogCollector deinitialized at CE level.", __func__);
}

void AaLogCollectorInitEe(void) {}

void AaLogCollectorExitEe(void)
{
    print.inf("%s: AaLogCollector deinitialized at EE level.", __func__);
}
