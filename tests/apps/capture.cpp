// Starts packet captures for a test script. Orders, one a line, and their answers:
//     simple INTERFACE UDP-PORT PACKETS BYTES SECONDS    and "brief" alike, which stops it at once: status
//     and id next                                               the next callback: id, status, received
//     packets
#include "AaPacketCapture.h"
#include "QoxApplication.h"
#include <iostream>
#include <string>
#include <unistd.h>

namespace {
int results[2];
struct Result {
    u64 id, status, received;
};

void callback(u32 id, EAaPacketCaptureStatus status, SAaPacketCaptureStatistics statistics)
{
    const Result result{id, status, statistics.receivedPackets};
    if (write(results[1], &result, sizeof result) < 0)
        abort();
}
} // namespace

int main()
{
    if (pipe(results) != 0)
        return 1;
    qoxApplicationStart();
    std::cout << "ready" << std::endl;
    for (std::string order, interface; std::cin >> order;) {
        if (Result result; order == "next" && read(results[0], &result, sizeof result) > 0) {
            std::cout << result.id << ' ' << result.status << ' ' << result.received << std::endl;
            continue;
        }
        u16 port;
        u32 id = 0;
        SAaPacketCaptureLimits limits;
        std::cin >> interface >> port >> limits.numOfPacketsToCapture >> limits.captureFileSizeBytes >>
            limits.captureTimeSec;
        const u32 status = AaPacketCaptureStartWithSimpleFilter(
            interface.c_str(), port, EAaPacketCaptureProtocol_Udp, limits, callback, &id);
        if (order == "brief")
            AaPacketCaptureStop(id);
        std::cout << status << ' ' << id << std::endl;
    }
    qoxApplicationStop();
}
