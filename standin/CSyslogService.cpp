// The service EU of the logging service until it is there: prints stay in their storages.
#include "CSyslogService.h"

#define WEAK __attribute__((weak))

WEAK void CSyslogService::construct(CSyslogStorage* defaultStorage, CSyslogFilter* nodeFilter,
                                    CSyslogPrint* defaultPrint)
{
    storage = defaultStorage;
    filter = nodeFilter;
    print = defaultPrint;
}
WEAK u32 CSyslogService::start(const char*, u32, u32)
{
    return 0;
}
WEAK void CSyslogService::stop() {}
WEAK CSyslogService& aaSyslogService()
{
    static CSyslogService* service = new CSyslogService;
    return *service;
}
WEAK pthread_mutex_t* AaSysLogService_GetMutex()
{
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    return &mutex;
}
WEAK void AaSysLogLockLogConsumer()
{
    pthread_mutex_lock(AaSysLogService_GetMutex());
}
WEAK void AaSysLogUnlockLogConsumer()
{
    pthread_mutex_unlock(AaSysLogService_GetMutex());
}
