/*
 * Moves prints from the log domains to the outputs. For each domain, a pass takes turns: fetch()
 * copies prints out under the domain's lock, then printOut() filters and formats them into one
 * packet, and writePacket() hands it to the outputs. If no output exists, fakeOut() empties the
 * domain instead. The packet buffer and objects_ are reused by each turn, so turns must not
 * overlap.
 */
#include "LogConsumer.h"
#include "AaSysLog.h"
#include "AaWire.h"
#include "Service/Notify.h"
#include "History/History.h"
#include "Output/ActiveDevices.h"
#include <algorithm>

using aaSysLog::devices::Manager;

namespace {

constexpr u32 snapshotPacketBytes = 0xA00000;

// Walks the records that fetch() appends: a u32 size followed by that many bytes, without padding,
// which is why the size is read with aaLoad.
template <class Use>
void forEachObject(const std::string& objects, Use&& use)
{
    for (size_t at = 0; at < objects.size();) {
        const u32 size = aaLoad<u32>(objects.data() + at);
        use(objects.data() + at + sizeof size, size);
        at += sizeof size + size;
    }
}

// The number of turns that a domain gets in one pass.
u32 turnsFor(u32 fullness, bool compression, u32 batch)
{
    // Indexed by fullness, so a fuller domain gets more turns. For index 2 and batch 4,
    // compression gives 1 + 5 * 4 = 21 turns; without compression it is 3, whatever the batch.
    static constexpr u32 plain[] = {1, 2, 3, 5}, compressed[] = {0, 3, 5, 10};
    u32 zone = fullness <= fullnessHigh ? fullness : u32(fullnessEmpty);
    return compression ? 1 + compressed[zone] * batch : plain[zone];
}

} // namespace

bool LogConsumer::isDiscarding() const
{
    return service_.outputMode == outputOff && !service_.output.isAnyDeviceActive() && !Manager::isActive();
}

// Returns true if a domain other than the snapshot domain used up its turns and still has prints.
// foundPrints_ tells something else: whether this pass took any prints or wrote held packets.
bool LogConsumer::handlePrintOut(u32 batch)
{
    foundPrints_ = false;
    bool isWaiting = false;
    if (service_.output.packetSize() != 0) { // otherwise the configuration is not known yet
        compression_ = CSysLogCompression_IsCompressionEnabled();

        const bool skipSnapshot = AaSysLogGetSnapshotStatus() == snapshotProduced;
        for (u32 domain = 0; domain < AASYSLOG_DOMAIN_COUNT; ++domain) {
            const bool isSnapshot = domain == AASYSLOG_DOMAIN_SNAPSHOT;
            SAaSysLogBuffer* buffer =
                isSnapshot && skipSnapshot ? nullptr : AaSysLogGetLogDomainBuffer(domain);
            if (!buffer)
                continue;
            aaSyslogOpenStartupLog(service_, domain);
            // Checked for each domain after its startup log is opened, so that a device opened
            // there already counts as an output.
            discarding_ = isDiscarding();
            if (compression_ && !CSysLogCompression_IsComperessionContainerRegister(domain))
                CSysLogCompression_CreateBuffer(&buffer->storage);
            bool more = true;
            for (u32 turns = turnsFor(buffer->storage.fullness, compression_, batch); more && turns > 0;
                 --turns)
                more = discarding_ ? fakeOut(domain, *buffer) : printOut(domain, *buffer);
            isWaiting |= more && !isSnapshot;
        }
    }
    if (Manager::isHoldingPackets()) { // packets from before any output was ready
        Manager::outputDeviceWrite(nullptr, 0, AASYSLOG_DOMAIN_DEFAULT);
        foundPrints_ = true;
    }
    return isWaiting;
}

// Copies the oldest prints whose lines fit into room. Threads that print wait while the domain is locked, so
// the lines and the history are written afterwards.
LogConsumer::Stop LogConsumer::fetch(u32 domain, SAaSysLogBuffer& buffer, const CSyslogPrint& formatter,
                                     u32 room)
{
    objects_.clear();
    Stop stop = Stop::Empty;
    {
        SyslogTaker taker(&buffer.storage);
        for (SyslogObjectView print; taker.peek(print); taker.remove()) {
            const u32 line = formatter.getPrintLength(print);
            // The print was only peeked at, so it stays in the storage as the first one for the
            // next turn.
            if (line > room) {
                stop = Stop::NoRoom;
                break;
            }
            room -= line;
            u32 size;
            auto object = static_cast<const char*>(taker.peek(&size));
            objects_.append(reinterpret_cast<const char*>(&size), sizeof size).append(object, size);
        }
    }
    // Gets all fetched prints, before any filtering and also when they are then discarded.
    if (compression_)
        forEachObject(objects_,
                      [=](const char* object, u32 size) { CSysLogCompression_AddLog(domain, object, size); });
    return stop;
}

// Fills and writes one packet; true means that prints are left. fetch() reserves room for prints
// that the filter may then drop, so the loop fetches again into the room left. With a packet of
// 1000 and ten lines of 100, four of them filtered, length is 600 and the next fetch gets 400. A
// round without filtered prints ends the loop.
bool LogConsumer::printOut(u32 domain, SAaSysLogBuffer& buffer)
{
    constexpr u32 compressionReserve = 14;
    const u32 packetSize = service_.output.packetSize() - (compression_ ? compressionReserve : 0);
    char* packet = service_.output.packetBuffer();
    CSyslogPrint formatter = buffer.print;
    formatter.maxLength = std::min(formatter.getMaxLength(), packetSize); // so any line fits a packet
    u32 length = 0;
    for (bool isFiltered = true; isFiltered;) { // a filtered print leaves room for the next
        isFiltered = false;
        const Stop stop = fetch(domain, buffer, formatter, packetSize - length);
        foundPrints_ |= !objects_.empty();
        forEachObject(objects_, [&](const char* object, u32 size) {
            SyslogObjectView print;
            print.parse(object, size);
            const SSyslogStorageObject_5& head = print.head;
            // With compression, the history and the output get all prints.
            if (compression_ ||
                service_.filter->isAllowedOutput(head.severity, head.threadId, head.featureId))
                length += formatter.formatThePrint(packet + length, print);
            else
                isFiltered = true;
        });
        if (stop == Stop::Empty) {
            writePacket(domain, length);
            return false;
        }
    }
    writePacket(domain, length);
    return true;
}

// Takes prints out without writing them. The room is at least one line of maximum length; with
// less, a long print would never fit and would block the domain.
bool LogConsumer::fakeOut(u32 domain, SAaSysLogBuffer& buffer)
{
    Stop stop = fetch(domain, buffer, buffer.print,
                      std::max(service_.output.packetSize(), buffer.print.getMaxLength()));
    foundPrints_ |= !objects_.empty();
    return stop == Stop::NoRoom;
}

// The output of the service gets each packet at once. For the device manager, packets of the
// snapshot domain are held back in snapshotPackets_ while snapshotBuffering_ is set.
void LogConsumer::writePacket(u32 domain, u32 length)
{
    if (length == 0)
        return;
    const char* packet = service_.output.packetBuffer();
    service_.output.write(length, packet, domain, &service_, aaSyslogDeviceNotify);
    if (domain != AASYSLOG_DOMAIN_SNAPSHOT || !snapshotBuffering_) {
        Manager::outputDeviceWrite(packet, length, domain);
        return;
    }
    // Made with the first held packet, so the 10 MiB are not requested before they are needed.
    if (!snapshotPackets_)
        snapshotPackets_.emplace(snapshotPacketBytes);
    snapshotPackets_->add(packet, length, domain);
}
