// Takes prints out of the log domains, makes packets of lines and passes them to the devices. Call everything
// except runSnapshot with the service lock held.
#pragma once
#include "Service/Service.h"
#include "Output/PacketBuffer.h"
#include <optional>

class LogConsumer {
public:
    explicit LogConsumer(CSyslogService& service) : service_(service) {}

    // Makes one pass through all domains; a larger batch takes more from domains that fill up. True if more
    // is waiting.
    bool handlePrintOut(u32 batch);
    bool foundPrints() const { return foundPrints_; } // in the last pass

    // Runs during a snapshot: empties the normal domains, leaves the snapshot domain alone until the runtime
    // log is made, then prints what has gathered there.
    void runSnapshot(i32 rate);

private:
    enum class Stop { Empty, NoRoom };

    bool isDiscarding() const;
    bool printOut(u32 domain, SAaSysLogBuffer& buffer); // one packet; true when more is waiting
    bool fakeOut(u32 domain, SAaSysLogBuffer& buffer);  // the same, but drops the prints
    Stop fetch(u32 domain, SAaSysLogBuffer& buffer, const CSyslogPrint& formatter, u32 room);
    void writePacket(u32 domain, u32 length);

    void emptyNormalDomains(i32 rate);
    void createSnapshotBackupDevice();
    void waitTillRuntimeGenerationIsFinished(i32 rate);
    void handleSnapshotDomainPrints(i32 rate);
    bool printFromSnapshotDomain(); // after the packets that were held back; true when more is waiting

    CSyslogService& service_;
    bool compression_ = false; // of this pass
    bool discarding_ = false;
    bool foundPrints_ = false;
    bool snapshotBuffering_ = false;
    std::optional<PacketBuffer> snapshotPackets_;
    std::string objects_; // copies of stored prints, each after its size
};

// Publishes how full the log and how busy the processor is.
class HlNotifier {
public:
    explicit HlNotifier(CSyslogService& service) : service_(service) {}
    void handleHlNotif();

private:
    CSyslogService& service_;
    u32 logLoadLevel_ = 1, cpuLoadLevel_ = 0; // as last published
    u32 fullness_ = 0;
};

bool AaSysLog_StartConsumerThread(CSyslogService* service);
