/* gzip files on volumes, read or written as a stream. Mode "r" or "w" only, with or without "b". One thread
   at a time uses a stream. */
#ifndef AA_FILE_GZ_H
#define AA_FILE_GZ_H

#include "AaBase.h"

typedef struct SAaFileGzStream SAaFileGzStream;

/* NULL on failure. The plain form has 16 KiB buffers. */
AA_API SAaFileGzStream* AaFileGzOpen(const char* path, const char* mode);
AA_API SAaFileGzStream* AaFileGzOpenExt(const char* path, const char* mode, u32 bufferSize);
/* The bytes delivered; 0 at the end of the data or on failure. */
AA_API u32 AaFileGzRead(void* buffer, u32 length, SAaFileGzStream* stream);
/* The length; 0 on failure. */
AA_API u32 AaFileGzWrite(const void* buffer, u32 length, SAaFileGzStream* stream);
/* 0, or -1 when anything written may be lost. The stream is gone either way. */
AA_API i32 AaFileGzClose(SAaFileGzStream* stream);

#endif
