/* Reads the compressed history of a log domain, "runtime_<name>_CC.bin", newest print first. What a thread
   has opened is its own: two threads may read the files of two runs under the same domain. */
#ifndef AA_SYSLOG_HISTORY_H
#define AA_SYSLOG_HISTORY_H

#include "AaSysLog.h"

typedef struct CSyslogStorage CSyslogStorage; /* lies at offset 32 of a domain's SAaSysLogBuffer */

/* 1 when the folder holds the history of the storage's domain. */
AA_API u32 CSysLogCompression_Open(const CSyslogStorage* storage, const char* logFolder);
/* The next older stored print, valid until the next call; NULL when none is left. */
AA_API const void* CSysLogCompression_GetLog(u32 domain, u32* size);
/* The size of the file that is open, else of the one that the CE is writing, else 0. */
AA_API u32 CSysLogCompression_GetCompressQuota(u32 domain);
/* Both end the reading; the second removes the file too. */
AA_API void CSysLogCompression_DeleteBuffer(u32 domain);
AA_API void CSysLogCompression_DeleteBufferAndFiles(u32 domain);

#endif
