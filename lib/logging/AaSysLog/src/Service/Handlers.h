// The handlers of the service's messages. The table in Service.cpp has checked the least size of the payload,
// and holds the service lock.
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
// What the service waits for at its start, and what changes later.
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
Handler stringRegisterReq, stringUnregisterReq;
void handleSubstringSearchRad(CSyslogService& service, u32 key, u32 value);
// Ends those of clients that are gone, every few seconds; gives the microseconds until the next look.
u32 aaSyslogWatchSearches();
// At the master's start: the other nodes still have what searches and remote streams have switched on there.
void aaSyslogEndWhatTheLastRunHasBegun();

// The settings in force, and others to take their place soon.
SAaSysLogCtrlParams aaSyslogSettings(const CSyslogService& service);
void aaSyslogApplySoon(CSyslogService& service, const SAaSysLogCtrlParams& settings);

// Under the service lock. Who has frozen the log may be gone: after a while it goes on by itself.
void aaSyslogFreeze(CSyslogService& service);
void aaSyslogUnfreeze(CSyslogService& service);

void aaSyslogStartConfigTimer(CSyslogService& service);

void aaSyslogPrintConfigurationAndDomains();

// A message without payload from the service to itself, at once or after a time (0 or the time service's
// error).
void aaSyslogTellSelf(CSyslogService& service, u16 id);
u32 aaSyslogStartTimer(u32& timer, u16 id, u32 microseconds, u32 address);
u32 aaSyslogStartTimer(u32& timer, AaMessage message, u32 microseconds);
