// A killed process cannot tell the master that it is gone, and the master sees that on its own node only. A
// dead slave that stays listed may be the one that has to write its node's files and answer for it. So on the
// other nodes each slave leaves its reset indication with the CE's slave, which sends it when the address is
// no slave's any more. Used by the slave's thread alone.
#include "AaClock.h"
#include "AaStartupMode.h"
#include "Slave.h"
#include <map>

namespace AaConfig::Rad {
namespace {

constexpr u64 lookEvery = aaSecond;
constexpr u64 lossIsKnownIn = 60 * aaSecond; // then the master has announced itself again, or is missed

struct Neighbour {
    TAaProEuId owner;
    u64 reportedAt; // 0: not yet
};
std::map<TAaSysComSicad, Neighbour>& neighbours = *new std::map<TAaSysComSicad, Neighbour>;
u64 lastLook = 0;

// A new slave with the same address may have registered already.
bool isStillSlave(TAaSysComSicad address, TAaProEuId& known)
{
    const TAaProEuId owner = AaSysComUserQueryEuid(AaSysComSicadGetCpid(address));
    if (!owner || std::exchange(known, owner) == owner)
        return owner;
    char name[AAPRO_EU_NAME_LENGTH];
    return AaProEuGetName(owner, name, sizeof name) &&
           std::string_view(name).starts_with("AaConfigRadSlav"); // as the kernel cuts it
}

bool sendResetInd(TAaSysComSicad slave, TAaSysComSicad receiver)
{
    const SAaConfigRadSlaveResetInd indication{slave, EAaConfigRadResetMode_Slave};
    return receiver &&
           AaMessage::with(AACONFIG_RAD_SLAVE_RESET_IND_MSG, indication, receiver).send(slaveSicad);
}

} // namespace

// A killed process may have had this address, and other domains.
void disownPredecessor(TAaSysComSicad master)
{
    static bool isDone = false;
    if (AaSysComSicadGetCpid(master) == AACONFIG_RAD_MASTER_CPID &&
        !aaSysComIsOwnNode(AaSysComSicadGetNid(master)) && !std::exchange(isDone, true))
        sendResetInd(slaveSicad, master);
}

void leaveResetIndWithCe()
{
    if (!AaStartupIsCeStartupMode() && !aaSysComIsOwnNode(AaSysComSicadGetNid(masterSicad)) &&
        AaSysComUserQueryEuid(AACONFIG_RAD_SLAVE_CPID))
        sendResetInd(slaveSicad, AaSysComSicadGet(AACONFIG_RAD_SLAVE_CPID, AaSysComGetOwnNid()));
}

void keepResetInd(AaMessage& indication)
{
    if (AaSysComSicadGetNid(indication.sender()) != AaSysComGetOwnNid())
        return;
    neighbours[indication.sender()] = {};
    lastLook = 0; // it may have come in the place of a dead one
}

void reportDeadAgain()
{
    for (auto& [address, neighbour] : neighbours)
        neighbour.reportedAt = 0;
    lastLook = 0;
}

u32 watchNeighbours()
{
    if (const u64 now = aaNow(); now - lastLook >= lookEvery) {
        lastLook = now;
        for (auto next = neighbours.begin(); next != neighbours.end();) {
            const auto known = next++;
            auto& [address, neighbour] = *known;
            if (isStillSlave(address, neighbour.owner))
                continue;
            neighbour.owner = 0;
            if (neighbour.reportedAt && now - neighbour.reportedAt >= lossIsKnownIn)
                neighbours.erase(known);
            else if (!neighbour.reportedAt && sendResetInd(address, masterSicad))
                neighbour.reportedAt = now;
        }
    }
    return neighbours.empty() ? AASYSCOM_WAIT_FOREVER : u32(lookEvery / 1000);
}

} // namespace AaConfig::Rad
