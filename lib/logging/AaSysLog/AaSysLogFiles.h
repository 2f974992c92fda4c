/* Log files, for programs of the node that put together archives of their own. A container is an archive that
   AaZipOpen has opened. */
#ifndef AA_SYSLOG_FILES_H
#define AA_SYSLOG_FILES_H

#include "AaSysLog.h"
#include "AaZip.h"

/* SYSTEM logs of the last run (1) and of the one before (2). Adding gives the number of files found. */
AA_API u32 AaSysLogSystemPm1AddToContainer(zipFile container);
AA_API u32 AaSysLogSystemPm2AddToContainer(zipFile container);
AA_API bool AaSysLogSystemArePm1FilesAvailable(void);
AA_API bool AaSysLogSystemArePm2FilesAvailable(void);
/* Joins the "systemlog" files of a folder to one "runtime_SYSTEM*.log.xz" for each log, and removes them. */
AA_API void AaSysLogSystemPostmortemHandle(const char* folder);
/* SYSTEM logs of the standby side. Packing them into a new zip gives 0, or 1 when there is no such folder or
   the zip could not be written. */
AA_API bool AaSysLogSystemAreStandbyFilesReady(void);
AA_API u32 AaSysLogSystemStandbyHandle(const char* zipPath);

/* A new zip with one open entry, named as the zip with suffix for its extension; NULL on failure. */
AA_API zipFile CSyslogCompress_zipOpenSingle(const char* path, const char* suffix);

/* A whole file, by its native path, in a buffer that the caller gives to free(); NULL on failure. */
AA_API char* CSysLogRingBufferLinux_ReadFile(const char* path, i32* size);

/* In the CE: 1 once the domain's startup log is closed and compressed. */
AA_API u32 AaSysLogStartupLogReady[AASYSLOG_DOMAIN_COUNT];

#endif
