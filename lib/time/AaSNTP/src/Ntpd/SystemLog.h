// Writes the states to the SYSTEM log: after a start of ntpd, after large changes, and every eighth time.
#pragma once
#include "Reading.h"

namespace sntp {

class SystemLog {
public:
    // starts is the number of ntpd starts.
    void offer(const Reading& reading, const SAaSNTPStates& states, u32 starts);

private:
    bool isNews(const Reading& reading, const SAaSNTPStates& states) const;

    Reading printed_;
    u32 omitted_ = 0, starts_ = 0;
};

} // namespace sntp
