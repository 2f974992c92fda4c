// The handlers of the service's messages. Service.cpp calls them with the service lock held, after checking
// the minimum size of the payload.
#pragma once
#include "AaMessage.h"
#include "Node/Config.h"
#include "AaSysLogMsg.h"
#include "AaWire.h"
#include "Service.h"

using Handler = void(CSyslogService&, AaMessage&);

// Levels, output mode and filters.
Handler handleControlsSet, handleControlsSetAnswer, handleControlsGet, handleLegacy, handleFilterAdd,
    handleFilterRemoveAll, handleRadChange, handleRadWait, handleFreeze, handleUnfreeze;
// Events that the service waits for at its start, and later changes.
Handler handleConfigReady, handleConfigTimeout, handleDeviceReady, handleDeviceReadyTimeout,
    handleSysComReady, handleOwnNid, handleCeName, handleCpuLoad;
// Startup log files.
Handler handleDomainRegistered, handleFileSystemReady, handleStartupLogFull;
// Prints that arrive as messages.
Handler handlePrintDump, handleLz4Dump, handleInterruptPrint, handleSystemPrint, handleSystemText,
    handleSystemRegistration;
// Streams to the log collector and to remote syslog servers.
Handler handleStartRamDisk, handleStopRamDisk, handleRemoteStart, handleRemoteStop;

// Searches for texts.
Handler stringRegisterReq, stringUnregisterReq, handleUserList;
void handleSubstringSearchRad(CSyslogService& service, u32 key, u32 value);
// Ends the searches of clients that are gone. Returns the microseconds until the next check.
u32 aaSyslogWatchSearches();
// At the master's start: switches off the searches and remote streams that its last run began on other nodes.
void aaSyslogEndSearchesAndStreamsOfLastRun();

// The present settings, and a call that replaces them soon.
SAaSysLogCtrlParams aaSyslogSettings(const CSyslogService& service);
void aaSyslogApplySoon(CSyslogService& service, const SAaSysLogCtrlParams& settings);

// Call with the service lock held. A freeze ends by itself after a while, because its client may be gone.
void aaSyslogFreeze(CSyslogService& service);
void aaSyslogUnfreeze(CSyslogService& service);

void aaSyslogStartConfigTimer(CSyslogService& service);

void CSyslogService_PrintConfigurationAndDomains();

// Send a message without payload from the service to itself, at once or after a time. The timer calls return
// 0 or the time service's error.
void aaSyslogSendToSelf(CSyslogService& service, u16 id);
u32 aaSyslogStartTimer(u32& timer, u16 id, u32 microseconds, u32 address);
u32 aaSyslogStartTimer(u32& timer, AaMessage message, u32 microseconds);
