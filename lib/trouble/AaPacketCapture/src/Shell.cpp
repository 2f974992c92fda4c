// The five "pcap" commands, and the list of the captures that they started in this process.
#include "AaGuards.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "Protocol.h"
#include <algorithm>
#include <condition_variable>
#include <map>

using namespace AaPacketCapture;

namespace {

constexpr std::chrono::seconds patience(35); // slightly more than a connection may take

struct Capture {
    std::string interface;
    std::vector<EAaPacketCaptureStatus> statuses; // all statuses so far, including that of the start call
};

struct State {
    std::mutex mtx; // held during a start call, so that the first callback finds the entry
    std::condition_variable cv;
    std::map<u32, Capture> captures;
    std::string remoteIpAddress;
    u16 remotePort = 0;
};
State& state()
{
    static State& one = *new State;
    return one;
}
using Lock = std::unique_lock<std::mutex>;

void ResultCallback(u32 captureId, EAaPacketCaptureStatus status, SAaPacketCaptureStatistics)
{
    const AaMutexLock lock(state().mtx);
    if (const auto found = state().captures.find(captureId); found != state().captures.end())
        found->second.statuses.push_back(status);
    else
        print.wrn("%s: captureId %u not found, status (%s) not updated", __func__, captureId,
                  statusToStr[status]);
    state().cv.notify_all();
}

// Waits until enough(statuses) or the time is up. Returns the capture's statuses, or none if it isn't listed.
template <class Enough>
std::vector<EAaPacketCaptureStatus> await(u32 captureId, Enough enough)
{
    const AaCancelGuard cancel;
    Lock lock(state().mtx);
    std::vector<EAaPacketCaptureStatus> statuses;
    state().cv.wait_for(lock, patience, [&] {
        const auto found = state().captures.find(captureId);
        statuses = found == state().captures.end() ? decltype(statuses)() : found->second.statuses;
        return statuses.empty() || enough(statuses);
    });
    return statuses;
}

std::vector<EAaPacketCaptureStatus> awaitMoreThan(size_t count, u32 captureId)
{
    return await(captureId, [count](const auto& statuses) { return statuses.size() > count; });
}

struct Started {
    EAaPacketCaptureStatus status;
    u32 id = 0;
};

template <class Start>
Started startListed(const char* interface, Start start)
{
    const AaMutexLock lock(state().mtx);
    Started started;
    started.status = start(&started.id);
    if (started.id)
        state().captures[started.id] = {interface, {started.status}};
    return started;
}

void printStatus(EAaPacketCaptureStatus status, u32 captureId)
{
    aaShellLine("Command status: %s, captureId: %u", statusToStr[status], captureId);
    if (status == EAaPacketCaptureStatus_InitializationFailure && !InitSharedMem())
        aaShellLine("Packet capture is off. To switch it on: tag -2ps %s 1", enabledTag);
}

constexpr char fileTitle[] = "Start AaPacketCapture with capture to a file";
constexpr char stopTitle[] = "Stop capture";
constexpr char liveTitle[] = "Start AaPacketCapture with live capture to a remote endpoint";

void PrintFileCaptureStartHelp(const char* name)
{
    constexpr char interface[] =
        "            interface - network interface on which packets will be captured";
    constexpr char packets[] =
        "            numOfPacketsToCapture - number of captured packets after which capture is stopped";
    constexpr char bytes[] =
        "            captureFileSizeBytes - maximum size of capture file, when reached capture is stopped";
    constexpr char seconds[] = "            captureTimeSec - duration (in seconds) of capture sesion";
    aaShellUsage(name, fileTitle,
                 {"    %s [-s <simple_parameters> | -c <complex_parameters>]",
                  "       simple_parameters := <interface> <protocol> <port> <numOfPacketsToCapture> "
                  "<captureFileSizeBytes> <captureTimeSec>",
                  "       complex_parameters := <interface> <filter> <numOfPacketsToCapture> "
                  "<captureFileSizeBytes> <captureTimeSec>",
                  "",
                  "    operations:",
                  "      -s    Start packet capture with simple parameters",
                  interface,
                  "            protocol - network protocol which will be captured. Possible options are tcp, "
                  "sctp, udp or udpcp",
                  "            port - port on which packets will be captured",
                  packets,
                  bytes,
                  seconds,
                  "",
                  "      -c    Start packet capture with complex parameters",
                  interface,
                  "            filter - packet filter as described in pcap-filter(7), enclosed in quotes",
                  packets,
                  bytes,
                  seconds,
                  "",
                  "Examples:",
                  "    %s -s eth0 udp 23423 5000 0 0",
                  "    %s -c eth0 \"dst host 192.0.2.1 and port 37890\" 5000 0 60",
                  ""});
}

i32 refuseParameters(const char* name)
{
    aaShellLine("Error: Invalid number of parameters");
    PrintFileCaptureStartHelp(name);
    return -1;
}

// Reads the limits, which are the last three words of both forms.
SAaPacketCaptureLimits limitsOf(i32 argc, char** argv)
{
    return {u32(atoll(argv[argc - 3])), u32(atoll(argv[argc - 2])), u32(atoll(argv[argc - 1]))};
}

i32 tellFileStart(Started started)
{
    printStatus(started.status, started.id);
    const auto statuses = awaitMoreThan(1, started.id);
    if (statuses.size() > 1 && statuses[1] == EAaPacketCaptureStatus_StartSuccess)
        aaShellLine("Its file is in %s", dumpFolder().c_str());
    return 0;
}

i32 startSimple(i32 argc, char** argv)
{
    static constexpr std::string_view protocols[] = {"sctp", "tcp", "udp", "udpcp"}; // ordered by value
    if (argc != 8)
        return refuseParameters(argv[0]);
    const auto protocol = EAaPacketCaptureProtocol(std::ranges::find(protocols, argv[3]) - protocols);
    if (protocol == std::size(protocols)) {
        aaShellLine("Error: Protocol not supported: %s", argv[3]);
        return -1;
    }
    return tellFileStart(startListed(argv[2], [&](u32* id) {
        return AaPacketCaptureStartWithSimpleFilter(argv[2], u16(atoi(argv[4])), protocol,
                                                    limitsOf(argc, argv), ResultCallback, id);
    }));
}

i32 startComplex(i32 argc, char** argv)
{
    if (argc < 7)
        return refuseParameters(argv[0]);
    if (argv[3][0] != '"') {
        PrintFileCaptureStartHelp(argv[0]);
        return -1;
    }
    std::string filter = argv[3];
    i32 next = 4;
    while (next < argc && !filter.ends_with('"'))
        (filter += ' ') += argv[next++];
    if (next != argc - 3)
        return refuseParameters(argv[0]);
    std::erase(filter, '"');
    return tellFileStart(startListed(argv[2], [&](u32* id) {
        return AaPacketCaptureStartWithComplexFilter(argv[2], filter.c_str(), limitsOf(argc, argv),
                                                     ResultCallback, id);
    }));
}

i32 FileCaptureStartShellCommand(i32 argc, char** argv)
{
    const std::string_view form = argc > 1 ? argv[1] : "-h";
    if (form == "-s")
        return startSimple(argc, argv);
    if (form == "-c")
        return startComplex(argc, argv);
    PrintFileCaptureStartHelp(argv[0]);
    return 0;
}

template <class Which>
void forget(Which which)
{
    const AaMutexLock lock(state().mtx);
    std::erase_if(state().captures, [&](const auto& entry) { return which(entry.second.statuses.back()); });
    state().cv.notify_all();
}

void list()
{
    Lock lock(state().mtx);
    const auto captures = state().captures;
    lock.unlock(); // a slow terminal must not delay callbacks
    aaShellLine("CaptureId    Interface Status");
    for (const auto& [id, capture] : captures)
        aaShellLine("%9u %12.12s %s", id, capture.interface.c_str(), statusToStr[capture.statuses.back()]);
}

i32 CaptureStatusShellCommand(i32 argc, char** argv)
{
    switch (AaOptions(argc, argv, ":lfa").next()) {
    case 'l':
        list();
        break;
    case 'f':
        forget([](auto status) { return status == EAaPacketCaptureStatus_CaptureSuccess; });
        aaShellLine("Successfully finished captures removed from the list");
        break;
    case 'a':
        forget([](auto) { return true; });
        aaShellLine("Capture list cleared");
        break;
    default:
        aaShellUsage(argv[0], "List captures with statuses",
                     {"    %s [-l|-f|-a]", "", "    operations:", "      -l    List captures", "",
                      "      -f    Clear finished captures with status CaptureSuccess", "",
                      "      -a    Clear all captures", "", "Examples:", "    %s -l", "    %s -f",
                      "    %s -a", ""});
    }
    return 0;
}

i32 CaptureStopShellCommand(i32 argc, char** argv)
{
    if (argc != 2 || AaOptions(argc, argv, "").wantHelp()) {
        aaShellUsage(argv[0], stopTitle, {"    %s [captureId]", "", "Examples:", "    %s 12", ""});
        return 0;
    }
    const u32 id = u32(atoll(argv[1]));
    const EAaPacketCaptureStatus status = AaPacketCaptureStop(id);
    if (status == EAaPacketCaptureStatus_Ok)
        await(id, [](const auto& statuses) { return isFinal(statuses.back()); });
    printStatus(status, id);
    return 0;
}

std::pair<std::string, u16> remoteSink()
{
    const AaMutexLock lock(state().mtx);
    return {state().remoteIpAddress, state().remotePort};
}

i32 SetRemoteSinkShellCommand(i32 argc, char** argv)
{
    const bool isNew = argc == 3 && !AaOptions(argc, argv, "").wantHelp();
    if (isNew) {
        const AaMutexLock lock(state().mtx);
        state().remoteIpAddress = argv[1];
        state().remotePort = u16(atoi(argv[2]));
    }
    const auto [address, port] = remoteSink();
    if (isNew) {
        aaShellLine("Remote address set: %s:%d", FormatAddress(address).c_str(), port);
        return 0;
    }
    if (!address.empty())
        aaShellLine("Current address is: %s:%d", FormatAddress(address).c_str(), port);
    aaShellUsage(
        argv[0], "Set address and port of receiver of captured data",
        {"    %s [ip port]", "", "Examples:", "    %s 192.0.2.1 3444", "    %s 2001:db8::1 3444", ""});
    return 0;
}

i32 LiveCaptureStartShellCommand(i32 argc, char** argv)
{
    if (argc != 2 || AaOptions(argc, argv, "").wantHelp()) {
        aaShellUsage(argv[0], liveTitle, {"    %s [interface]", "", "Examples:", "    %s eth0", ""});
        return 0;
    }
    const auto sink = remoteSink();
    if (sink.first.empty() || sink.second == 0) {
        aaShellLine("(-1) Remote endpoint's ip address and/or port not set");
        return -1;
    }
    auto [status, id] = startListed(argv[1], [&](u32* id) {
        return AaPacketCaptureStartLiveCapture(argv[1], sink.first.c_str(), sink.second, ResultCallback, id);
    });
    for (size_t seen = 1;; ++seen) {
        const auto statuses = awaitMoreThan(seen, id);
        const bool isNews = statuses.size() > seen;
        if (isNews)
            status = statuses[seen];
        else if (id && statuses.empty())
            print.wrn("%s: captureId %u not found, last status: %s", __func__, id, statusToStr[status]);
        printStatus(status, id);
        if (!isNews || status != EAaPacketCaptureStatus_ConnectionInProgress)
            break;
    }
    if (status == EAaPacketCaptureStatus_StartSuccess)
        aaShellLine("OK");
    else
        aaShellLine("(-1) %s", statusToStr[status]);
    return 0;
}

} // namespace

i32 AaPacketCaptureAddShellCommands(void)
{
    AaShellAddCommand("pcapFileCaptureStart", fileTitle, FileCaptureStartShellCommand);
    AaShellAddCommand("pcapCaptureStatus", "Show status of captures", CaptureStatusShellCommand);
    AaShellAddCommand("pcapCaptureStop", stopTitle, CaptureStopShellCommand);
    AaShellAddCommand("pcapLiveCaptureReceiver", "Set receiver of captured data", SetRemoteSinkShellCommand);
    return AaShellAddCommand("pcapLiveCaptureStart", liveTitle, LiveCaptureStartShellCommand);
}
