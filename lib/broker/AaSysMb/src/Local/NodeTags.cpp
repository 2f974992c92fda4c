// Observes the tags with the node ids and the local broker's readiness, which are set in any order. When all
// are known, and when the master node goes, the local broker gets a command. The command only wakes it,
// because any process can send one. The broker reads the master node from newMasters.
#include "AaGuards.h"
#include "AaSysMbInfo.h"
#include "AaTagNames.h"
#include "AaWire.h"
#include "Print.h"
#include "ServerConnection.h"
#include <cstring>
#include <deque>

namespace {

// The values of the tags. Observers run under the tag lock, which protects this too.
struct Nodes {
    TAaSysComNid own = 0, master = 0;
    bool localOnline = false, notified = false;
} nodes;

std::mutex newMastersLock;
std::deque<TAaSysComNid>& newMasters = *new std::deque<TAaSysComNid>; // not yet taken by the broker

bool notifyLocalBroker(TAaSysComNid master, TAaSysComNid own)
{
    SAaSysMbHeader header = {};
    header.sicad = AaSysComSicadGet(AASYSMB_SERVER_CPID, master);
    void* message = aaMbCreate(AASYSMB_RESET_IND_CMD_MSG, header,
                               AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL));
    if (!message) {
        print.err("%s: Failed to create AASYSMB_RESET_IND_CMD_MSG, init connection to SysMb server aborted",
                  "AaSysMbLocalSendResetIndCmdMsg");
        return false;
    }
    {
        const AaMutexLock lock(newMastersLock);
        newMasters.push_back(master);
    }
    AaSysComMsgSendS(&message, AaSysComSicadGet(AASYSMB_LOCAL_CPID, own));
    print.dbg("%s: AASYSMB_RESET_IND_CMD_MSG (0x%04X) send to SysMb proxy 0x%08X",
              "AaSysMbLocalSendResetIndCmdMsg", AASYSMB_RESET_IND_CMD_MSG,
              AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL));
    return true;
}

} // namespace

void AaSysMbLocalConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || length == 0) {
        print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%d)",
                  __func__, static_cast<const void*>(name), value, length);
        return;
    }
    const bool isOnline = strcmp(name, aaTagBrokerLocalOnline) == 0, isOwn = strcmp(name, aaTagOwnNid) == 0;
    if (!isOnline && !isOwn && strcmp(name, aaTagMasterNid) != 0) {
        print.wrn("%s: Unexpected tag name received from AaConfig %s", __func__, name);
        return;
    }
    const u32 expected = isOnline ? sizeof(u32) : sizeof(TAaSysComNid);
    if (length != expected) {
        print.err("%s: %s tag length %u is not the expected %u", __func__, name, length, expected);
        return;
    }

    bool changed = false;
    if (isOnline) {
        const u32 online = aaLoad<u32>(value);
        nodes.localOnline = online != 0;
        print.inf("%s: %s = %u startup callback acquired", __func__, name, online);
    } else if (isOwn) {
        nodes.own = aaLoad<u16>(value);
        if (SAaSysMbLocalInfo* info = localSysMbInfo)
            std::atomic_ref(info->ownNid) = nodes.own;
        print.inf("%s: %s = 0x%04x ownNid configuration acquired", __func__, name, nodes.own);
    } else {
        const u16 master = aaLoad<u16>(value);
        if (master == nodes.master) {
            print.inf("%s: %s = 0x%04x, masterNid already set to 0x%04x, set ignored", __func__, name, master,
                      nodes.master);
        } else if (master != 0 && nodes.master != 0) {
            print.inf("%s: %s = 0x%04x, masterNid already set to 0x%04x, masterNid configuration change not "
                      "supported and ignored",
                      __func__, name, master, nodes.master);
        } else {
            nodes.master = master;
            changed = true;
        }
    }
    if (nodes.own == 0 || !nodes.localOnline)
        return;
    if (nodes.master != 0 ? !nodes.notified : changed)
        if (notifyLocalBroker(nodes.master, nodes.own))
            nodes.notified = nodes.master != 0;
}

std::optional<TAaSysComNid> aaMbNextMaster()
{
    const AaMutexLock lock(newMastersLock);
    if (newMasters.empty())
        return {};
    const TAaSysComNid master = newMasters.front();
    newMasters.pop_front();
    return master;
}

void aaMbForgetNodes()
{
    nodes = {};
    while (aaMbNextMaster())
        ;
    AaSysMbDeleteServerConnectionTimers();
}
