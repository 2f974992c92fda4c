// The configuration of the trace clients. It belongs to the controller's EU, which reads its own copy: the
// shared one is only written, under the lock.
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
    void watch(); // each second
    void hear(const AaMessage& users);
    bool areThereRemote() const;

    const Client& operator[](u32 number) const { return clients_[number]; }
    std::vector<SAaTraceStatusRecord> status() const;

private:
    void switchOffGone(bool isPlaceNeeded);
    EAaTraceStatus setFilters(const SAaTraceMonCtrlReq& request, u32 number, TAaSysComSicad sender);
    void refreshParameters();
    void publish(u32 number, const Client& client);
    u32 activeCount() const;
    void printConfiguration() const;

    ControlData& shared_;
    Aggregator& aggregator_;
    Client clients_[allClients] = {};
    AaSysComClient targets_[remoteClients]; // without an address for a trace into the log
};

// On the master node: the tag that keeps targets within their domain becomes the system's R&D value.
void propagateDomainRestriction();

} // namespace aaTrace
