// The properties of each protocol. The table is in Transports.cpp; a new transport needs a line there.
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
    char letter;                              // the first letter of the kernel gateways' names
    EAaSysComGwProtocol portSpace;            // protocols of one space cannot share a local endpoint
    std::optional<EAaSysComGwCount> received; // the statistics' counter, if it has one
    std::unique_ptr<CNMapGwAbstractTransport> (*create)(Receiver&);
};

// For any other number, returns the entry of EAaSysComGwProtocol_Unknown.
const Protocol& protocolOf(u32 protocol);

} // namespace AaSysComGw
