/* Writes a log domain's history in the form that earlier versions of the software read. The logging service
   itself only reads that form, after a reset. One thread at a time uses a domain. */
#ifndef AA_SYSLOG_OLD_HISTORY_H
#define AA_SYSLOG_OLD_HISTORY_H

#include "AaSysLog.h"

typedef struct CSyslogStorage CSyslogStorage; /* lies at offset 32 of a domain's SAaSysLogBuffer */

AA_API bool CSysLogCompression_IsComperessionTagSet_Old(void);
AA_API void CSysLogCompression_CreateBuffer_Old(const CSyslogStorage* storage);
AA_API bool CSysLogCompression_IsComperessionContainerRegister_Old(u32 domain);
/* 1 when the stored print was added. */
AA_API u32 CSysLogCompression_AddLog_Old(u32 domain, const void* object, u32 size);
AA_API u32 CSysLogCompression_GetCompressQuota_Old(u32 domain);
/* 1 when no file of the domain's history is left. */
AA_API u32 CSysLogCompression_DeleteBufferAndFiles_Old(u32 domain);
/* Moves the files of the domain's history into "pm_<name>_CB_CC.tar" in the log folder. */
AA_API void CSysLogCompression_CompressCorruptedFiles_Old(const CSyslogStorage* storage);

#endif
