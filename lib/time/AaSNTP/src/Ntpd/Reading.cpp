#include "Reading.h"
#include "AaFormat.h"
#include "Query/Query.h"
#include <algorithm>
#include <cmath>

namespace sntp {
namespace {

constexpr auto* function = "AaSNTPGetPeerStatus";
constexpr size_t mostAssociations = 10;
constexpr auto* neededOfPeer =
    "srcadr,stratum,rootdelay,rootdisp,refid,reach,ppoll,offset,delay,dispersion,jitter";

using Names = std::initializer_list<const char*>;

// Rounds towards zero. Limits the result, so that sums of a few values in nanoseconds can't overflow.
i64 AaSNTPParseNtpqVar(const std::string& text, u16 digits)
{
    constexpr i64 bound = INT64_MAX / 8000;
    const long double number = atof(text.c_str()) * std::pow(10.0L, digits);
    if (std::abs(number) <= bound)
        return i64(number);
    print.wrn("%s: LONG_MAX or LONG_MIN exceeded. buffer=%s, fractionalDigitsToParse=%hu, tmpNumber=%Lf",
              __func__, text.c_str(), digits, number);
    return number < 0 ? -bound : bound;
}

i64 nanoseconds(const std::string& milliseconds)
{
    return AaSNTPParseNtpqVar(milliseconds, 3) * 1000;
}

i64 duration(const std::string& milliseconds)
{
    return std::max(nanoseconds(milliseconds), i64(0));
}

Quality qualityOf(Variables& v)
{
    return {i32(std::clamp<i64>(AaSNTPParseNtpqVar(v["stratum"], 0), INT32_MIN, INT32_MAX)),
            nanoseconds(v["offset"]), duration(v["rootdelay"]), duration(v["rootdisp"])};
}

Peer peerOf(u16 association, Variables& v)
{
    Peer p = {qualityOf(v)};
    p.isKnown = true;
    p.association = association;
    p.reach = u32(strtoul(v["reach"].c_str(), nullptr, 16));
    p.dispersion = duration(v["dispersion"]);
    p.delay = duration(v["delay"]);
    p.jitter = duration(v["jitter"]);
    p.rootDistance = (p.delay + p.rootDelay) / 2 + p.dispersion + p.jitter + p.rootDispersion;
    p.poll = AaSNTPParseNtpqVar(v["ppoll"], 0);
    // An implausible offset must never move the clock.
    constexpr double twoCenturiesMs = 6.4e12;
    if (const double latest = atof(v["filtoffset"].c_str()); std::abs(latest) < twoCenturiesMs)
        p.latestOffsetMs = latest;
    return p;
}

void dump(const char* kind, Variables& variables, Names usual, Names further)
{
    const u32 severity = IsAaSNTPDBGFlagSet() ? EAaSysLogSeverityLevel_Dbg : EAaSysLogSeverityLevel_Inf;
    for (const Names names : {usual, IsAaSNTPDBGFlagSet() ? further : Names()})
        for (const std::string name : names) {
            const bool isAddress = name.ends_with("adr") || name == "refid";
            print(severity, isAddress ? "%s: AaSNTP-%s:%s=" MARKED("%s") : "%s: AaSNTP-%s:%s=%s", function,
                  kind, name.c_str(), variables[name].c_str());
        }
}

std::optional<Variables> readPeer(Query& query, Association association)
{
    std::optional<Variables> v = query.variables(association.id, neededOfPeer);
    if (!v) {
        print.wrn("%s: ntpq_get_assoc_peervars returned ret=%d", function, 0);
        return {};
    }
    (*v)["status"] = aaFormat("0x%04x", association.status);
    v->emplace("filtoffset", query.samples(association.id, "filtoffset"));
    if (IsAaSNTPDBGFlagSet()) {
        for (const char* name : {"filtdelay", "filtdisp"})
            v->emplace(name, query.samples(association.id, name));
        v->merge(query.variables(association.id).value_or(Variables()));
    }
    dump("PEERVARS", *v,
         {"srcadr", "refid", "reach", "offset", "filtoffset", "rootdisp", "rootdelay", "dispersion", "jitter",
          "status", "stratum"},
         {"srcport", "dstadr", "dstport", "leap",  "precision", "unreach", "hmode",
          "pmode",   "hpoll",  "ppoll",   "flash", "keyid",     "ttl",     "delay",
          "reftime", "org",    "rec",     "xmt",   "filtdelay", "filtdisp"});
    return v;
}

bool readSystem(Query& query, Reading& reading)
{
    Variables v = query.variables(0).value_or(Variables());
    if (v.empty()) {
        print.wrn("%s: ntpq_read_sysvars returned charsNumber=%zu", function, v.size());
        return false;
    }
    dump("SYSTEMVARS", v, {"refid", "peer"},
         {"associd", "status", "version", "processor", "system", "leap", "stratum", "precision", "rootdelay",
          "rootdisp", "reftime", "clock", "offset", "frequency", "sys_jitter", "tai"});
    reading.system = qualityOf(v);
    reading.frequency = nanoseconds(v["frequency"]);
    reading.jitter = duration(v["sys_jitter"]);
    reading.refid = v["refid"];
    const i64 followed = AaSNTPParseNtpqVar(v["peer"], 0);
    for (Peer& peer : reading.peers)
        peer.isFollowed = peer.isKnown && peer.association == followed;
    return true;
}

} // namespace

const Peer* Reading::followed() const
{
    const auto peer = std::ranges::find_if(peers, &Peer::isFollowed);
    return peer == peers.end() ? nullptr : &*peer;
}

std::optional<Reading> AaSNTPGetPeerStatus(const Configuration& configuration)
{
    Query query(configuration.family);
    if (!query) {
        print.wrn("%s: Cannot connect to ntpd - ntpq_openhost() failed", function);
        return {};
    }
    const auto associations = query.associations().value_or(std::vector<Association>());
    if (associations.empty()) {
        print.wrn("%s: ntpq_read_associations called - assoc_num = 0", function);
        return {};
    }
    if (associations.size() > mostAssociations) {
        print.wrn("%s: Unexpected number of assoc_num = %d", function, int(associations.size()));
        return {};
    }
    const auto& servers = configuration.servers;
    Reading reading = {std::vector<Peer>(servers.size())};
    for (const Association association : associations) { // ntpd lists the servers in its own order
        std::optional<Variables> variables = readPeer(query, association);
        if (!variables)
            return {};
        const auto server = std::ranges::find(servers, Address((*variables)["srcadr"]),
                                              [](const auto& s) { return Address(s.address); });
        if (server != servers.end())
            reading.peers[size_t(server - servers.begin())] = peerOf(association.id, *variables);
    }
    for (size_t i = 0; i < servers.size(); ++i)
        if (!reading.peers[i].isKnown)
            print.wrn(
                "%s: Configured time source not found in peervars " MARKED("%s") " searchFound=GLO_FALSE",
                function, servers[i].address.c_str());
    return readSystem(query, reading) ? std::optional(reading) : std::nullopt;
}

} // namespace sntp
