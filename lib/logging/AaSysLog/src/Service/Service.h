// The node's logging service, which runs in the CE. Its EU, the consumer, the load notifier and the receivers
// share this state.
#pragma once
#include "AaSysLogMsg.h"
#include "Node/SharedState.h"
#include "Output/LocalDeviceSet.h"
#include <atomic>
#include <optional>

struct CSyslogService {
    CSyslogStorage* storage = nullptr; // of the default domain
    CSyslogFilter* filter = nullptr;
    CSyslogPrint* print = nullptr;
    CSyslogOutput output;
    std::array<CSyslogDeviceFile, AASYSLOG_DOMAIN_COUNT> startupFileDevices;
    std::array<bool, AASYSLOG_DOMAIN_COUNT> isStartupLogTried{}; // by the consumer
    CSyslogDeviceLogCol logColDevice;
    u32 ownAddress = 0; // CPID 0x601; the node is an alias until its id is known
    u32 euId = 0;
    u32 deviceReadyTimer = 0; // timers: 0 none
    u32 configReadyTimer = 0;
    u32 radWaitTimer = 0;
    std::optional<SAaSysLogCtrlParams> wantedSettings; // replace the R&D parameters when radWaitTimer ends
    std::optional<SAaSysLogCtrlParams> clientTarget;   // the last settings, if a client chose their target
    u32 freezeTimer = 0;
    std::atomic<u32> outputMode{0}; // 0 off ... 8 compressed remote
    u32 devicesToWait = 0;          // SYSLOG_DEVICE_ID_FILE: awaited, SYSLOG_DEVICES_OK: all ready
    u32 configured = 0;
    std::atomic<u32> sysLogLoadLevel{1}; // 1 to 3, from the load notifier
    std::atomic<u32> cpuLoadLevel{0};    // 1 while the CPU is overloaded
    u32 highWatermark = 0;
    u32 extraHighWatermark = 0;
    std::atomic<u32> running{0}; // while the EU handles messages

    // The start-up calls these in this order. start returns 0 or the process service's error.
    void construct(CSyslogStorage* defaultStorage, CSyslogFilter* nodeFilter, CSyslogPrint* defaultPrint);
    u32 start(const char* euName, u32 stackSize, u32 priority);
    void stop();
};

// The one service object of the CE; it lives as long as the process.
CSyslogService& aaSyslogService();
u32 aaSyslogLocalAddress(); // its SysCom address, also before the node's id is known

// syslogServiceMutex: the service EU takes it for each message, the consumer for each pass, the receivers for
// each packet. It is the first lock in the order: take it before domainRegistrationMutex, the tag lock and
// the storages.
pthread_mutex_t* AaSysLogService_GetMutex();
void AaSysLogLockLogConsumer();
void AaSysLogUnlockLogConsumer();

class ServiceLock {
public:
    ServiceLock() { AaSysLogLockLogConsumer(); }
    ~ServiceLock() { AaSysLogUnlockLogConsumer(); }
    ServiceLock(const ServiceLock&) = delete;
    ServiceLock& operator=(const ServiceLock&) = delete;
};
