// Runtime files: mapped files in the log folder that keep the prints of a log domain over a reset. All their
// blocks are allocated when they are created, so that a full disk cannot kill a process that prints.
#pragma once
#include "Node/Config.h"
#include <string>

// 0 created and mapped, 1 the file exists (nothing is touched), 2 failed. Native path.
u32 CSysLogRingBufferLinux_CreateSharedLogFile(const char* path, u32 size, void** address);
// MAP_FAILED on failure.
void* CSysLogRingBufferLinux_MapFile(const char* path, u32 size);
void* CSysLogRingBufferLinux_GetMapFile(const char* domainName, const char* logFolder, u32 size);
// What a mapped file holds is on the disk afterwards.
void CSysLogRingBufferLinux_SyncSharedLogFile(void* address, size_t size);
bool CSysLogRingBufferLinux_FileExist(const char* path);
// A file of an earlier run can be read as it lies.
bool CSysLogRingBufferLinux_isUsableWithoutConverting(void* address, u32 size);
// Prepares the log folder and has the files of the earlier run archived; once, before any domain is
// registered.
void CSysLogRingBufferLinux_InitSysLog(const char* logFolder, const SAaSysLogConfigParameters* config);
