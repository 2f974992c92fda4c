// Runtime files: mapped files in the log folder that keep a log domain's prints over a reset. All their
// blocks are allocated when they are created, so that a full disk cannot kill a process that prints.
#pragma once
#include "Node/Config.h"
#include <string>

// path is a native path. Returns 0 created and mapped, 1 the file exists (and is unchanged), 2 failed.
u32 CSysLogRingBufferLinux_CreateSharedLogFile(const char* path, u32 size, void** address);
// These return MAP_FAILED on failure.
void* CSysLogRingBufferLinux_MapFile(const char* path, u32 size);
void* CSysLogRingBufferLinux_GetMapFile(const char* domainName, const char* logFolder, u32 size);
// Writes the content of a mapped file to the disk.
void CSysLogRingBufferLinux_SyncSharedLogFile(void* address, size_t size);
bool CSysLogRingBufferLinux_FileExist(const char* path);
// True if a file of an earlier run can be read without converting it.
bool CSysLogRingBufferLinux_isUsableWithoutConverting(void* address, u32 size);
// Prepares the log folder and has the earlier run's files archived. Call it once, before any domain is
// registered.
void CSysLogRingBufferLinux_InitSysLog(const char* logFolder, const SAaSysLogConfigParameters* config);
