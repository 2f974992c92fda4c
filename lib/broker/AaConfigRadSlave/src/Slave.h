// Declarations that the files of the R&D slave share.
#pragma once
#include "AaConfigRadFiles.h"
#include "AaConfigRadProtocol.h"
#include "AaConfigRadSlave.h"
#include "AaFeaturePrint.h"
#include "AaSysComAsk.h"
#include <atomic>

namespace AaConfig::Rad {

constexpr AaFeaturePrint print{aaRadKey("AaConfigRadSlave")};
constexpr AaFeaturePrint callPrint{aaRadKey("AaConfigRad")}; // for the client functions and the shell command

// slaveSicad is 0 until the slave can receive, masterSicad while no master is known.
extern std::atomic<TAaSysComSicad> slaveSicad, masterSicad;

// Slave.cpp
void subscribeToMaster();

// Registration.cpp
void handleMasterInd(AaMessage& indication);
// Repeats the subscription or the registrations if an answer is missing: a node with a full message pool
// refuses messages. Returns the microseconds until the next call.
u32 repeatUnanswered();
void handleDomainRegisterRsp(AaMessage& response);
void handleDomainUnRegisterRsp(AaMessage& response);

// Neighbours.cpp
void disownPredecessor(TAaSysComSicad master); // call before the first registration
void leaveResetIndWithCe();
void keepResetInd(AaMessage& indication);
void reportDeadAgain(); // the master may have missed the first reports
u32 watchNeighbours();  // returns the microseconds until the next call

// Reads.cpp
void handleGetRDParamsReq(AaMessage& request);
void handleExtGetRDParamsReq(AaMessage& request);
void handleNonDefGetRDParamsReq(AaMessage& request);
// Adds the values that the files of this storage have for these parameters.
void addStoredValues(u32 storage, u32 domain, ParamData& records);

// Sets.cpp
void handleSetRDParamsReq(AaMessage& request);
void handleExtSetRDParamsReq(AaMessage& request);
// Returns false also for a domain or an index that is too large for a key.
bool setValue(u32 domain, const SAaConfigRadParams& param);
bool isWritable();
bool masterWritesGlobalFiles(); // true if it is on this node
// Calls operation with a new list, because operation removes elements from it.
u32 changeParams(u32 (*operation)(SStoreValueList*, u32, u32), u32 domain, const Params& params,
                 u32 settingType, u32 storage);

// Sends a request and returns the answer. First removes answers to an earlier owner of the address.
inline AaMessage exchange(const AaAsker& asker, AaMessage request, u32 microseconds)
{
    while (asker.await({TAaSysComMsgId(request.id() + 1)}, 0)) {
    }
    AaMessage answer = asker.ask(std::move(request), microseconds);
    toHostOrder(answer);
    return answer;
}

} // namespace AaConfig::Rad
