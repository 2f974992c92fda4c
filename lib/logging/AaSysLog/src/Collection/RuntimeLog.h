// The runtime log: a file with the prints of this run, of one domain or, as a zip, of all domains. Only one
// is made at a time.
#pragma once
#include "AaMessage.h"
#include "AaSysLogMsg.h"
#include "Service/Service.h"

// Call in the service EU. A new EU makes the log and sends the answer.
void handleRuntimeLogReqMsg(CSyslogService& service, AaMessage& request);
// Makes the log in the calling thread, which has already switched to the snapshot domain or frozen the input.
EAaSysLogConfigureRetVal CSyslogRuntimeLog_PrepareFullCoverageRuntimeLog(const char* zipName, u32 size);

// Between these two calls, all prints go to the snapshot domain, if the node has one. Both wait for the
// consumer.
void CSyslogRuntimeLog_SwitchToSnapshotBuffer();
void CSyslogRuntimeLog_GetBackToNormalBuffer();
inline bool aaSyslogHasSnapshotDomain()
{
    return AaSysLogIsDomainRegisteredInCe(AASYSLOG_DOMAIN_SNAPSHOT);
}

constexpr char snapshotCollectionName[] = "/ram/runtime_SnapshotCollection.log.xz"; // written by the consumer
// The priority of the EUs that compress logs.
u32 aaSyslogLowPriority();
