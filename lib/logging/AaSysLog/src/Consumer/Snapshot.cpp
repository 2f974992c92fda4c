// The consumer's part of a snapshot. It holds the service lock for one step at a time, so that the service
// can work between the steps.
#include "Collection/RuntimeLog.h"
#include "Node/Config.h"
#include "LogConsumer.h"
#include "Devices/PlainDevices.h"
#include "SelfPrint.h"
#include "Output/ActiveDevices.h"
#include <algorithm>
#include <chrono>
#include <unistd.h>

using namespace aaSysLog::devices;
using Clock = std::chrono::steady_clock;

namespace {

// Sleeps 10 ms, divided by the rate and by the number of steps that share this time.
void pause(i32 rate, u32 steps = 1)
{
    usleep(10000 / (u32(std::max(rate, 1)) * steps));
}

} // namespace

void LogConsumer::runSnapshot(i32 rate)
{
    constexpr char name[] = "handlePrintOutDuringSnapshot";
    selfPrint(Inf, "%s: Start", name);
    snapshotBuffering_ = true;
    emptyNormalDomains(rate);
    snapshotBuffering_ = false;
    AaSysLogSetSnapshotStatus(snapshotEmptied);
    createSnapshotBackupDevice();
    waitTillRuntimeGenerationIsFinished(rate);
    handleSnapshotDomainPrints(rate);
    {
        ServiceLock lock;
        if (Device* backup = Manager::getDeviceByVariant(EVariant_SnapshotFreezeFile))
            Manager::removeByObject(backup);
    }
    AaSysLogSetSnapshotStatus(snapshotOver);
    selfPrint(Inf, "%s: End", name);
}

void LogConsumer::emptyNormalDomains(i32 rate)
{
    constexpr char name[] = "emptyNormalDomains";
    constexpr std::chrono::seconds limit{55};
    selfPrint(Inf, "%s: Start", name);
    for (auto start = Clock::now(); Clock::now() - start < limit; pause(rate)) {
        ServiceLock lock;
        if (!handlePrintOut(u32(std::max(rate, 1)))) {
            selfPrint(Inf, "%s: End", name);
            return;
        }
    }
    selfPrint(Err, "%s: End failed", name);
}

void LogConsumer::createSnapshotBackupDevice()
{
    const SAaSysLogConfigParameters config = aaSyslogTagConfiguration();
    if (config.snapshotLogSize == 0)
        return;
    ServiceLock lock;
    Manager::add(std::make_unique<DeviceSnapshotFreezeFile>(snapshotCollectionName, config.snapshotLogSize));
}

void LogConsumer::waitTillRuntimeGenerationIsFinished(i32 rate)
{
    constexpr char name[] = "waitTillRuntimeGenerationIsFinished";
    using namespace std::chrono;
    selfPrint(Inf, "%s: Start", name);
    const auto start = Clock::now();
    auto waited = [&] { return Clock::now() - start; };
    for (seconds told{0}; AaSysLogGetSnapshotStatus() != snapshotProduced;
         pause(rate, 5 * AaSysLogGetNumberOfRegisteredDomains())) {
        if (waited() >= told + 10s) {
            told += 10s;
            selfPrint(Inf, "%s: Waiting for runtime logs preparation to finish for %llu seconds", name,
                      static_cast<unsigned long long>(told.count()));
        }
        printFromSnapshotDomain();
    }
    selfPrint(Inf, "%s: Successfully finished in %llu millisecs", name,
              static_cast<unsigned long long>(duration_cast<milliseconds>(waited()).count()));
}

void LogConsumer::handleSnapshotDomainPrints(i32 rate)
{
    constexpr char name[] = "emptyRingBuffer";
    const u32 domains = AaSysLogGetNumberOfRegisteredDomains();
    if (!snapshotPackets_)
        selfPrint(Inf, "%s: there wasn't snapshot backup ring buffer", name);
    else
        selfPrint(Inf, "%s: emptying ring buffer (size %d)", name, snapshotPackets_->size());
    while (printFromSnapshotDomain())
        pause(rate, domains);
}

bool LogConsumer::printFromSnapshotDomain()
{
    const ServiceLock lock;
    if (snapshotPackets_ && !snapshotPackets_->isEmpty()) {
        PacketBuffer::Packet packet = snapshotPackets_->take();
        Manager::outputDeviceWrite(packet.data.data(), u32(packet.data.size()), packet.domain);
        return true;
    }
    snapshotPackets_.reset();
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT);
    if (!buffer || service_.output.packetSize() == 0)
        return false;
    return discarding_ ? fakeOut(AASYSLOG_DOMAIN_SNAPSHOT, *buffer)
                       : printOut(AASYSLOG_DOMAIN_SNAPSHOT, *buffer);
}
