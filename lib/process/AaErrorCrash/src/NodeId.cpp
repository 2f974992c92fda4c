/*
 * Remembers in one atomic state whether the node id is still awaited. aaErrorAwaitNodeId sets
 * Awaited and registers the tag observer, the observer turns Awaited into Came when the tag is 1,
 * and aaErrorNodeIdCame turns Came back into Known and tells its caller so. The observer thus does
 * no work of its own beyond checking and logging.
 */
#include "NodeId.h"
#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "AaErrorPrint.h"
#include "AaTagNames.h"

#include <atomic>
#include <cstring>

enum class NodeId { Known, Awaited, Came };
static std::atomic<NodeId> state{NodeId::Known};

static void AaErrorNodeIdObserver(const char* name, const void* value, u32 length)
{
    // Stays 0 for every input that is refused below, so that only a valid value of 1 can change
    // the state.
    u32 ready = 0;
    if (!name || !value || length == 0)
        print.err("%s(): invalid parameter (one of the following name=%p value=%p length=%d)", __func__, name,
                  value, length);
    else if (std::strcmp(name, aaTagSysComRemoteReady) != 0)
        print.err("%s(): unexpected tag found: %s; expected", __func__, name);
    else if (length != sizeof ready)
        print.err("%s(): %s tag's length %d is not the expected sizeof(u32)", __func__, name, length);
    else
        std::memcpy(&ready, value, sizeof ready);
    if (ready == 1 && state == NodeId::Awaited)
        state = NodeId::Came;
}

void aaErrorAwaitNodeId()
{
    // A repeated call during the wait ends here and does not register again. After an earlier wait
    // the observer is still registered, so AlreadyRegistered counts as success below.
    if (state.exchange(NodeId::Awaited) == NodeId::Awaited)
        return;
    EAaConfigRet result = AaConfigTagRegister(aaTagSysComRemoteReady, AaErrorNodeIdObserver);
    if (result != EAaConfigRet_Ok && result != EAaConfigRet_AlreadyRegistered)
        print.err("%s(): failed to register tag: %s with AaConfig - EAaConfigRet = %d", __func__,
                  aaTagSysComRemoteReady, result);
}

bool aaErrorNodeIdAwaited()
{
    return state != NodeId::Known;
}

bool aaErrorNodeIdCame()
{
    // The exchange succeeds for only one caller per arrival, even if several ask at once.
    NodeId came = NodeId::Came;
    if (!state.compare_exchange_strong(came, NodeId::Known))
        return false;
    print.dbg("%s(): tag %s set to: 0x%04x", __func__, aaTagSysComRemoteReady, AaSysComGetOwnNid());
    return true;
}
