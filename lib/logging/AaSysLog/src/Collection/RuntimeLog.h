// The runtime log: the prints of this run as a file, of one domain or, as a zip, of all. One is made at a
// time.
#pragma once
#include "AaMessage.h"
#include "AaSysLogMsg.h"
#include "Service/Service.h"

// For the service EU. The answer comes from an EU of its own.
void handleRuntimeLogReqMsg(CSyslogService& service, AaMessage& request);
// In the calling thread, which has switched to the snapshot domain or frozen the input itself.
EAaSysLogConfigureRetVal CSyslogRuntimeLog_PrepareFullCoverageRuntimeLog(const char* zipName, u32 size);

// Where the node has the snapshot domain, all prints go there meanwhile. Both wait for the consumer.
void CSyslogRuntimeLog_SwitchToSnapshotBuffer();
void CSyslogRuntimeLog_GetBackToNormalBuffer();
inline bool aaSyslogHasSnapshotDomain()
{
    return AaSysLogIsDomainRegisteredInCe(AASYSLOG_DOMAIN_SNAPSHOT);
}

constexpr char snapshotCollectionName[] = "/ram/runtime_SnapshotCollection.log.xz"; // the consumer writes it
// Of the EUs that compress logs.
u32 aaSyslogLowPriority();
