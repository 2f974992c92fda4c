// A server, and the daemon EU that accepts tools and owns their connections.
#pragma once
#include "Instances.h"
#include <optional>

namespace testPort {
struct Server {
    struct SAaTestPortParserHooks {
        void* context;
        TAaTestPortParserRx receive;
        TAaTestPortParserTx transmit;
        TAaTestPortParserReset reset;
    };

    bool listen();
    void serve(); // returns when the server is deleted or can't listen any more

    SAaTestPortInstanceReq identity{};
    TAaSysComCpid cpid = 0;
    TAaProEuId phantom = 0;
    TAaProEuPriority rxPriority = 0, txPriority = 0;
    u32 bufferSize = 0;
    bool nameIsReserved = false;
    std::atomic<TAaProEuId> daemon{0};
    std::atomic<bool> started{false}, deleted{false};
    const Event changed; // set when one of the two flags above changes
    std::mutex hooksMutex;
    std::optional<SAaTestPortParserHooks> hooks;
    ConnectionSlot connection;

private:
    bool accept();
    Connection::Setup setup();
    std::string label() const;
    bool socketError(const char* call) const;

    AaDescriptor listener_;
    std::string tool_; // the connected tool
};
} // namespace testPort
