// Judges the servers whenever their states are requested. Restarts ntpd when it follows a false ticker, has
// lost its server, has had none for 70 s, or is off by more than a second.
#pragma once
#include "Runs.h"
#include "SystemLog.h"

namespace sntp {

struct Verdict {
    EAaSNTPRetVal result;
    SAaSNTPStates states;
};

class Judge {
public:
    Judge(Configuration& configuration, Runs& runs) : configuration_(configuration), runs_(runs) {}

    Verdict look();
    EAaSNTPRetVal stop();
    EAaSNTPRetVal restart(); // also starts a stopped ntpd

private:
    Reading nothingKnown() const;
    SAaSNTPStates statesOf(const Reading& reading) const;
    EAaSNTPState stateOf(const Reading& reading, size_t server) const;
    bool actOn(const Reading& reading); // returns true if it restarted ntpd
    bool markFalseTickers(const Reading& reading);
    bool isLostForTooLong(const Reading& reading);
    bool hasLostItsServer(const Reading& reading);
    bool isFarOff(const Reading& reading) const;
    const char* addressOf(const Reading& reading, const Peer& peer) const;
    void tell(const SAaSNTPStates& states) const;

    Configuration& configuration_;
    Runs& runs_;
    SystemLog systemLog_;
    std::optional<u64> lostSince_;
    std::vector<Peer> before_;
};

} // namespace sntp
