/* Log files, for programs that make their own archives. A container is an archive opened with AaZipOpen. */
#ifndef AA_SYSLOG_FILES_H
#define AA_SYSLOG_FILES_H

#include "AaSysLog.h"
#include "AaZip.h"

/* SYSTEM logs of the last run (Pm1) and of the run before it (Pm2). The first two return the number of files
   found. */
AA_API u32 AaSysLogSystemPm1AddToContainer(zipFile container);
AA_API u32 AaSysLogSystemPm2AddToContainer(zipFile container);
AA_API bool AaSysLogSystemArePm1FilesAvailable(void);
AA_API bool AaSysLogSystemArePm2FilesAvailable(void);
/* Joins the "systemlog" files of a folder to one "runtime_SYSTEM*.log.xz" for each log, and removes them. */
AA_API void AaSysLogSystemPostmortemHandle(const char* folder);
/* SYSTEM logs of the standby side. AaSysLogSystemStandbyHandle packs them into a new zip. It returns 0, or 1
   when the folder does not exist or the zip could not be written. */
AA_API bool AaSysLogSystemAreStandbyFilesReady(void);
AA_API u32 AaSysLogSystemStandbyHandle(const char* zipPath);

/* Creates a zip with one open entry: its own name, with suffix instead of ".zip". NULL on failure. */
AA_API zipFile CSyslogCompress_zipOpenSingle(const char* path, const char* suffix);

/* Reads a whole file, given by its native path, into a buffer that the caller frees. NULL on failure. */
AA_API char* CSysLogRingBufferLinux_ReadFile(const char* path, i32* size);

/* In the CE: 1 once the domain's startup log is closed and compressed. */
AA_API u32 AaSysLogStartupLogReady[AASYSLOG_DOMAIN_COUNT];

#endif
