// One message to the service while its handler works on it.
#pragma once
#include "AaSysCom.h"
#include "AaSysLogConfig.h"
#include "AaSysLogMsg.h"
#include "AaWire.h"
#include "CSyslogService.h"

struct Request {
    void*& message; // a handler that gives it away clears it
    u16 id;
    const char* payload;
    u32 size;

    explicit Request(void*& received)
        : message(received), id(AaSysComMsgGetId(received)),
          payload(static_cast<const char*>(AaSysComMsgGetPayload(received))),
          size(payload ? AaSysComMsgGetPayloadSize(received) : 0)
    {
    }

    u32 sender() const { return AaSysComMsgGetSender(message); }
    // Prints that were sent to the second address are not wanted.
    bool isForRouter() const
    {
        return AaSysComSicadGetCpid(AaSysComMsgGetReceiver(message)) == AASYSLOG_ROUTER_CPID;
    }
    // The payload as T; the table of handlers has checked that there is so much.
    template <class T>
    T as() const
    {
        return aaLoad<T>(payload);
    }

    // sender 0: the address that the request was sent to.
    template <class T>
    void answer(u16 answerId, const T& data, u32 sender = 0) const
    {
        void* reply = AaSysComMsgCreateReply(answerId, sizeof data, message);
        if (!reply)
            return;
        aaStore(AaSysComMsgGetPayload(reply), data);
        if (sender)
            AaSysComMsgSendS(&reply, sender);
        else
            AaSysComMsgSend(&reply);
    }
};

using Handler = void(CSyslogService&, Request&);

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

void aaSyslogStartConfigTimer(CSyslogService& service);
SAaSysLogConfigParameters aaSyslogNodeConfiguration(); // defaults, then tags, then R&D values
void aaSyslogPrintConfigurationAndDomains();

// A message without payload from the service to itself, at once or after a time (0 or the time service's
// error).
void aaSyslogTellSelf(CSyslogService& service, u16 id);
u32 aaSyslogStartTimer(u32& timer, u16 id, u32 microseconds, u32 address);
