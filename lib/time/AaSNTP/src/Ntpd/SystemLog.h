// The states in the SYSTEM log: after a start of ntpd, when they have changed enough, and every eighth time.
#pragma once
#include "Reading.h"

namespace sntp {

class SystemLog {
public:
    // starts: how often ntpd has been started.
    void offer(const Reading& reading, const SAaSNTPStates& states, u32 starts);

private:
    bool isNews(const Reading& reading, const SAaSNTPStates& states) const;

    Reading printed_;
    u32 omitted_ = 0, starts_ = 0;
};

} // namespace sntp
