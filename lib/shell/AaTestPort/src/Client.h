// A client, and the daemon EU that keeps it connected.
#pragma once
#include "Instances.h"

namespace testPort {
struct Client {
    void serve(); // returns when the client is deleted

    SAaTestPortInstanceReq identity{};
    u32 ipVersion = 0, maxSegmentSize = 0;
    TAaSysComSicad statusReceiver = 0;
    std::atomic<TAaSysComCpid> cpid{0};
    TAaProEuId phantom = 0;
    std::atomic<TAaProEuId> daemon{0};
    std::atomic<bool> started{false}, reportPending{false}, deleted{false};
    const Event changed;           // set when one of the three flags above changes
    std::atomic<bool> gone{false}; // ends the phantom EU
    ConnectionSlot connection;

private:
    AaDescriptor connect();
    bool setOptions(int socket) const;
    bool setSegmentSize(int socket) const;
    bool awaitConnected(int socket);
    void stayConnected();
    void pause(u32 seconds);
    void report(bool connected) const;
    std::string label() const;
    bool socketError(const char* call) const;
    bool connectError(const char* what) const;
};
} // namespace testPort
