// What the tag store shares with the tag thread, which lies in the layer of the messages.
#pragma once
#include "AaConfigTagData.h"
#include "AaSysLog.h"
#include <vector>

bool aaTagNameIsValid(const char* name);
bool aaTagValueIsValid(const void* value, u32 length);
bool aaTagTypeIsValid(u32 type);

// Sets a tag of this process and calls its observers; the arguments are valid.
EAaConfigRet aaTagSetData(const char* name, const void* value, u32 length, u32 type, u32 isPublic);

// Prints a value as its type says, never more than length bytes of it.
void aaConfigTagLogData(const char* function, EAaSysLogSeverityLevel severity, const char* name,
                        const void* value, u32 length, u32 type);

// The public tags that hold a value, in the order of their names.
std::vector<SAaConfigTagData> aaTagPublicTags();
// False when there is none of that name.
bool aaTagPublicTag(const char* name, SAaConfigTagData& tag);

// Moves the early table's tags and observers into the store.
void aaTagLeaveEarlyTable();

// How public changes leave the process. Until there is one they stay in it, and a delete is done at once. The
// calls come under the tag lock, before the local change; false: not sent. pace comes before the lock is
// taken, and may wait.
struct AaTagPublisher {
    u16 cpid;
    void (*pace)();
    bool (*set)(const char* name, const void* value, u32 length, u32 type);
    bool (*remove)(const char* name);
};
void aaTagPublishThrough(const AaTagPublisher* publisher);
