// Handles the service's messages: it starts runners and forwards messages between them and their starters.
#pragma once
#include "AaServiceShutdown.h"
#include "Tbts.h"

namespace tbts {
inline AaStopOrder stopOrder;

// Each new process takes the well-known addresses from the one before. The daemon's service takes them back
// when no process has them.
bool isOfDaemon();
void takeFreeAddresses();
// Makes AATBTS_CPID_DEPRECATED the service's only well-known address.
void moveToDeprecatedCpid();

class CTbtsService {
public:
    void run();

private:
    // A test that a test of this process has started, here or on another node.
    struct Control {
        RunnerPtr controller;
        TAaSysComSicad service;
        STbtsTestName name;
        u64 askedAt;
        u32 runningId = 0; // 0 until the start is answered
    };

    void start(AaMessage& request);
    void validated(AaMessage& indication);
    void stop(AaMessage& request);
    void progressed(AaMessage& indication);
    void ended(AaMessage& indication);
    void startControlled(AaMessage& request);
    void controlledStarted(AaMessage& answer);
    void stopControlled(AaMessage& request);

    const Control* findControl(u32 runningId) const;
    TAaSysComSicad audienceOf(const CTbtsTestRunner& runner) const;
    bool remove(const RunnerPtr& runner);

    std::vector<Control> controls_;
};
} // namespace tbts
