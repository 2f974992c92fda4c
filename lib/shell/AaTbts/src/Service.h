// What the service EU does with its messages: it starts runners and stands between them and their starters.
#pragma once
#include "AaServiceShutdown.h"
#include "Tbts.h"

namespace tbts {
inline AaStopOrder stopOrder;

// Each process that starts takes the well-known addresses from the last one. The daemon's service takes them
// back once nobody has them.
bool isOfDaemon();
void takeFreeAddresses();
// From now on the service is known by that CPID alone.
void moveToDeprecatedCpid();

class Service {
public:
    void run();

private:
    // A test that one of this process's tests has started, here or elsewhere.
    struct Control {
        RunnerPtr controller;
        TAaSysComSicad service;
        STbtsTestName name;
        u64 askedAt;
        u32 runningId = 0; // until the start is answered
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
    TAaSysComSicad audienceOf(const Runner& runner) const;
    bool remove(const RunnerPtr& runner);

    std::vector<Control> controls_;
};
} // namespace tbts
