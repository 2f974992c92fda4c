// Log files that are made on request or kept over a restart: runtime log, SYSTEM logs, archives of earlier
// runs, files for snapshots.
#pragma once
#include "Node/Config.h"
#include "AaSysLogMsg.h"
#include "AaTrbl.h"

struct CSyslogService;
struct ZipArchive;

// Runtime log. The service EU hands over AASYSLOG_RUNTIME_LOG_REQ_MSG; the answer comes from a thread of its
// own.
void aaSyslogRuntimeLogRequest(CSyslogService* service, void* message);
bool aaSyslogRuntimeLogActive();

// SYSTEM logs of the features.
i32 aaSyslogSystemActivate(); // 1 the general SYSTEM log is on
u32 aaSyslogSystemActivateFeature(u32 featureId, u32 logSize, u32 logCount,
                                  const char* fileName);             // status of 0x1401
void aaSyslogSystemWrite(u32 featureId, const char* text, u32 size); // size counts the NUL
void aaSyslogSystemTimeout(u32 key);
void aaSyslogSystemPrintDevices();
void aaSyslogSystemShutdown();

// Archives of the runs before this one, started when the log folder is prepared.
i32 handlePostmortemsInit(const SAaSysLogConfigParameters* config, const char* logFolder);
void handlePostmortemsProcess();
void handleSystemPostmortemsProcess();
void handlePostmortemBackupFiles(const char* logFolder);
void handlePostmortemsCleanup();

// A startup log that has its size is compressed in the background. 0 started, -1 failed.
i32 CSyslogCompress_CompressFile(const char* destination, const char* source, u32 domain);

// Files offered to troubleshooting snapshots.
void AaSysLogTroubleRegisterRuntimeLog(CSyslogService* service);
void AaSysLogTroubleRegisterStartupLog(CSyslogService* service);
