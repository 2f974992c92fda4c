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

/* Whole files. 0, or -1; a destination that was begun is then removed. */
AA_API i32 AaFileGzCompress(const char* source, const char* destination);
AA_API i32 AaFileGzCompressExt(const char* source, const char* destination, u32 bufferSize);
AA_API i32 AaFileGzDecompress(const char* source, const char* destination);
AA_API i32 AaFileGzDecompressExt(const char* source, const char* destination, u32 bufferSize);
/* 1 when gzip data begins at the start of the file, or at the offset; else 0. */
AA_API u32 AaFileIsGz(const char* path);
AA_API u32 AaFileIsGzOffset(const char* path, u32 offset);

#endif
