#include "AaConfigRadInternal.h"
#include <cstdio>

pthread_mutex_t AaConfigRadGlobalChangeMutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
pthread_mutex_t AaConfigRadDomainMutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
pthread_mutex_t AaConfigRadSubscriberMutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;

static void report(const pthread_mutex_t& mutex, bool locking, const char* function)
{
    const char* verb = locking ? "Lock" : "Unlock";
    if (&mutex == &AaConfigRadGlobalChangeMutex)
        std::printf("Ulock GlobalChangeListMutex %s error\n", function);
    else
        std::printf("%s %s %s error\n", verb,
                    &mutex == &AaConfigRadDomainMutex ? "RadDomainMutex" : "RadSubscriberMutex", function);
}

AaConfigRadLock::AaConfigRadLock(pthread_mutex_t& mutex, const char* function)
    : mutex_(mutex), function_(function)
{
    if (pthread_mutex_lock(&mutex_))
        report(mutex_, true, function_);
}

AaConfigRadLock::~AaConfigRadLock()
{
    unlock();
}

void AaConfigRadLock::unlock()
{
    if (held_ && pthread_mutex_unlock(&mutex_))
        report(mutex_, false, function_);
    held_ = false;
}
