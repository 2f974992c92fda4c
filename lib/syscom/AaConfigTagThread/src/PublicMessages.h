// Public tags have the same value in every process of the node.
//
// Each process has a tag thread. The CE's tag thread (CPID 0x62B) is the node's master: it stores every
// public set and delete and forwards it to all subscribed processes, also the sender. A process stores its
// own set at once. Until this set comes back, the process ignores changes of the tag by others, because the
// master received them earlier. A delete takes effect in its own process when it comes back, unless the
// process has set the tag again meanwhile.
//
// The tag lock protects all state here, so that messages are sent in the order of the local changes.
#pragma once
#include "AaConfigTag.h"
#include <map>
#include <set>
#include <string>

#define AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG 0x08E6
#define AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG 0x1B96
#define AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_MSG 0x0BE6
#define AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG 0x0BE7
#define AACONFIG_TAG_UNSUBSCRIBE_PUBLIC_SET_MSG 0x1F26

struct PublicSetNotif {
    char name[AACONFIG_TAG_NAME_SIZE];
    u32 length;
    u32 type;
    u8 value[]; // length bytes
};
static_assert(sizeof(PublicSetNotif) == 88, "read by every process of the node");

// The process's own changes that have not come back from the master.
class OwnChanges {
public:
    void deleted(const std::string& name);
    void set(const std::string& name);
    bool isSetOnItsWay(const std::string& name) const;
    void awaitNoSets() { sets_.clear(); }
    // Call this when a set of this process has come back. True: it was not expected, so the tag may have
    // another value now.
    bool setReturned(const std::string& name);
    // Call this when a delete of this process has come back. True if the tag must be deleted now.
    bool deleteReturned(const std::string& name);

private:
    struct InFlight {
        u32 count = 0;
        u32 overtaken = 0; // deletes that were sent before the last own set
        u64 time = 0;      // of the last one

        void add();
    };
    std::map<std::string, InFlight> sets_, deletes_;
};
OwnChanges& aaOwnTagChanges();

// Address of the tag thread, 0 until it can receive.
u32 aaTagThreadSicad();

// These return false if the message could not be sent.
bool aaSendPublicSet(const char* name, const void* value, u32 length, u32 type, u32 receiver, u32 sender);
bool aaSendPublicDelete(const char* name, u32 receiver, u32 sender);
// Sends all public tags of this process that have a value. Returns false if not all could be sent.
bool aaSendAllPublicSets(u32 receiver, u32 sender);
u32 aaTagMasterSicad();
