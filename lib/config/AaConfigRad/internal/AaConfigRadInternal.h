// Shared by the parts of the R&D service: its locks, and the variables through which the parts call each
// other, so that each function can be replaced. Call the variable, never the function.
#pragma once
#include "AaConfigRad.h"
#include "AaGpuSimpleLinkedList.h"
#include <pthread.h>
#include <span>
#include <string>
#include <vector>

constexpr u32 radMaxDomainSlots = 105; // domains with callbacks
constexpr u32 radKeyLimit = 0x10000;   // all domains and indices are smaller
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

// The change lock covers a change of values together with its notifications. The domain lock protects the
// domain table, the subscriber lock the subscriptions. All three are recursive. AaConfigTagLock.h gives their
// order.
AA_API pthread_mutex_t AaConfigRadGlobalChangeMutex;
AA_API pthread_mutex_t AaConfigRadDomainMutex;
AA_API pthread_mutex_t AaConfigRadSubscriberMutex;

// If locking fails, prints this to standard output and goes on.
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

// Callbacks for changes.
AA_API void AaConfigRad_InitiazeCallbacks(void);
AA_API void AaConfigRad_DestroyCallbacks(void);
AA_API void AaConfigRad_NotifySubscribers(const SAaConfigRadChange* change);

AA_API const char* (*aaConfigRadGetDomainString)(u32 tag);
AA_API const char* (*aaConfigRadGetTagString)(u32 tag);
AA_API void (*aaConfigRad_NotifySubscribers)(const SAaConfigRadChange* change);
AA_API void (*aaConfigRad_InitiazeCallbacks)(void);
AA_API void (*aaConfigRad_DestroyCallbacks)(void);

// Calls from the table to the R&D slave, which belongs to a higher layer and sets these variables.
AA_API void (*aaConfigRadRegisterDomainToMaster)(u32 domain);
AA_API void (*aaConfigRadUnRegisterDomainFromMaster)(u32 domain);
// Send messages to the subscribed addresses. Call the first with the subscriber lock held; the second takes
// it.
AA_API void AaConfigRadNotifSubscribersTagValue(u32 tag, u32 value);
AA_API void AaConfigRadNotifUpdateSubscribers(u32 domain);

// Notifies the subscribed addresses and callbacks of each change. Call with the subscriber lock held.
void AaConfigRadNotifSubscribers(std::span<const SAaConfigRadChange> changes);

// Returns all parameters of a domain at one moment, or none if the domain is not registered.
std::vector<SAaConfigRadParamData> aaConfigRadSnapshot(u32 domain);

// Reads each parameter file as soon as its path and its volume exist.
AA_API void AaConfigRadCheckParamsForSwConfig(void);
AA_API void AaConfigRadConfigListener(const char* name, const void* value, u32 length);
void aaConfigRadWatchFiles();
void aaConfigRadUnwatchFiles();
// Returns the path to which the CE has moved a one-shot file for this start.
std::string aaConfigRadOneShotCopy(const std::string& path);

// Values in the form that the file functions need. Empty if there was no memory.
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

// Stores a value from an R&D parameter file. It is set at once, or when its domain is registered, and kept
// for the master.
void aaConfigRadSetFileValue(u32 tag, u32 value, bool isFromGlobalFile);
// Looks into the global file again. Parameters that still have their values from it get those that it holds
// now, or their defaults if their lines are gone. Returns whether there were any changes.
bool aaConfigRadUpdateFileValues(u32 domain);
// Call after a parameter file was read.
void aaConfigRadFileWasRead();
