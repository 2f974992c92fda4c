#pragma once
#include "Service.h"
#include <optional>
#include <vector>

namespace sntp {

struct Configuration {
    struct Server {
        std::string address;
        bool isFalseTicker = false;
    };

    // Returns nothing when a count or an address is wrong. Only checked addresses get into the files.
    static std::optional<Configuration> from(const SAaSNTPConfiguration& request);
    bool writeFiles() const;

    std::string path = noAddress, internal = noAddress;
    i32 dscp = AASNTP_NO_DSCP;
    u32 maxDist = 0;
    bool noselectMode = false;
    int family = 0; // the family of all addresses
    std::vector<Server> servers;
};

} // namespace sntp
