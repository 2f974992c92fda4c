// What the gateways know of each protocol. Transports.cpp has the table, and a new transport its line there.
#pragma once
#include "AaSysComGwMessages.h"
#include <memory>
#include <optional>

namespace AaSysComGw {

enum class EAaSysComGwCount;
class CNMapGwAbstractTransport;
class Receiver;

struct Protocol {
    const char* name;
    char letter;                              // with which the kernel gateways' names begin
    EAaSysComGwProtocol portSpace;            // two protocols of one space cannot share a local endpoint
    std::optional<EAaSysComGwCount> received; // the statistics' counter, if it has one
    std::unique_ptr<CNMapGwAbstractTransport> (*create)(Receiver&);
};

// Of any other number, that of EAaSysComGwProtocol_Unknown.
const Protocol& protocolOf(u32 protocol);

} // namespace AaSysComGw
