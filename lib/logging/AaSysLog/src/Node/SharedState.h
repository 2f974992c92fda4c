// AASYSLOG_SHM, the logging state of the node. The CE creates it, every process maps it.
#pragma once
#include "AaSysLogDomainBuffer.h"
#include "Storage/CSyslogFilter.h"
#include "Storage/CSyslogStorage.h"

#define AASYSLOG_SHM_NAME "AASYSLOG_SHM"
#define AASYSLOG_LOG_FOLDER_SIZE 240

enum ESyslogOutputAtStart : u32 { // print mode of new processes; any other value: normal
    startLinux = 1,
    startUnbuffered = 2
};

enum ESyslogSnapshotStatus : u32 {
    snapshotNone = 0,
    snapshotTaken = 1,    // prints go to domain 12, the consumer empties the others
    snapshotEmptied = 2,  // the others are empty
    snapshotProduced = 3, // back to normal, the consumer empties domain 12
    snapshotOver = 4
};

enum ESyslogRuntimeType : u32 { runtimePlain = 1, runtimeCompressed = 2 };

struct SAaSysLogShared {
    CSyslogFilter filter;
    SharedU32 printLength;
    SharedU32 outputMode;                            // ESyslogOutputAtStart
    SharedU32 bufferSize;                            // all runtime log sizes together
    SharedU32 runtimeLogSize[AASYSLOG_DOMAIN_COUNT]; // not 0: the domain is registered; written last
    SharedU32 runtimeBinSize[AASYSLOG_DOMAIN_COUNT]; // the size of the runtime file
    SharedU32 startupLogSize[AASYSLOG_DOMAIN_COUNT];
    SharedU32 isDeviceWaitingForActivation[AASYSLOG_DOMAIN_COUNT];
    pthread_mutex_t domainRegistrationMutex; // robust, recursive
    char domainName[AASYSLOG_DOMAIN_COUNT][AASYSLOG_MAX_DOMAIN_NAME_LENGTH];
    char logFolder[AASYSLOG_LOG_FOLDER_SIZE];
    u8 padding[2];
    pthread_mutex_t interruptPrintMutex; // robust
    SharedU32 runtimeType[AASYSLOG_DOMAIN_COUNT];
    SharedU32 currentNumberPrintI; // interrupt prints on their way
    SharedU32 maxNumberPrintI;
    SharedU32 isMasterNode;
    SharedU32 euNamePrintingEnabled;
    SharedU32 snapshotStatus; // ESyslogSnapshotStatus
};
#ifndef __aarch64__ // where mutexes are longer
static_assert(sizeof(SAaSysLogShared) == 2080 && offsetof(SAaSysLogShared, printLength) == 76 &&
              offsetof(SAaSysLogShared, domainRegistrationMutex) == 616 &&
              offsetof(SAaSysLogShared, logFolder) == 1646 &&
              offsetof(SAaSysLogShared, interruptPrintMutex) == 1888 &&
              offsetof(SAaSysLogShared, snapshotStatus) == 2076);
#endif

// This process's mapping; NULL before the logging service starts and after it stops. The stop may come
// between any two calls, but leaves the memory mapped: call this once and keep the result.
SAaSysLogShared* aaSyslogShared();

// The storage of the domain that this process prints into; NULL if there is none yet.
CSyslogStorage* aaSyslogCurrentStorage();
CSyslogPrint aaSyslogFormatter(); // a copy of its formatter, or a default one

// The consumer looks for prints every 10 ms, but sleeps after a while without any. This word, a futex, is
// then 1, and the thread that stores the next print wakes the consumer. It is the last word of the default
// domain's runtime file, after the ring. NULL while this file is not mapped.
SharedU32* aaSyslogConsumerSleeps();
void aaSyslogWakeSleepingConsumer(SharedU32& sleeps);
inline void aaSyslogWakeConsumer()
{
    SharedU32* sleeps = aaSyslogConsumerSleeps();
    if (sleeps && *sleeps != 0) [[unlikely]]
        aaSyslogWakeSleepingConsumer(*sleeps);
}

u32 AaSysLogGetSnapshotStatus();
void AaSysLogSetSnapshotStatus(u32 value);
u32 IsMasterNode();

// The quota counts the interrupt prints on their way to the logging service. The service calls this after
// handling one.
void AaSyslogService_DecrementCurrentNumberPrintI_Messages();
// Sets this count to 0. Call it when no print waits for the service: those still counted belong to processes
// that died before sending.
void aaSyslogInterruptPrintsForget();
void AaSyslogService_SetMaxNumberPrintI_Messages(u32 maximum);
