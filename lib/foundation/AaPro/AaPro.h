/* Processes (EEs) and their threads (EUs): creating, naming, prioritising, joining and supervising them. */
#ifndef AA_PRO_H
#define AA_PRO_H

#include "AaBase.h"

/* The Linux thread id. AAPRO_EU_NONE means no EU. */
typedef u32 TAaProEuId;
#define AAPRO_EU_NONE 0xFFFFFFFFu
/* The Linux process id. */
typedef u32 TAaProEeId;
/* 0 to 31, 0 most urgent. A real-time EU runs SCHED_FIFO with priority 32 minus this value. */
typedef u32 TAaProEuPriority;

typedef enum EAaProEuSchedulingPolicy {
    EAaProEuSchedulingPolicy_RealTime = 0,
    EAaProEuSchedulingPolicy_Background = 1
} EAaProEuSchedulingPolicy;

typedef enum EAaProEuRetVal {
    EAaProEuRetVal_NoError = 0,
    EAaProEuRetVal_Error = 1,
    EAaProEuRetVal_InvalidParam = 2,
    EAaProEuRetVal_OutOfMemory = 3
} EAaProEuRetVal;

/* An EU's start routine. It gets the EU's own copy of the start argument, or the caller's pointer if
   argumentSize is 0. */
typedef u32 (*TAaProEuEntryPoint)(void* argument);

#define AAPRO_EU_NAME_LENGTH 20 /* including the NUL; the kernel keeps only the first 15 characters */
#define AAPRO_EE_NAME_LENGTH 15 /* including the NUL */

/* Create EUs. When the call returns, the new EU is registered and its id is stored. Its stack has 2 MB.
   stackSize must not be 0, but is used only if the R&D parameter "AaProDisableSafetyMarginFeature" is set. */
AA_API EAaProEuRetVal AaProEuCreateAndStart(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                            u32 stackSize, TAaProEuPriority priority, const void* argument,
                                            u32 argumentSize);
/* Ignores poolId. */
AA_API EAaProEuRetVal AaProEuCreateAndStartToPool(TAaProEuId* euId, const char* name,
                                                  TAaProEuEntryPoint entry, u32 stackSize, u32 poolId,
                                                  TAaProEuPriority priority, const void* argument,
                                                  u32 argumentSize);
/* If joinable is not 0, the call itself waits until the EU ends. */
AA_API EAaProEuRetVal AaProEuCreateAndStartWithPolicy(TAaProEuId* euId, const char* name,
                                                      TAaProEuEntryPoint entry, u32 stackSize, u32 policy,
                                                      TAaProEuPriority priority, i32 niceness,
                                                      const void* argument, u32 argumentSize, u32 joinable);
AA_API EAaProEuRetVal AaProEuCreateAndStartJoinable(TAaProEuId* euId, const char* name,
                                                    TAaProEuEntryPoint entry, u32 stackSize,
                                                    TAaProEuPriority priority, const void* argument,
                                                    u32 argumentSize, u32 joinable);
/* Another EU must wait for the new one with AaProEuWaitForEu. */
AA_API EAaProEuRetVal AaProEuCreateAndStartExternalJoin(TAaProEuId* euId, const char* name,
                                                        TAaProEuEntryPoint entry, u32 stackSize, u32 policy,
                                                        TAaProEuPriority priority, i32 niceness,
                                                        const void* argument, u32 argumentSize);

/* Waits until an EU made by AaProEuCreateAndStartExternalJoin ends. timeoutMs 0 waits without limit. Returns
   0 or an errno value. After a time-out (ETIMEDOUT), the call may be repeated. */
AA_API i32 AaProEuWaitForEu(TAaProEuId euId, u32 timeoutMs);
AA_API u32 AaProEuCheckJoinable(TAaProEuId euId);

/* Ids and names. The name functions return the buffer, or NULL. */
AA_API TAaProEuId AaProEuCurrent(void);
AA_API TAaProEeId AaProEeCurrent(void);
AA_API u32 AaProEuIsEuIdValid(TAaProEuId euId);
AA_API u32 AaProGetPidMax(void);
AA_API u64 AaProEuGetSystemId(TAaProEuId euId); /* the pthread_t, or 0 if unknown */
AA_API char* AaProEuGetName(TAaProEuId euId, char* buffer, u32 length);
AA_API char* AaProEuGetNameCurrent(char* buffer, u32 length);
AA_API char* AaProEeGetName(TAaProEuId euId, char* buffer, u32 length);
AA_API char* AaProEeGetNameCurrent(char* buffer, u32 length);
AA_API u32 AaProGetMode(void);

