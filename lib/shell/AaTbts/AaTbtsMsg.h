/* The messages of the test-case service, in host order. A running id is the address of the test's EU. */
#ifndef AA_TBTS_MSG_H
#define AA_TBTS_MSG_H

#include "AaBase.h"

/* The address of the service. The process that was started last has it; when that process ends, the daemon
   gets it back. The tag "qox.service.aatbts.cpid" gives a process another address. */
#define AATBTS_CPID 0x632
#define AATBTS_CPID_DEPRECATED 0x4B8
#define AATBTS_MAX_TESTCASE_NAME_LENGTH 47

#define TBTS_START_TEST_REQ_MSG 0xFF00           /* STbtsStartTestReq */
#define TBTS_START_TEST_RESP_MSG 0xFF01          /* STbtsStartTestResp, after the validation */
#define TBTS_STOP_TEST_REQ_MSG 0xFF02            /* u32 running id */
#define TBTS_STOP_TEST_RESP_MSG 0xFF03           /* STbtsTestValue: 0 handed to the test, 1 no such test */
#define TBTS_STOP_TEST_IND_MSG 0xFF04            /* sent to the test, which has to end by itself */
#define TBTS_TEST_TRACE_IND_MSG 0xFF05           /* STbtsTestValue: length; then the text and a NUL */
#define TBTS_TEST_COMPLETE_IND_MSG 0xFF06        /* STbtsTestValue: percent */
#define TBTS_TEST_RESULT_IND_MSG 0xFF07          /* STbtsTestResultInd */
#define TBTS_TEST_START_IND_MSG 0xFF0A           /* STbtsTestStartInd: a test has started another */
#define TBTS_START_INTERNAL_TEST_REQ_MSG 0xFF0B  /* STbtsStartInternalTestReq */
#define TBTS_START_INTERNAL_TEST_RESP_MSG 0xFF0C /* STbtsStartTestResp */
#define TBTS_TEST_VALIDATE_IND_MSG 0xFF0D        /* STbtsTestValue: 1 valid */
#define TBTS_STOP_INTERNAL_TEST_REQ_MSG 0xFF0E   /* u32 running id */
#define TBTS_SINGLETON_START_IND_MSG 0xFF0F      /* u32 size, then the parameters */
#define TBTS_SUBSYSTEM_LIST_REQ_MSG 0xFF20       /* u32 tag */
#define TBTS_SUBSYSTEM_LIST_RESP_MSG 0xFF21      /* STbtsListResp */
#define TBTS_SUBSYSTEM_LIST_IND_MSG 0xFF22       /* STbtsListInd */
#define TBTS_TESTCASE_LIST_REQ_MSG 0xFF23        /* STbtsTestcaseListReq */
#define TBTS_TESTCASE_LIST_RESP_MSG 0xFF24       /* STbtsListResp */
#define TBTS_TESTCASE_LIST_IND_MSG 0xFF25        /* STbtsListInd */

typedef enum ETbtsTestStart {
    ETbtsTestStart_Ok = 0,
    ETbtsTestStart_NotRegistered = 1,
    ETbtsTestStart_ValidateFailed = 2,
    ETbtsTestStart_AllreadyRunning = 3
} ETbtsTestStart;

typedef struct STbtsTestName {
    char subsystem[48];
    char testcase[48];
} STbtsTestName;

typedef struct STbtsStartTestReq {
    STbtsTestName name;
    u32 parameterSize; /* the parameters follow */
} STbtsStartTestReq;

typedef struct STbtsStartTestResp {
    STbtsTestName name;
    u32 status; /* ETbtsTestStart */
    u32 runningId;
} STbtsStartTestResp;

typedef struct STbtsTestValue {
    u32 runningId;
    u32 value;
} STbtsTestValue;

typedef struct STbtsTestResultInd {
    u32 runningId;
    u32 result;     /* 1 success */
    u32 resultSize; /* the data follow */
} STbtsTestResultInd;

typedef struct STbtsTestStartInd {
    STbtsTestName name;
    u32 runningId;
    u32 controllerId;
} STbtsTestStartInd;

typedef struct STbtsStartInternalTestReq {
    u32 marker; /* 0xBABE */
    u32 controllerId;
    u32 targetService;
    STbtsStartTestReq start;
} STbtsStartInternalTestReq;

typedef struct STbtsTestcaseListReq {
    u32 tag; /* is copied to the answers */
    char subsystem[48];
} STbtsTestcaseListReq;

typedef struct STbtsListResp {
    u32 tag;
    u32 count; /* the number of indications that follow */
} STbtsListResp;

typedef struct STbtsListInd {
    u32 tag;
    char name[48];
    u32 briefLength; /* with its NUL; the brief and 4 unused bytes follow */
} STbtsListInd;

#endif
