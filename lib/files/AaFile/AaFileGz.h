/* Reads and writes gzip files on volumes. The mode is "r" or "w", with or without "b". Only one thread at a
   time may use a stream. */
#ifndef AA_FILE_GZ_H
#define AA_FILE_GZ_H

#include "AaBase.h"

typedef struct SAaFileGzStream SAaFileGzStream;

/* Return NULL on failure. AaFileGzOpen uses buffers of 16 KiB. */
AA_API SAaFileGzStream* AaFileGzOpen(const char* path, const char* mode);
AA_API SAaFileGzStream* AaFileGzOpenExt(const char* path, const char* mode, u32 bufferSize);
/* Returns the number of bytes read, and 0 at the end of the data or on failure. */
AA_API u32 AaFileGzRead(void* buffer, u32 length, SAaFileGzStream* stream);
/* Returns length, or 0 on failure. */
AA_API u32 AaFileGzWrite(const void* buffer, u32 length, SAaFileGzStream* stream);
/* Returns 0, or -1 if written data may be lost. Releases the stream in both cases. */
AA_API i32 AaFileGzClose(SAaFileGzStream* stream);

/* Whole files. Return 0, or -1 and then remove a partial destination. */
AA_API i32 AaFileGzCompress(const char* source, const char* destination);
AA_API i32 AaFileGzCompressExt(const char* source, const char* destination, u32 bufferSize);
AA_API i32 AaFileGzDecompress(const char* source, const char* destination);
AA_API i32 AaFileGzDecompressExt(const char* source, const char* destination, u32 bufferSize);
/* Return 1 if gzip data begins at the start of the file, or at the offset; otherwise 0. */
AA_API u32 AaFileIsGz(const char* path);
AA_API u32 AaFileIsGzOffset(const char* path, u32 offset);

#endif
