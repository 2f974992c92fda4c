// Links, hops, binds, reroutings and routes of the UNIX-socket link.
#include "Definitions.h"
#include "AaSysComAsk.h"
#include "AaSysComLargeMsgGw.h"
#include "AaSysComLink.h"
#include "AaSysComMsg.h"
#include "AaSysComRoutes.h"
#include "Print.h"
#include "Triggers.h"
#include <cctype>

namespace AaRouteCfg {

namespace {

// Owns copies of all values, so a definition that is held back does not depend on the route file's
// document.
struct Link {
    std::string name;
    u32 linkId;
    TAaSysComCpid cpid;
    u32 headerArea, trailerArea, maxPduSize;
};
// A bind has no metric and leaves it at 0.
struct Way { // a hop or a bind
    std::string name;
    TAaSysComSicad destination;
    u32 linkId, metric;
};

void aaSysComRouteCfg_registerLink(const Link& link)
{
    const u32 result =
        AaSysComLinkRegister(link.linkId, link.cpid, link.headerArea, link.trailerArea, link.maxPduSize);
    // Success is the requested id coming back. A result of 0 counts as failure, so a link with id
    // 0 is reported as failed in any case.
    if (result && result == link.linkId)
        print.inf("%s: Created link[%s] linkId: 0x%x", __func__, link.name.c_str(), result);
    else
        print.wrn("%s: LinkRegister('%s') failed, ret=%d", __func__, link.name.c_str(), int(result));
}

void aaSysComRouteCfg_registerHop(const Way& hop)
{
    print.inf("aaSysComRouteCfg_registerHop pHop==%p", static_cast<const void*>(&hop));
    // The metric comes before the link id here but after it in Way. Both are u32, so the compiler
    // would not notice a swap.
    if (!AaSysComHopRegister(hop.destination, hop.metric, hop.linkId))
        print.err("%s: Failed to create hop '%s'", __func__, hop.name.c_str());
}

void aaSysComRouteCfg_registerBind(const Way& bind)
{
    print.inf("%s: pBind==%p", __func__, static_cast<const void*>(&bind));
    if (!AaSysComBindRegister(bind.destination, bind.linkId))
        print.err("%s: Failed to create Bind '%s'", __func__, bind.name.c_str());
}

// If the gateway refuses an entry, it prints the reason itself.
void aaSysComRouteCfg_registerLMRerouting(const SAaSysComLargeMsgReroutingInfo& entry)
{
    // The caller is blocked until the response comes, for up to this time. ask gets it as 500,000,
    // a thousand times the printed number.
    constexpr u32 patienceMs = 500;
    const AaAsker asker;
    AaMessage request = AaMessage::with(AASYSCOM_LMSGW_ADD_REROUTING_REQ_MSG, entry,
                                        aaSysComAddress(AASYSCOM_LMSGGW_CPID, AaSysComGetOwnNid()));
    if (!asker)
        print.err("%s(): registering user failed. Cannot send message to LMGw.", __func__);
    else if (!request)
        print.err("%s(): adding LM rerouting failed. Cannot create message.", __func__);
    else if (!asker.ask(std::move(request), patienceMs * 1000, AASYSCOM_LMSGW_ADD_REROUTING_RESP_MSG))
        print.err("%s(): adding LM rerouting failed. No response within %d [ms] timeout.", __func__,
                  int(patienceMs));
}

void aaSysComRouteCfg_registerUdsRoute(const SAaSysComUdsLinkRouteRegReq& route)
{
    EAaSysComUdsLinkStatus status;
    AaSysComUdsLinkAddRoute(&route, &status);
    if (status != EAaSysComUdsLinkStatus_Ok)
        print.in(__func__).wrn("failed to add UDS route, status %d", int(status));
}

// Room for 0x and eight digits in an address, and for 0x and four digits in a node id.
constexpr size_t longestSicad = 10, longestNid = 6; // characters

bool isAcceptable(const std::string& text, size_t longest)
{
    // Only the length and the first character are checked: 0x12 passes by its leading 0, while x12
    // fails. The test for empty text must come before the access to text[0], and the cast keeps
    // negative characters out of isxdigit, which is undefined for them.
    return !text.empty() && text.size() <= longest && std::isxdigit(u8(text[0]));
}

// The result may point into the text, so it is valid only as long as the text is.
const char* shown(const std::string& text)
{
    return text.empty() ? "nullptr" : text.c_str();
}

// Four or more hexadecimal digits F at the end are wildcards.
u32 aaSysComRouteCfg_getValidBitsFromSicad(TAaSysComSicad address)
{
    // Counts the one bits at the low end and rounds down to whole digits. 0x0012FFFF has 16 wild
    // bits and so 16 valid ones. 0x0017FFFF ends in 19 one bits, which round down to 16 and give
    // the same result. 0x00120FFF has only 12, fewer than the four digits needed, so all 32 bits
    // are valid. 0xFFFFFFFF leaves 0 valid bits.
    constexpr u32 addressBits = 32, digitBits = 4, cpidBits = 16;
    const u32 wildBits = u32(std::countr_one(address)) / digitBits * digitBits;
    return wildBits < cpidBits ? addressBits : addressBits - wildBits;
}

} // namespace

void aaSysComRouteCfg_createLink(Element element, u32 triggerId)
{
    // Checked before the numbers are read, because number gives 0 for a missing attribute and that
    // could not be told from a real 0.
    if (const char* missing = element.lacks({"linkId", "cpId", "harea", "tarea", "maxPduSize"}))
        return print.wrn("%s: Attribute '%s' is missing from <link>", __func__, missing);
    const Link link{element.text(),          element.number("linkId"), u16(element.number("cpId")),
                    element.number("harea"), element.number("tarea"),  element.number("maxPduSize")};
    if (!triggerId)
        return aaSysComRouteCfg_registerLink(link);
    // The lambda takes a copy, as it can run after this function has returned.
    holdBack(triggerId, Kind::Link, [link] { aaSysComRouteCfg_registerLink(link); });
    print.inf("%s: Created link[%s] linkId: 0x%x triggerID: 0x%x", __func__, link.name.c_str(), link.linkId,
              triggerId);
}

void aaSysComRouteCfg_createHop(Element element, u32 triggerId)
{
    // Read before the check because the warning below needs the name. Missing attributes become 0
    // here, but such a hop is never registered.
    const Way hop{element.text(), element.number("dest"), element.number("linkId"), element.number("metric")};
    if (const char* missing = element.lacks({"dest", "metric", "linkId"})) {
        print.wrn("%s: Attribute '%s' is missing from <hop>", __func__, missing);
        return print.wrn("%s: HopRegister('%s') failed, Number of attributes not correct!", __func__,
                         hop.name.c_str());
    }
    // The attribute can be dereferenced because lacks has found it present.
    print.inf("aaSysComRouteCfg_createHop: str dest = %s", element.attribute("dest")->c_str());
    if (triggerId)
        return holdBack(triggerId, Kind::Hop, [hop] { aaSysComRouteCfg_registerHop(hop); });
    aaSysComRouteCfg_registerHop(hop);
    // Printed whether or not the registration succeeded; a failure has its own error line before
    // this one.
    print.inf("aaSysComRouteCfg_createHop: dest=0x%x, metric=%d, linkId=0x%x", hop.destination,
              int(hop.metric), hop.linkId);
}

void aaSysComRouteCfg_createBind(Element element, u32 triggerId)
{
    // The same order as for a hop: the name is read first for the warning, and a bind with missing
    // attributes is dropped.
    const Way bind{element.text(), element.number("dest"), element.number("linkId")};
    if (const char* missing = element.lacks({"dest", "linkId"})) {
        print.wrn("%s: Attribute '%s' is missing from <bind>", __func__, missing);
        return print.wrn("%s: BindRegister('%s') failed, Number of attributes not correct!", __func__,
                         bind.name.c_str());
    }
    print.inf("%s: str dest = %s", __func__, element.attribute("dest")->c_str());
    if (triggerId)
        return holdBack(triggerId, Kind::Bind, [bind] { aaSysComRouteCfg_registerBind(bind); });
    aaSysComRouteCfg_registerBind(bind);
    // This line shows the values used and is no sign of success, since registerBind returns
    // nothing.
    print.inf("%s: dest=0x%08x, linkId=0x%04x", __func__, bind.destination, bind.linkId);
}

void aaSysComRouteCfg_createLMRerouting(Element element, u32 triggerId)
{
    if (const char* missing = element.lacks({"sicad", "targetnid"}))
        return print.wrn("%s(): Attribute '%s' is missing from <lmrerouting>", __func__, missing);
    // Both exist after the check above, but they may be empty, which isAcceptable refuses.
    const std::string sicad = *element.attribute("sicad"), nid = *element.attribute("targetnid");
    if (!isAcceptable(sicad, longestSicad))
        return print.wrn("%s(): LM rerouting register failed, incorrect sicad string value! (%s)", __func__,
                         shown(sicad));
    if (!isAcceptable(nid, longestNid))
        return print.wrn("%s(): LM rerouting register failed, incorrect targetnid string value! (%s)",
                         __func__, shown(nid));
    // Converted only after both texts have passed, because numberOf would turn an empty text into
    // 0 without notice.
    const SAaSysComLargeMsgReroutingInfo entry{numberOf(sicad), u16(numberOf(nid))};
    if (triggerId)
        return holdBack(triggerId, Kind::LMRerouting,
                        [entry] { aaSysComRouteCfg_registerLMRerouting(entry); });
    print.inf("%s(): Adding LMRerouting '%s' with sicad = 0x%X and targetNid = 0x%X", __func__,
              element.text().c_str(), entry.receiver, entry.nid);
    // Without a trigger the question to the gateway is asked here, so each such element can hold
    // up the caller for the full wait.
    aaSysComRouteCfg_registerLMRerouting(entry);
}

void aaSysComRouteCfg_createUdsRoute(Element element, u32 triggerId)
{
    if (const char* missing = element.lacks({"lsic", "rsic", "peersic", "server"}))
        return print.in(__func__).wrn("attribute '%s' is missing from <uds_route>", missing);
    // Only lsic may be empty, and it then becomes address 0. The names are views of literals, so
    // data() ends in a terminator and can be printed with %s.
    for (const std::string_view name : {"lsic", "rsic", "peersic"}) {
        const std::string text = *element.attribute(name);
        if (!isAcceptable(text, longestSicad) && !(name == "lsic" && text.empty()))
            return print.in(__func__).wrn("UDS route register failed, incorrect %s string value! (%s)",
                                          name.data(), shown(text));
    }
    // An empty value would read as 0 and silently make the route a client.
    if (element.attribute("server")->empty())
        return print.in(__func__).wrn("UDS route register failed, empty server string value!");
    const TAaSysComSicad remote = element.number("rsic");
    // The valid bits come from the remote address alone: an rsic of 0x0012FFFF gives 16. For
    // server, any number but 0 means server; 0 or text that is no number means client.
    const SAaSysComUdsLinkRouteRegReq route{
        element.number("lsic"), remote, aaSysComRouteCfg_getValidBitsFromSicad(remote),
        element.number("peersic"),
        element.number("server") ? EAaSysComUdsLinkRouteType_Server : EAaSysComUdsLinkRouteType_Client};
    // A held-back route has passed all checks by now, so the trigger only has to register the
    // copy.
    if (triggerId)
        return holdBack(triggerId, Kind::UdsRoute, [route] { aaSysComRouteCfg_registerUdsRoute(route); });
    print.in(__func__).inf("Adding UDS route '%s' with lsic = 0x%X, rsic = 0x%X, peersic = 0x%X, server = %d",
                           element.text().c_str(), route.localSicAddr, remote, route.peerSicAddr,
                           int(route.routeType));
    aaSysComRouteCfg_registerUdsRoute(route);
}

} // namespace AaRouteCfg
