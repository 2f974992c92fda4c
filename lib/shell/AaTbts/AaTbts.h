/* Runs test cases in a process: by message (AaTbtsMsg.h), by the shell command "tbts", or from another test.

       static void validate(CTbtsTestCase* test) { AaTbtsTestcaseSetValidateStatus(1); }
       static void perform(CTbtsTestCase* test) { AaTbtsTestcaseSetResultStatus(1); }
       static CTbtsTestCase* example(void)
       {
           CTbtsTestCase* test = AaTbtsTestcaseAllocInstance();
           AaTbtsTestcaseBuild(test, "example", validate, perform);
           return test;
       }
       static void addCases(CTbtsSubsystem* subsystem) { AaTbtsSubsystemAddTestCase2(subsystem, example); }
       static void demo(CTbtsSubsystem* subsystem) { AaTbtsSubsystemBuild(subsystem, "demo", addCases); }
       ...
       AaTbtsServiceRegisterSubsystem(demo);

   Each run has a fresh test case and an EU with a queue of its own, where it finds TBTS_STOP_TEST_IND_MSG,
   TBTS_SINGLETON_START_IND_MSG and the results of the tests that it started. */
#ifndef AA_TBTS_H
#define AA_TBTS_H

#include "AaBase.h"

typedef struct CTbtsSubsystem CTbtsSubsystem;
typedef struct CTbtsTestCase CTbtsTestCase;
typedef void (*TAaTbtsSubsystemFunction)(CTbtsSubsystem* subsystem);
typedef void (*TAaTbtsTestcaseFunction)(CTbtsTestCase* testcase);
typedef CTbtsTestCase* (*TAaTbtsTestcaseConstructor)(void);

/* What happens when a test is started that already runs. */
typedef enum ETbtsInstanceType {
    ETbtsInstanceType_Single = 1,    /* the start is refused; the default */
    ETbtsInstanceType_Singleton = 2, /* the running test receives the new parameters */
    ETbtsInstanceType_Multiple = 3   /* another instance runs */
} ETbtsInstanceType;

/* Registration. Names have at most 47 characters. */
AA_API void AaTbtsServiceRegisterSubsystem(TAaTbtsSubsystemFunction constructor);
AA_API void AaTbtsSubsystemBuild(CTbtsSubsystem* subsystem, const char* name,
                                 TAaTbtsSubsystemFunction initialize);
AA_API void AaTbtsSubsystemSetBrief2(CTbtsSubsystem* subsystem, const char* brief);
AA_API void AaTbtsSubsystemAddTestCase2(CTbtsSubsystem* subsystem, TAaTbtsTestcaseConstructor constructor);
AA_API CTbtsTestCase* AaTbtsTestcaseAllocInstance(void);
AA_API void AaTbtsTestcaseBuild(CTbtsTestCase* testcase, const char* name, TAaTbtsTestcaseFunction validate,
                                TAaTbtsTestcaseFunction perform);
AA_API void AaTbtsTestcaseSetBrief2(CTbtsTestCase* testcase, const char* brief);
AA_API void AaTbtsTestcaseSetInstanceType2(CTbtsTestCase* testcase, u32 type);
AA_API void AaTbtsTestcaseSetProcessProperties2(CTbtsTestCase* testcase, u32 first, u32 second);

/* For running tests. Another thread may call these while exactly one test runs. Status 1 means success. */
AA_API void* AaTbtsTestcaseGetParametersPtr(void);
AA_API u32 AaTbtsTestcaseGetParametersSize(void);
AA_API u32 AaTbtsTestcaseGetSicAddress(void); /* the running id */
AA_API void AaTbtsTestcaseSetName(const char* name);
AA_API void AaTbtsTestcaseSetValidateStatus(i32 status);
AA_API void AaTbtsTestcaseSetResultStatus(u32 status);
AA_API void AaTbtsTestcaseSetResultData(u32 size, const void* data);
AA_API void AaTbtsTestcaseTracePrint(const char* format, ...) AA_PRINTF(1, 2);
AA_API void AaTbtsTestcaseTraceDump(u32 length, const void* data);
AA_API void AaTbtsTestcaseTraceComplete(u32 percent);

/* Starts another test from a running one. targetService 0 means this process's own service. Returns the
   running id of the new test, or 0. Parameters and result data are sent unchanged: tests on nodes with
   different byte orders must agree on one. */
AA_API u32 AaTbtsTestControlStart(u32 targetService, const char* subsystem, const char* testcase,
                                  u32 parameterSize, const void* parameters);
AA_API void AaTbtsTestControlStop(u32 runningId);
/* Returns the start of the result data in the payload of a TBTS_TEST_RESULT_IND_MSG. */
AA_API void* CTbtsTestControl_GetResultData(void* resultIndication);

/* Starts a test on another board; testcase NULL means the caller's name. The 16 bytes of record are its
   parameters. Bytes 14 and 15 name the node if the second u32 of record is not 0, otherwise bytes 12 and
   13. */
AA_API u32 AaTbtsMultiboard_slavestart(const void* record, const char* subsystem, const char* testcase);
typedef enum ETbtsSlaveResult {
    ETbtsSlaveResult_Success = 0,
    ETbtsSlaveResult_Failure = 1,
    ETbtsSlaveResult_NoPayload = 2,
    ETbtsSlaveResult_OtherTest = 4,
    ETbtsSlaveResult_Timeout = 5
} ETbtsSlaveResult;
AA_API u32 AaTbtsMultiboard_wait_slave_result(u32 runningId, u32 timeoutUs);

AA_API u16 AaTbtsServiceGetCpid(void);
/* Starts the service at its usual CPID, in a process in which it doesn't run. */
AA_API void AaTbtsServiceInitialize(u32 priority);

/* Start and stop; only the start-up service calls these. */
AA_API void AaTbtsInitCe(void);
AA_API void AaTbtsInitEe(void);
AA_API void AaTbtsExitEe(void);
AA_API void AaTbtsAddShellCommands(void);

#endif
