// What the parts of the R&D service share: its locks and the variables through which they call each other, so
// that each can be replaced. Callers use the variable, never the function.
#pragma once
#include "AaConfigRad.h"
#include "AaGpuSimpleLinkedList.h"
#include <pthread.h>
#include <span>
#include <string>
#include <vector>

constexpr u32 radMaxDomainSlots = 105; // domains with callbacks
constexpr u32 radKeyLimit = 0x10000;   // domains and indices lie below it
constexpr u32 radDomainOf(u32 tag)
{
    return tag >> 16;
}
constexpr u32 radIndexOf(u32 tag)
{
    return tag & 0xFFFF;
}
constexpr u32 radTag(u32 domain, u32 index)
{
    return domain << 16 | index;
}

// A change lock holder makes one change of current values and its notifications one step for the process; the
// domain lock guards the domain table, the subscriber lock the subscriptions. All three are recursive. The
// order is told in AaConfigTagLock.h.
AA_API pthread_mutex_t AaConfigRadGlobalChangeMutex;
AA_API pthread_mutex_t AaConfigRadDomainMutex;
AA_API pthread_mutex_t AaConfigRadSubscriberMutex;

// A failing lock is told on standard output and the call goes on.
class AaConfigRadLock {
public:
    explicit AaConfigRadLock(pthread_mutex_t& mutex, const char* function = __builtin_FUNCTION());
    ~AaConfigRadLock();
    AaConfigRadLock(const AaConfigRadLock&) = delete;
    AaConfigRadLock& operator=(const AaConfigRadLock&) = delete;
    void unlock();

private:
    pthread_mutex_t& mutex_;
    const char* function_;
    bool held_ = true;
};

struct SAaConfigRadChange {
    u32 tag;
    u32 value;
};

// Callbacks of one change.
AA_API void AaConfigRad_InitiazeCallbacks(void);
AA_API void AaConfigRad_DestroyCallbacks(void);
AA_API void AaConfigRad_NotifySubscribers(const SAaConfigRadChange* change);

AA_API const char* (*aaConfigRadGetDomainString)(u32 tag);
AA_API const char* (*aaConfigRadGetTagString)(u32 tag);
AA_API void (*aaConfigRad_NotifySubscribers)(const SAaConfigRadChange* change);
AA_API void (*aaConfigRad_InitiazeCallbacks)(void);
AA_API void (*aaConfigRad_DestroyCallbacks)(void);

// What the table tells the slave, which lies in the broker's layer and defines these.
AA_API void (*aaConfigRadRegisterDomainToMaster)(u32 domain);
AA_API void (*aaConfigRadUnRegisterDomainFromMaster)(u32 domain);
// Messages to the subscribed addresses. The first needs the subscriber lock, the second takes it.
AA_API void AaConfigRadNotifSubscribersTagValue(u32 tag, u32 value);
AA_API void AaConfigRadNotifUpdateSubscribers(u32 domain);

// Tells subscribed addresses and callbacks of each change. The caller holds the subscriber lock.
void AaConfigRadNotifSubscribers(std::span<const SAaConfigRadChange> changes);

// All parameters of a domain as they were at one moment; none when it is not registered.
std::vector<SAaConfigRadParamData> aaConfigRadSnapshot(u32 domain);

// Reads each parameter file once its path and its volume are there.
AA_API void AaConfigRadCheckParamsForSwConfig(void);
AA_API void AaConfigRadConfigListener(const char* name, const void* value, u32 length);
void aaConfigRadWatchFiles();
void aaConfigRadUnwatchFiles();
// Where the CE has moved a one-shot file for this start.
std::string aaConfigRadOneShotCopy(const std::string& path);

// Values as the file operations take them. Empty when there was no memory.
class AaConfigRadValueList {
public:
    AaConfigRadValueList(u32 domain, std::span<const SAaConfigRadParams> params);
    ~AaConfigRadValueList();
    AaConfigRadValueList(const AaConfigRadValueList&) = delete;
    AaConfigRadValueList& operator=(const AaConfigRadValueList&) = delete;
    explicit operator bool() const { return head_; }
    SAaGpuSimpleLinkedListElement* get() const { return head_; }

private:
    SAaGpuSimpleLinkedListElement* head_;
};

// A value of an R&D parameter file: applied at once or when its domain is registered, and kept for the
// master.
void aaConfigRadSetFileValue(u32 tag, u32 value);
// A parameter file was read.
void aaConfigRadFileWasRead();
