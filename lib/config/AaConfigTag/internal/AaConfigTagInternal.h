// Shared by the tag store and the tag thread, which belongs to a higher layer because it sends messages.
#pragma once
#include "AaConfigTagData.h"
#include "AaSysLog.h"
#include <vector>

bool isConfigTagNameValid(const char* name);
bool isConfigTagValueValid(const void* value, u32 length);
bool aaTagTypeIsValid(u32 type);

// Sets a tag of this process and calls its observers. Does not check the arguments.
EAaConfigRet AaConfigTagSetData(const char* name, const void* value, u32 length, u32 type, u32 isPublic);

// Prints a value according to its type, at most length bytes of it.
void AaConfigTagLogData(const char* function, EAaSysLogSeverityLevel severity, const char* name,
                        const void* value, u32 length, u32 type);

// Returns all public tags that have a value, sorted by name.
std::vector<SAaConfigTagData> aaTagPublicTags();
// Returns false if there is no public tag with this name.
bool aaTagPublicTag(const char* name, SAaConfigTagData& tag);

// Moves the early table's tags and observers into the store.
void aaTagLeaveEarlyTable();

// How public changes leave the process. Without a publisher, changes stay in the process and deletes take
// effect at once. set and remove are called with the tag lock held, before the local change, and return false
// if nothing was sent. pace is called before the lock is taken, and may wait.
struct AaTagPublisher {
    u16 cpid;
    void (*pace)();
    bool (*set)(const char* name, const void* value, u32 length, u32 type);
    bool (*remove)(const char* name);
};
void aaTagPublishThrough(const AaTagPublisher* publisher);
