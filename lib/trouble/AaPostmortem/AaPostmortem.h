/* Saves files before a cold reset. Any process can list files and directories. One call before the reset then
   compresses them into the directory of the tag "qox.service.aapostmortem.backup.path". */
#ifndef AA_POSTMORTEM_H
#define AA_POSTMORTEM_H

#include "AaBase.h"

#define AAPOSTMORTEM_OK 0
#define AAPOSTMORTEM_FAILED 1 /* also when the path is already listed */
#define AAPOSTMORTEM_INVALID_PATH 2

/* Paths on volumes, 1 to 239 characters, with or without a pattern ('*') at the end. Each call waits 60 s at
   most. */
AA_API u32 AaPostmortemAddFileToBackUpList(const char* path);
AA_API u32 AaPostmortemAddDirectoryToBackUpList(const char* path);
/* Replaces the node's backup and empties the lists. If the lists are empty, it fails and keeps the backup. */
AA_API u32 AaPostmortemGenerateBackUpScript(void);

/* The messages behind these calls. Each answer is one u32 result. */
#define AAPOSTMORTEM_CPID 0x60E
#define POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_REQ 0x10F9 /* SAaPostmortemItem */
#define POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_RSP 0x10FA
#define POSTMORTEM_GENERATE_BACKUP_SCRIPT_REQ 0x10FB /* u32; 1: also run the script */
#define POSTMORTEM_GENERATE_BACKUP_SCRIPT_RSP 0x10FC

typedef struct SAaPostmortemItem {
    u32 isDirectory;
    u32 length; /* with the terminator */
    char path[240];
} SAaPostmortemItem;

/* Start and stop; only the start-up service calls these. */
AA_API u32 AaPostmortemInitCe(void);
AA_API u32 AaPostmortemUninitCe(void);
AA_API void AaPostmortemSemaphoreCeExit(void); /* call it after AaPostmortemUninitCe */
AA_API u32 AaPostmortemInitEeEarly(void);
AA_API u32 AaPostmortemInitEe(void);
AA_API u32 AaPostmortemUninitEe(void);

#endif
