#include "SystemLog.h"
#include "AaSysLog.h"
#include <algorithm>
#include <utility>

namespace sntp {
namespace {

constexpr u32 mostOmitted = 7;
constexpr i64 ms = 1000000;

bool isRaised(const Quality& q)
{
    return std::abs(q.offset) > 10 * ms || q.rootDelay > 50 * ms || q.rootDispersion > 50 * ms;
}

bool isPeerRaised(const Peer& p)
{
    return isRaised(p) || p.stratum < 0 || p.stratum > 10 || p.dispersion > 50 * ms;
}

bool isNear(const Quality& a, const Quality& b)
{
    return a.stratum == b.stratum && std::abs(std::abs(a.offset) - std::abs(b.offset)) <= 2 * ms &&
           std::abs(a.rootDelay - b.rootDelay) <= 10 * ms &&
           std::abs(a.rootDispersion - b.rootDispersion) <= 10 * ms;
}

bool isPeerNear(const Peer& a, const Peer& b)
{
    return isNear(a, b) && a.poll == b.poll && std::abs(a.dispersion - b.dispersion) <= 10 * ms;
}

bool isPeerSame(const Peer& a, const Peer& b)
{
    return Quality(a) == b && a.rootDistance == b.rootDistance && a.poll == b.poll &&
           a.dispersion == b.dispersion;
}

} // namespace

bool SystemLog::isNews(const Reading& reading, const SAaSNTPStates& states) const
{
    const bool isCalm = std::ranges::count(states.servers, EAaSNTPState_InSync, &SAaSNTPServerState::state) &&
                        !isRaised(reading.system) && std::ranges::none_of(reading.peers, isPeerRaised);
    if (isCalm)
        return !isNear(reading.system, printed_.system) ||
               !std::ranges::equal(reading.peers, printed_.peers, isPeerNear);
    return reading.system != printed_.system ||
           !std::ranges::equal(reading.peers, printed_.peers, isPeerSame);
}

void SystemLog::offer(const Reading& reading, const SAaSNTPStates& states, u32 starts)
{
    using Signed = long long;
    using Long = unsigned long long;
    if (std::exchange(starts_, starts) != starts)
        omitted_ = mostOmitted;
    if (omitted_ < mostOmitted && !isNews(reading, states)) {
        ++omitted_;
        return;
    }
    for (int i = 0; const Peer& p : reading.peers) {
        AaSysLogSystemPrint(
            EAaSysLogSystemSeverity_Inf, print.featureId,
            "peerNum: %d/%d, srcadr:" MARKED("%s") ", state:%d, stratum:%d, offset:%lli, rootDelay:%llu, "
                                                   "rootDispersion:%llu, rootDistance:%llu, ppoll:%llu, "
                                                   "dispersion:%llu, delay:%llu, jitter: %llu, "
                                                   "OmitedPrints:%d",
            i, states.numOfServers, states.servers[i].address, states.servers[i].state, p.stratum,
            Signed(p.offset), Long(p.rootDelay), Long(p.rootDispersion), Long(p.rootDistance), Long(p.poll),
            Long(p.dispersion), Long(p.delay), Long(p.jitter), omitted_);
        ++i;
    }
    const Quality& s = reading.system;
    AaSysLogSystemPrint(EAaSysLogSystemSeverity_Inf, print.featureId,
                        "SystemVars stratum:%d, offset:%lli, rootDelay:%llu, rootDispersion:%llu, "
                        "frequency:%lli, jitter:%llu",
                        s.stratum, Signed(s.offset), Long(s.rootDelay), Long(s.rootDispersion),
                        Signed(reading.frequency), Long(reading.jitter));
    printed_ = reading;
    omitted_ = 0;
}

} // namespace sntp
