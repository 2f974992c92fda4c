// What the parts of the R&D service share: its locks and the variables through which they call each other, so
// that each can be replaced. Callers use the variable, never the function.
#pragma once
#include "AaConfigRad.h"
#include <pthread.h>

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

// The slave's part: registrations with the master.
AA_API void AaConfigRadRegisterDomainToMaster(u32 domain);
AA_API void AaConfigRadUnRegisterDomainFromMaster(u32 domain);
AA_API void (*aaConfigRadRegisterDomainToMaster)(u32 domain);
AA_API void (*aaConfigRadUnRegisterDomainFromMaster)(u32 domain);

AA_API void AaConfigRadSlaveEeStartup(void);
AA_API void AaConfigRadSlaveEeShutdown(void);
AA_API void AaConfigRadSlavePrepareShutdown(void);
AA_API void (*aaConfigRadSlaveEeStartup)(void);
AA_API void (*aaConfigRadSlaveEeShutdown)(void);
AA_API void (*aaConfigRadSlavePrepareShutdown)(void);

// Decides in the CE whether the master runs on this node, and starts it.
void aaConfigRadMasterStart();

// Reads each parameter file once its path and its volume are there.
AA_API void AaConfigRadCheckParamsForSwConfig(void);
AA_API void AaConfigRadConfigListener(const char* name, const void* value, u32 length);

// Messages to the subscribed addresses. The first needs the subscriber lock, the second takes it.
void AaConfigRadNotifSubscribersTagValue(u32 tag, u32 value);
void AaConfigRadNotifUpdateSubscribers(u32 domain);
// Subscriptions are taken from here on.
void aaConfigRadSubscriptionsStart();
// Sender of the notifications; 0: the CE's slave.
extern u32 aaConfigRadNotifSender;

// A value of an R&D parameter file: applied at once or when its domain is registered, and kept for the
// master.
void aaConfigRadSetFileValue(u32 tag, u32 value);
// A parameter file was read.
void aaConfigRadFileWasRead();
