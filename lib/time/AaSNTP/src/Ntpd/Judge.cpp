#include "Judge.h"
#include "AaClock.h"
#include "AaSysLog.h"
#include <algorithm>
#include <cmath>
#include <utility>

u32 restartOnOffsetCounter = 0;

namespace sntp {
namespace {

constexpr auto* handler = "AaSNTPStatesHandler";
constexpr double mostOffsetMs = 1000;
constexpr i64 defaultMaxDist = 1'500'000'000;
constexpr u32 mostRestarts = 20;
constexpr u32 alwaysReached = 0xFF;
constexpr u64 mostTimeWithoutServer = 70 * aaSecond;

using Long = unsigned long long;

double distanceMs(const Peer& a, const Peer& b)
{
    return std::abs(std::trunc(a.latestOffsetMs) - std::trunc(b.latestOffsetMs));
}

// Returns the first of the two reachable servers that agree best, or NULL when no two agree.
const Peer* referenceOf(const std::vector<Peer>& peers)
{
    const Peer* reference = nullptr;
    double least = mostOffsetMs + 1;
    for (auto a = peers.begin(); a != peers.end(); ++a)
        for (auto b = a + 1; b != peers.end(); ++b)
            if (a->isReachable() && b->isReachable() && distanceMs(*a, *b) < least) {
                least = distanceMs(*a, *b);
                reference = &*a;
            }
    return reference;
}

void AaSNTPSwitchSystemTimeByOffset(long long offsetMs)
{
    const long long now = i64(aaNow(CLOCK_REALTIME) / aaMillisecond);
    print.inf("%s(): curr: %lld, off: %lld", __func__, now, offsetMs);
    const timespec time = aaTimespec(u64(now + offsetMs) * aaMillisecond);
    print.inf("%s(): tvsec: %ld, tvnsec: %ld", __func__, long(time.tv_sec), time.tv_nsec);
    if (now + offsetMs < 0 || clock_settime(CLOCK_REALTIME, &time) != 0)
        print.err("%s(): clock_settime failed!", __func__);
}

} // namespace

EAaSNTPRetVal Judge::stop()
{
    lostSince_.reset();
    before_.clear();
    return runs_.stop();
}

EAaSNTPRetVal Judge::restart()
{
    stop();
    return runs_.startOneShot();
}

Verdict Judge::look()
{
    Verdict verdict = {EAaSNTPRetVal_Ok, statesOf(nothingKnown())};
    if (!runs_.isRunning()) {
        print.inf("%s: default status returned, ntpdAppStatus=%d", handler, runs_.appStatus());
        AaSysLogSystemPrint(EAaSysLogSystemSeverity_Inf, print.featureId,
                            "default status returned, ntpdAppStatus=%d", runs_.appStatus());
    } else if (configuration_.servers.empty()) {
        print.err("%s: OUT FAILED no servers configured", "AaSNTPSetCurrentStatus");
        verdict.result = EAaSNTPRetVal_NotConfigured;
    } else if (const std::optional<Reading> read = AaSNTPGetPeerStatus(configuration_);
               !read && runs_.isStandard()) {
        verdict.result = EAaSNTPRetVal_QueryFailed;
        print.err("%s: AaSNTPGetPeerStatus returned error ret=%d", "AaSNTPSetCurrentStatus", verdict.result);
    } else {
        if (!read) // normal while ntpd sets the clock
            print.inf("%s: AaSNTPSetCurrentStatus returned %d", handler, EAaSNTPRetVal_QueryFailed);
        const Reading reading = read.value_or(nothingKnown());
        const SAaSNTPStates states = statesOf(reading);
        systemLog_.offer(reading, states, runs_.starts());
        if (!actOn(reading))
            verdict.states = states;
        for (size_t i = 0; i < reading.peers.size(); ++i)
            if (verdict.states.servers[i].state == EAaSNTPState_InSync &&
                reading.peers[i].reach == alwaysReached)
                restartOnOffsetCounter = 0;
    }
    if (verdict.result == EAaSNTPRetVal_Ok)
        tell(verdict.states);
    else
        print.wrn("%s: OUT FAILED, ret=%d", handler, verdict.result);
    return verdict;
}

Reading Judge::nothingKnown() const
{
    return {std::vector<Peer>(configuration_.servers.size())};
}

const char* Judge::addressOf(const Reading& reading, const Peer& peer) const
{
    return configuration_.servers[size_t(&peer - reading.peers.data())].address.c_str();
}

SAaSNTPStates Judge::statesOf(const Reading& reading) const
{
    const Quality& system = reading.system;
    SAaSNTPStates states = {.numOfServers = i32(reading.peers.size()),
                            .stratum = u32(system.stratum),
                            .offset = system.offset,
                            .rootDelay = u64(system.rootDelay),
                            .rootDispersion = u64(system.rootDispersion)};
    for (size_t i = 0; i < reading.peers.size(); ++i) {
        const Peer& p = reading.peers[i];
        states.servers[i] = {{},
                             stateOf(reading, i),
                             p.stratum,
                             p.offset,
                             u64(p.rootDelay),
                             u64(p.rootDispersion),
                             u64(p.rootDistance)};
        aaCopyText(states.servers[i].address, addressOf(reading, p));
    }
    return states;
}

EAaSNTPState Judge::stateOf(const Reading& reading, size_t server) const
{
    constexpr auto* function = "AaSNTPSetSyncData";
    const Peer &peer = reading.peers[server], *followed = reading.followed();
    if (!peer.isKnown)
        return EAaSNTPState_NotOk;
    if (peer.isFollowed)
        print.dbg("%s: isPeerInSync = GLO_TRUE sysPeer=%d assoc_id=%d", function, peer.association,
                  peer.association);
    if (!peer.isReachable())
        print.wrn("%s: Time source is not reachable, reach value - 0x%x", function, peer.reach);
    const i64 maxDist = configuration_.maxDist ? configuration_.maxDist : defaultMaxDist;
    const double offsetMs = followed ? std::abs(double(followed->offset)) / aaMillisecond : 0;
    if (peer.stratum < 1 || peer.stratum > 14) {
        print.wrn("%s: Stratum value:%d out of range [1,14]", function, peer.stratum);
    } else if (peer.rootDistance > maxDist) {
        print.wrn("%s: Max distance, realMaxDist:%llu < rootDistance:%llu", function, Long(maxDist),
                  Long(peer.rootDistance));
    } else if (offsetMs > mostOffsetMs) {
        print.wrn("%s: source: " MARKED("\"%s\"") " Out of sync, offset:%.4lf > maxOffset: %.4lf", function,
                  addressOf(reading, *followed), offsetMs, mostOffsetMs);
    } else if (peer.isFollowed && runs_.isStandard()) {
        print.dbg("%s: state = EAaSNTPState_InSync sysPeer=%d assoc_id=%d", function, peer.association,
                  peer.association);
        return EAaSNTPState_InSync;
    } else {
        return EAaSNTPState_Ok;
    }
    return EAaSNTPState_NotOk;
}

bool Judge::actOn(const Reading& reading)
{
    if (markFalseTickers(reading) && !configuration_.noselectMode) {
        print.inf("%s: updated config, restarting NTPd", handler);
        restart();
    } else if (isLostForTooLong(reading)) {
        print.wrn("%s: Time limit exceeded for inSync state.", "AaSNTPSyncAnalyze");
        restart();
    } else if (runs_.isStandard() && hasLostItsServer(reading)) {
        print.inf("%s: Switch occured, restarting NTPd", handler);
        ++restartOnOffsetCounter;
        restart();
    } else if (runs_.isStandard() && isFarOff(reading)) {
        print.inf("%s: CheckOffsetIsBigToJump force restart ntpd (maxoffset: %f)", handler, mostOffsetMs);
        ++restartOnOffsetCounter;
        stop();
        AaSNTPSwitchSystemTimeByOffset(i64(reading.followed()->latestOffsetMs));
        runs_.startStandard();
    } else {
        return false;
    }
    return true;
}

// Returns true if ntpd must restart because of a newly marked server.
bool Judge::markFalseTickers(const Reading& reading)
{
    constexpr auto* function = "CheckOffsetsForFalsetickerAndReconfigure";
    if (std::ranges::count_if(reading.peers, &Peer::isReachable) < 2)
        return false;
    const Peer* reference = referenceOf(reading.peers);
    if (!reference) {
        print.wrn("%s: All configured servers have different times ", function);
        return false;
    }
    bool isChanged = false, matters = false;
    for (size_t i = 0; i < reading.peers.size(); ++i) {
        const Peer& peer = reading.peers[i];
        if (!peer.isReachable()) // its time is unknown
            continue;
        auto& [address, isMarked] = configuration_.servers[i];
        const bool isFalse = distanceMs(peer, *reference) > mostOffsetMs;
        if (isFalse)
            print.wrn("%s: NTP falseticker in configuration " MARKED("\"%s\""), function, address.c_str());
        else if (isMarked)
            print.inf("%s: NTP falseticker recovered " MARKED("\"%s\""), function, address.c_str());
        matters |= isFalse && !isMarked && (peer.isFollowed || !reading.followed());
        isChanged |= std::exchange(isMarked, isFalse) != isFalse;
    }
    if (isChanged)
        configuration_.writeFiles();
    return matters;
}

bool Judge::isLostForTooLong(const Reading& reading)
{
    const Peer* followed = reading.followed();
    if (configuration_.noselectMode || (followed && followed->isReachable()))
        lostSince_.reset();
    else if (!lostSince_)
        lostSince_ = aaNow();
    return lostSince_ && aaNow() - *lostSince_ >= mostTimeWithoutServer;
}

bool Judge::hasLostItsServer(const Reading& reading)
{
    const std::vector<Peer> before = std::exchange(before_, reading.peers);
    const Peer* followed = reading.followed();
    if (!followed || followed->isReachable() || before.size() != reading.peers.size() ||
        !before[size_t(followed - reading.peers.data())].isReachable())
        return false;
    if (restartOnOffsetCounter >= mostRestarts)
        print.wrn("%s: Switch occured, but skipping NTPd restart - too many restarts on too big offset",
                  handler);
    return restartOnOffsetCounter < mostRestarts;
}

bool Judge::isFarOff(const Reading& reading) const
{
    const Peer* followed = reading.followed();
    if (!followed || std::abs(followed->latestOffsetMs) <= mostOffsetMs)
        return false;
    const bool mayRestart = restartOnOffsetCounter < mostRestarts;
    print.wrn("%s: source: " MARKED("\"%s\"") ", offset:%.4lf, %s", "CheckOffsetIsBigToJump",
              addressOf(reading, *followed), followed->latestOffsetMs,
              mayRestart ? "restart ntpd" : "Skipping ntpd restart - too many tries");
    return mayRestart;
}

void Judge::tell(const SAaSNTPStates& states) const
{
    constexpr const char* names[] = {"Unknown", "InSync", "Ok", "NotOk"};
    print.inf("%s: states of ntp servers: ", handler);
    for (size_t i = 0; i < configuration_.servers.size(); ++i) {
        const SAaSNTPServerState& s = states.servers[i];
        print.inf("%s: [" MARKED("\"%s\"") ":%s (%d)] rootdistance = %llu %sselect mode%s", handler,
                  s.address, names[s.state], s.state, Long(s.rootDistance),
                  configuration_.noselectMode ? "no" : "",
                  configuration_.servers[i].isFalseTicker ? " falseticker" : "");
    }
    print.dbg("%s: OUT SUCCEEDED", handler);
}

} // namespace sntp
