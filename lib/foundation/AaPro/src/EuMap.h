// The EUs of this process: all threads that the process service started, and the main thread. Only the thread
// itself, or the one that joins it, removes its entry. Two entries may have the same id, because the kernel
// reuses the id of an ended thread that is not joined yet.
#pragma once
#include "AaPro.h"
#include <pthread.h>

struct SAaProTidMapEntry {
    TAaProEuId id = 0;
    pthread_t thread = {};
    char name[AAPRO_EU_NAME_LENGTH] = {};
    bool externallyJoinable = false;
    bool beingJoined = false;
    SAaProTidMapEntry* previous = nullptr;
    SAaProTidMapEntry* next = nullptr;
};

extern constinit thread_local SAaProTidMapEntry* myTidMapEntry; // this thread's entry, or NULL

void euMapAdd(SAaProTidMapEntry* entry);    // takes ownership
void euMapRemove(SAaProTidMapEntry* entry); // and frees it

// Copies the newest entry of an id. Returns false if there is none.
bool euMapFind(TAaProEuId id, SAaProTidMapEntry& copy);
// Claims an EU for joining, because only one EU may wait for another. Returns NULL if there is no such EU or
// if it is claimed already.
SAaProTidMapEntry* euMapClaimJoin(TAaProEuId id);
void euMapReleaseJoin(SAaProTidMapEntry* entry);
