// The parts that SysCom's start and stop bring up and down, in the order in which they need each other.
//
// CE start: registry, error list, drop history, large-message reroutings, message statistics, router; later,
// with the configuration at hand, large messages. EE start: the same order. A part that fails prints why;
// what needs it then refuses its work. At the stop of a process its mappings stay: other threads may still
// read them.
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
// The CE calls it once a second: a process may end without cancelling, and the list is short.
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
// Tells the EUs of this process to end, waits for them at most 500 ms and frees their CPIDs.
void AaSysComRouter_ExitEe();

// Message events, statistics and receive timing of a process.
void AaSysComEventListenersInit();
void AaSysComMsgRcvProcessingTimeInit();

// EUs of the CE: the node's echo, drain and management CPIDs, and the one that changes the links.
void AaSysComControlInit();
void AaSysComInternalControlInit();

// Large-message gateway, in the CE. 0 started.
u32 AaSysComCreateAndStartLargeMsgGw();
void AaSysComShutdownLargeMsgGw();

// Reads the route files of a folder, in an EU of its own; join 1 waits for it.
void AaSysComRouteCfgReadXml(const char* directory, u32 join);

// Files that troubleshooting snapshots take along.
void AaSysComTrblRegisterCpidInfoFile();
void AaSysComTrblRegisterRouteInfoFile();
void AaSysComTrblRegisterDropInfoFile();
