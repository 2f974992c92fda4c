// What the files of the R&D slave share.
#pragma once
#include "AaConfigRadFiles.h"
#include "AaConfigRadProtocol.h"
#include "AaConfigRadSlave.h"
#include "AaFeaturePrint.h"
#include "AaSysComAsk.h"
#include <atomic>

namespace AaConfig::Rad {

constexpr AaFeaturePrint print{aaRadKey("AaConfigRadSlave")};
constexpr AaFeaturePrint callPrint{aaRadKey("AaConfigRad")}; // of the calls and the shell command

// 0 until the slave can receive, and while no master is known.
extern std::atomic<TAaSysComSicad> slaveSicad, masterSicad;

// Slave.cpp
void subscribeToMaster();

// Registration.cpp
void handleMasterInd(AaMessage& indication);
// A node whose message pool is short refuses messages: the master's indication, a registration, its answer.
// Gives the microseconds until it has to be called again.
u32 repeatUnanswered();
void handleDomainRegisterRsp(AaMessage& response);
void handleDomainUnRegisterRsp(AaMessage& response);

// Neighbours.cpp
void disownPredecessor(TAaSysComSicad master); // before the first registration
void leaveResetIndWithCe();
void keepResetInd(AaMessage& indication);
void reportDeadAgain(); // the master may not have heard of them
u32 watchNeighbours();  // gives the microseconds until it has to be called again

// Reads.cpp
void handleGetRDParamsReq(AaMessage& request);
void handleExtGetRDParamsReq(AaMessage& request);
void handleNonDefGetRDParamsReq(AaMessage& request);
// Adds what the files of a storage hold for these parameters.
void addStoredValues(u32 storage, u32 domain, ParamData& records);

// Sets.cpp
void handleSetRDParamsReq(AaMessage& request);
void handleExtSetRDParamsReq(AaMessage& request);
// False also for a domain or an index that would spill into another key.
bool setValue(u32 domain, const SAaConfigRadParams& param);
bool isWritable();
bool masterWritesGlobalFiles(); // it is on this node
// Each file gets a list of its own, because writing takes elements out.
u32 changeParams(u32 (*operation)(SStoreValueList*, u32, u32), u32 domain, const Params& params,
                 u32 settingType, u32 storage);

// One turn. Addresses are used again, so what is left of an earlier one goes first.
inline AaMessage exchange(const AaAsker& asker, AaMessage request, u32 microseconds)
{
    while (asker.await({TAaSysComMsgId(request.id() + 1)}, 0)) {
    }
    AaMessage answer = asker.ask(std::move(request), microseconds);
    toHostOrder(answer);
    return answer;
}

} // namespace AaConfig::Rad
