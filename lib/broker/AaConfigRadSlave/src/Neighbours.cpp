// Reports killed slaves to the master. A killed process can't do that itself, and the master notices killed
// processes on its own node only. Until the master knows, it may choose the dead slave to write the node's
// files and to answer for the node.
//
// So on the other nodes, each slave sends its reset indication to the CE's slave in advance. The CE's slave
// passes it on when the address does not belong to a slave any more. Only the slave's thread uses this data.
#include "AaClock.h"
#include "AaStartupMode.h"
#include "Slave.h"
#include <map>

namespace AaConfig::Rad {
namespace {

constexpr u64 lookEvery = aaSecond;
constexpr u64 lossIsKnownIn = 60 * aaSecond; // a master that missed a report announces itself by then

struct Neighbour {
    TAaProEuId owner;
    u64 reportedAt; // 0: not yet
};
std::map<TAaSysComSicad, Neighbour>& neighbours = *new std::map<TAaSysComSicad, Neighbour>;
u64 lastLook = 0;

// Whether the address belongs to a slave. This may be a new one, which may have registered already.
bool isStillSlave(TAaSysComSicad address, TAaProEuId& known)
{
    const TAaProEuId owner = AaSysComUserQueryEuid(AaSysComSicadGetCpid(address));
    if (!owner || std::exchange(known, owner) == owner)
        return owner;
    char name[AAPRO_EU_NAME_LENGTH];
    return AaProEuGetName(owner, name, sizeof name) &&
           std::string_view(name).starts_with("AaConfigRadSlav"); // the kernel cuts the name
}

bool sendResetInd(TAaSysComSicad slave, TAaSysComSicad receiver)
{
    const SAaConfigRadSlaveResetInd indication{slave, EAaConfigRadResetMode_Slave};
    return receiver &&
           AaMessage::with(AACONFIG_RAD_SLAVE_RESET_IND_MSG, indication, receiver).send(slaveSicad);
}

} // namespace

// Removes the registrations of a killed process that had this address before.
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
    lastLook = 0; // check at once: it may have the address of a dead slave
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
