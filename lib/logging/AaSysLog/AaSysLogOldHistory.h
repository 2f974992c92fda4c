/* A log domain's history in the form of earlier software versions. The logging service only reads this form,
   after a reset. Only one thread at a time may use a domain. */
#ifndef AA_SYSLOG_OLD_HISTORY_H
#define AA_SYSLOG_OLD_HISTORY_H

#include "AaSysLogHistory.h"

typedef struct CSyslogPrint CSyslogPrint; /* the line formatter, at offset 4 of a domain's SAaSysLogBuffer */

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

/* Makes the files in a folder the history of the storage's domain. 1 when they hold a print. */
AA_API u32 CSysLogCompression_Open_Old(const CSyslogStorage* storage, const char* logFolder);
/* The newest stored print, or NULL. All returned prints are valid until the next call. */
AA_API const void* CSysLogCompression_GetLastLog_Old(u32 domain, u32* size);

/* A domain has one search at a time. Its steps return 1, or 0 when no print is left. line must have room for
   the formatter's print length; length counts the NUL. An earlier version's print is converted in buffer. */
AA_API u32 CSysLogCompression_GetFirsPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line,
                                               u32* length);
AA_API u32 CSysLogCompression_GetLastPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line,
                                               u32* length);
/* Begins a search before the newest lines that fit into limit bytes, and returns their number. With limit
   0xFFFFFFFF, it begins before the oldest line and returns -1. */
AA_API i32 CSysLogCompression_GetPrintCount_Old(const CSyslogStorage* storage, const CSyslogPrint* formatter,
                                                u32 limit, void* buffer, u32 bufferSize);
AA_API u32 CSysLogCompression_GetLog_Old(u32 domain, const void** object, u32* size);
AA_API u32 CSysLogCompression_GetPreviousLog_Old(u32 domain, const void** object, u32* size);
AA_API u32 CSysLogCompression_GetPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line,
                                           u32* length);
AA_API u32 CSysLogCompression_GetPreviousPrint_Old(u32 domain, const CSyslogPrint* formatter, char* line,
                                                   u32* length);
AA_API u32 CSysLogCompression_GetPrintPM_Old(const CSyslogStorage* storage, const CSyslogPrint* formatter,
                                             char* line, u32* length, void* buffer, u32 bufferSize);
AA_API bool CSysLogCompression_EndGetLog_Old(u32 domain);

#endif
