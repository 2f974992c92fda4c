// Asks the local ntpd by NTP's control protocol (mode 6; RFC 9327).
#pragma once
#include "AaDescriptor.h"
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace sntp {

using Variables = std::map<std::string, std::string>;

struct Association {
    u16 id, status;
};

// Sends each question up to twice and waits a second each time. All questions together take 8 s at most.
class Query {
public:
    explicit Query(int family);
    explicit operator bool() const { return bool(socket_); }

    std::optional<std::vector<Association>> associations();
    // Returns variables of an association, or of the system for 0. names: separated by commas; none for all.
    std::optional<Variables> variables(u16 association, std::string_view names = {});
    // Returns one of the lists of the last eight samples, newest first. Empty when ntpd doesn't provide it.
    std::string samples(u16 association, const std::string& name);

private:
    std::optional<std::string> ask(u8 opcode, u16 association, std::string_view data);
    std::optional<std::string> collect(u8 opcode, bool& isRefused);

    AaDescriptor socket_;
    u16 sequence_ = 0;
    u64 deadline_;
};

} // namespace sntp
