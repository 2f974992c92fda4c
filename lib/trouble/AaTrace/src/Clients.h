// The configuration of the trace clients. Only the controller's EU uses it. The EU reads its own copy, and
// writes the shared one with the lock held.
#pragma once
#include "AaSysComClient.h"
#include "Aggregator.h"

namespace aaTrace {

class Clients {
public:
    Clients(ControlData& shared, Aggregator& aggregator) : shared_(shared), aggregator_(aggregator) {}

    EAaTraceStatus configure(const SAaTraceMonCtrlReq& request, TAaSysComSicad sender);
    void configureFromRad();
    void switchOff(u32 number);
    void watch(); // call it every second
    void hear(const AaMessage& users);
    bool areThereRemote() const;

    const Client& operator[](u32 number) const { return clients_[number]; }
    std::vector<SAaTraceStatusRecord> status() const;

private:
    void watch(u32 number);
    void switchOffGone(bool isPlaceNeeded);
    EAaTraceStatus setFilters(const SAaTraceMonCtrlReq& request, u32 number, TAaSysComSicad sender);
    void refreshParameters();
    void publish(u32 number, const Client& client);
    u32 activeCount() const;
    void printConfiguration() const;

    ControlData& shared_;
    Aggregator& aggregator_;
    Client clients_[allClients] = {};
    AaSysComClient requesters_[remoteClients];
    AaSysComClient targets_[remoteClients]; // without an address if the target is the log
};

// On the master node: copies the tag that keeps targets within their domain to the system's R&D value.
void propagateDomainRestriction();

} // namespace aaTrace
