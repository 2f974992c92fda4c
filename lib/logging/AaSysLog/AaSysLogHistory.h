/* Reads the compressed history of a log domain, "runtime_<name>_CC.bin", newest print first. Each thread has
   its own open files, so two threads may read the histories of two runs for the same domain. */
#ifndef AA_SYSLOG_HISTORY_H
#define AA_SYSLOG_HISTORY_H

#include "AaSysLog.h"

typedef struct CSyslogStorage CSyslogStorage; /* lies at offset 32 of a domain's SAaSysLogBuffer */

/* Returns 1 when the folder holds the history of the storage's domain. */
AA_API u32 CSysLogCompression_Open(const CSyslogStorage* storage, const char* logFolder);
/* The next older stored print, valid until the next call; NULL when none is left. */
AA_API const void* CSysLogCompression_GetLog(u32 domain, u32* size);
/* The size of the open file, otherwise of the file that the CE is writing, otherwise 0. */
AA_API u32 CSysLogCompression_GetCompressQuota(u32 domain);
/* Both close the file; the second also removes it. */
AA_API void CSysLogCompression_DeleteBuffer(u32 domain);
AA_API void CSysLogCompression_DeleteBufferAndFiles(u32 domain);

#endif
