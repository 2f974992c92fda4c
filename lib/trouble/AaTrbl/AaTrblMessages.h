/* The snapshot protocol between a collector and the tech-log server of each process.

   The collector subscribes to CLIENT_REGISTER_REQ to get the servers' addresses. It freezes files with
   FILE_PREPARE_REQ, or lists them with SELECTIVE_SNAPSHOT_START_REQ and selects some with
   SELECTIVE_FILE_PREP_REQ. Each FILE_STORE_REQ releases the last file and offers the next, which the
   collector fetches itself. TRANSF_STOP_NOTIF ends the transfer, even one without files.

   A transfer belongs to the address that started it, and ends when this collector is gone. TRANSF_STOP_NOTIF
   from another address also ends it, unless that address was refused just before. */
#ifndef AA_TRBL_MESSAGES_H
#define AA_TRBL_MESSAGES_H

#include "AaTrbl.h"

#define AATRBL_STATIC_SERVER_CPID 0x60D /* on a node without a message broker */

#define AATRBL_CLIENT_REGISTER_REQ_MSG 0x0979           /* u32: the server's address */
#define AATRBL_TRANSF_STOP_NOTIF_MSG 0x097A             /* SAaTrblStep; no answer */
#define AATRBL_CLIENT_REGISTER_RESP_MSG 0x097B          /* u32 0 */
#define AATRBL_FILE_STORE_RESP_MSG 0x097C               /* SAaTrblFileStoreResp */
#define AATRBL_FILE_STORE_REQ_MSG 0x097D                /* SAaTrblStep */
#define AATRBL_FILE_PREPARE_REQ_MSG 0x097E              /* u32 EAaTrblCoverage */
#define AATRBL_FILE_PREPARE_RESP_MSG 0x097F             /* SAaTrblFilePrepareResp */
#define AATRBL_TEST_TECHLOGSRV_RESTART_REQ_MSG 0x09FF   /* ends the transfer, publishes again */
#define AATRBL_TEST_TECHLOGSRV_RESTART_RESP_MSG 0x0A00  /* u32 1 */
#define AATRBL_SELECTIVE_SNAPSHOT_START_REQ_MSG 0x13B5  /* u32 EAaTrblCoverage */
#define AATRBL_SELECTIVE_SNAPSHOT_START_RESP_MSG 0x13B6 /* SAaTrblListing, one or more */
#define AATRBL_SELECTIVE_FILE_PREP_REQ_MSG 0x13B7       /* SAaTrblSelection; answered like FILE_PREPARE_REQ */

#define AATRBL_MAX_FILES_PER_MSG 100

/* Fields that a collector doesn't send are 0: many send only the first word. */
typedef struct SAaTrblStep {
    u32 first; /* in FILE_STORE_REQ: 1 for the first file of a transfer, otherwise 0 */
    u32 flags; /* EAaTrblStepFlag */
} SAaTrblStep;

typedef enum EAaTrblStepFlag {
    EAaTrblStepFlag_NotFetched = 1 /* the last offered file was not fetched: keep its data */
} EAaTrblStepFlag;

typedef struct SAaTrblFilePrepareResp {
    u32 status;    /* EAaTrblStatus */
    u32 fileCount; /* 0 if the files are not frozen */
} SAaTrblFilePrepareResp;

typedef struct SAaTrblFileStoreResp {
    u32 status; /* EAaTrblStatus */
    u32 last;
    u32 compression;
    u8 reserved[128];
    char logicalName[AATRBL_NAME_SIZE];
    char physicalName[AATRBL_NAME_SIZE];
    u32 size; /* 0xFFFFFFFF if the file can't be read */
} SAaTrblFileStoreResp;

typedef enum EAaTrblListingStatus {
    EAaTrblListingStatus_Listed = 0,
    EAaTrblListingStatus_Busy = 1,
    EAaTrblListingStatus_Error = 2
} EAaTrblListingStatus;

/* count entries follow. The message always has room for at least one. */
typedef struct SAaTrblListing {
    u32 status; /* EAaTrblListingStatus */
    u32 last;
    u32 count;
} SAaTrblListing;

typedef struct SAaTrblListingEntry {
    u32 compression;
    u32 priority;
    char logicalName[AATRBL_NAME_SIZE];
} SAaTrblListingEntry;

/* fileCount logical names of AATRBL_NAME_SIZE bytes follow. */
typedef struct SAaTrblSelection {
    u32 coverage;
    u32 reserved;
    u32 fileCount;
} SAaTrblSelection;

#ifdef __cplusplus
static_assert(sizeof(SAaTrblFileStoreResp) == 304 && offsetof(SAaTrblFileStoreResp, logicalName) == 140);
static_assert(sizeof(SAaTrblListing) == 12 && sizeof(SAaTrblListingEntry) == 88 &&
              sizeof(SAaTrblSelection) == 12);
#endif

#endif
