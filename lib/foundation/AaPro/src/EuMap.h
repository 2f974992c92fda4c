// The EUs of this process: every thread that the process service started, and the main thread.
// An entry is written before it is added, and only its own thread or whoever joins that thread removes it:
// the number of an ended thread that nobody has joined yet may belong to another one already.
#pragma once
#include "AaPro.h"
#include <pthread.h>

struct EuEntry {
    TAaProEuId id = 0;
    pthread_t thread = {};
    char name[AAPRO_EU_NAME_LENGTH] = {};
    bool externallyJoinable = false;
    bool beingJoined = false;
    EuEntry* previous = nullptr;
    EuEntry* next = nullptr;
};

extern constinit thread_local EuEntry* ownEuEntry; // NULL in threads that others started

void euMapAdd(EuEntry* entry);    // takes it over
void euMapRemove(EuEntry* entry); // and frees it

// The newest entry of an id, copied; false when there is none.
bool euMapFind(TAaProEuId id, EuEntry& copy);
// Only one EU may wait for another: gives the entry to the first that asks, until released. NULL when there
// is none.
EuEntry* euMapClaimJoin(TAaProEuId id);
void euMapReleaseJoin(EuEntry* entry);