/* Scheduling. Results: 0 done, 1 failed, 2 invalid argument, unless the type says otherwise. */
AA_API u32 AaProEeSetDefaultSchedulingPolicy(u32 policy);
AA_API u32 AaProEeGetDefaultSchedulingPolicy(EAaProEuSchedulingPolicy* policy);
AA_API TAaProEuPriority AaProEuGetPri(TAaProEuId euId); /* also 0 for an EU that is not real-time */
AA_API u32 AaProEuSetPri(TAaProEuId euId, TAaProEuPriority priority);
AA_API u32 AaProEuSetNiceness(TAaProEuId euId, i32 niceness);
AA_API u32 AaProEuGetNiceness(TAaProEuId euId, i32* niceness);
AA_API u32 AaProEuSetSchedulingPolicy(TAaProEuId euId, u32 policy);
AA_API u32 AaProEuSetAffinity(TAaProEuId euId, i32 count, const u32* cpus);

/* Exit handlers of the calling EU. They run when it ends, the last installed first. Results: 0 done, 1
   failed, 2 NULL handler. */
typedef void (*TAaProExitHandler)(void* argument);
AA_API u32 AaProEuInstallExitHandler(TAaProExitHandler handler, void* argument);
AA_API u32 AaProEuRemoveExitHandler(TAaProExitHandler handler);

/* One listener per event, called in the thread that creates or ends the EU. AaProEventListenerSet returns the
   previous one. */
typedef enum EAaProEvent { EAaProEvent_EuCreated = 0, EAaProEvent_EuEnded = 1 } EAaProEvent;
typedef struct SAaProEuEvent {
    TAaProEuId euId;
    u32 phase; /* 0 created, 1 ended */
    const char* euName;
} SAaProEuEvent;
typedef void (*TAaProEventListener)(u32 eventType, const SAaProEuEvent* event);
AA_API TAaProEventListener AaProEventListenerSet(u32 eventType, TAaProEventListener listener);
AA_API void AaProEventHandle(u32 eventType, const SAaProEuEvent* event);

/* Makes sure that the calling EU has a receive queue. Returns 0 on success. */
AA_API u32 AaProMsgQueueCheck(void);

/* Supervision of the calling EU. It must ping at least once per interval (microseconds, at least 2 s) and
   unregister before it ends. An EU that misses two intervals is reported. If it hangs, its process ends with
   SIGABRT and is not restarted; if only the EU has ended, its process goes on. If the EU was critical, the
   station then reboots; otherwise the node is marked as unhealthy. When an application stops by itself or
   with the node, all its EUs are unregistered. When a signal ends the application alone, its critical EUs are
   not. Results: 0 done, 1 failed, 2 interval 0. */
AA_API u32 AaProEuSupervisionRegister(u32 intervalUs);
AA_API u32 AaProEuSupervisionRegisterCritical(u32 intervalUs);
AA_API u32 AaProEuSupervisionPing(void);
AA_API u32 AaProEuSupervisionUnregister(void);
AA_API u32 AaProEuSupervisionStatus(void); /* 0 if the node is healthy */

/* The node-wide flag that says that the CE is shutting down. */
AA_API void AaProCeShutdownInProgressSet(u32 value);
AA_API void AaProCeShutdownInProgress(void);
AA_API u32 AaProCeShutdownInProgressGet(void);

/* Runs a command through bash (Raw: runs a program directly), logs its output and waits for its end. Returns
   0 if it exited, 1 if it was not started or was killed, 2 if it was not found or not executable, 6 if it
   crashed. status is the raw wait status. As with system(), the result can be 1 although the command has run,
   if the process ignores SIGCHLD or waits for any child. If the caller ends, the command runs on. */
#define AAPRO_FLAG_CMDEXEC_REPORT_EXIT 1u /* when it ends, the node is marked as unhealthy */
#define AAPRO_FLAG_CMDEXEC_CRITICAL_EE 2u /* when it ends, the board reboots */
AA_API u32 AaProCmdExec(const char* command, const char* arguments, u32 flags, u32* status);
AA_API u32 AaProCmdExecRaw(const char* command, const char* arguments, u32 flags, u32* status);

/* Changes the calling process's user, but keeps its right to real-time scheduling. Returns 0, or 1 on
   failure. */
AA_API u32 AaProEeSetUid(const char* userName);
/* Switches the board's automatic reset on (1) or off (other values). Returns 0, or 1 on failure. */
AA_API u32 AaProSelfResetEnable(u32 enable);

/* Start and stop, called by the start-up service only. */
AA_API void AaProInitEeEarly(void);
AA_API void AaProInitCe(void);
AA_API void AaProInitEe(void);
AA_API void AaProExitCe(void);
AA_API void AaProExitEe(void);

#endif
