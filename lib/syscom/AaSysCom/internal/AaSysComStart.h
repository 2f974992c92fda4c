// The start and stop functions of SysCom's parts.
//
// AaSysComInit calls them in the CE, and AaSysComInitEe in every process. A part that fails prints the
// reason, and calls that need it then fail. Mappings stay when a process stops, because other threads may
// still read them.
#pragma once
#include "AaSysComTypes.h"

// Control segment, CPID and name tables. False: SysCom cannot work.
bool aaSysComRegistryInitCe(u32 maxCpids, u32 gwPriority, u32 gwStackSize);
bool aaSysComRegistryInitEe();
void aaSysComRegistryExitCe();
void aaSysComRegistryExitEe();

// Subscribers for communication errors.
bool aaSysComErrorListInitCe();
bool aaSysComErrorListInitEe();
void aaSysComErrorListExitCe();
void aaSysComErrorListExitEe();
// Removes subscribers that ended without unsubscribing. The CE calls this once a second.
void aaSysComForgetOwnerlessSubscribers();

// The drop history's size comes from an R&D parameter.
void AaSysComMsgDropHistoryInitCe();
void AaSysComMsgDropHistoryInitEe();
void AaSysComMsgDropHistoryExitCe();
void AaSysComMsgDropHistoryExitEe();

void AaSysComMsgStatsInitCE();
void AaSysComMsgStatsInitEE();
void AaSysComMsgStatsCountMessageSend(TAaSysComMsgId id);
void AaSysComMsgStatsCountMessageSendByEuid(u32 euId);
void aaSysComMsgStatsPrint(u32 flags); // 1 text, 2 JSON to the shell, 4 text to the log, 8 reset afterwards
void aaSysComMsgStatsExitCE();

// Routing tables and the registry lock.
void AaSysComRouter_InitCe();
void AaSysComRouter_InitEe();
void AaSysComRouter_ExitCe();
// Sends the shutdown message to this process's EUs, waits at most 500 ms for them and frees their CPIDs.
void AaSysComRouter_ExitEe();

// Message events, statistics and receive timing of a process.
void AaSysComEventListenersInit();
void AaSysComMsgRcvProcessingTimeInit();

// EUs of the CE: the node's echo, drain and management CPIDs, and the EU that changes the links.
void AaSysComControlInit();
void AaSysComInternalControlInit();

// The large-message gateway in the CE. Returns 0 if it was started.
u32 AaSysComCreateAndStartLargeMsgGw();
void AaSysComShutdownLargeMsgGw();

// Reads the route files of a folder in a new EU. join 1 waits for its end.
void AaSysComRouteCfgReadXml(const char* directory, u32 join);

// Add files to troubleshooting snapshots.
void AaSysComTrblRegisterCpidInfoFile();
void AaSysComTrblRegisterRouteInfoFile();
void AaSysComTrblRegisterDropInfoFile();
