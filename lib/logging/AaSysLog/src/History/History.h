// The compressed history of a log domain: prints taken out of the storage go on living there.
#pragma once
#include "Storage/CSyslogStorage.h"

bool CSysLogCompression_IsCompressionEnabled();
void CSysLogCompression_CreateBuffer(const CSyslogStorage* storage);
bool CSysLogCompression_IsComperessionContainerRegister(u32 domain);
// Called by the consumer while it holds the domain, before the object is removed.
void CSysLogCompression_AddLog(u32 domain, const void* object, u32 size);
bool CSysLogCompression_Open(const CSyslogStorage* storage, const char* logFolder);
const void* CSysLogCompression_GetLog(u32 domain, u32* size); // newest first
u32 CSysLogCompression_GetCompressQuota(u32 domain);
void CSysLogCompression_DeleteBuffer(u32 domain);
void CSysLogCompression_DeleteBufferAndFiles(u32 domain);
