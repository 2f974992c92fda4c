/* Reads and writes xz files on volumes. The mode is "r" or "w", with or without "b". Only one thread at a
   time may use a stream. A truncated file is read or decompressed up to the cut without an error; only the
   log reports it. */
#ifndef AA_FILE_XZ_H
#define AA_FILE_XZ_H

#include "AaBase.h"

typedef struct SAaFileXzStream TAaXzFile;

/* Return NULL on failure. AaFileXzOpen uses a buffer of 16 KiB and preset 6; presets are 0 to 9. */
AA_API TAaXzFile* AaFileXzOpen(const char* path, const char* mode);
AA_API TAaXzFile* AaFileXzOpenExt(const char* path, const char* mode, u32 bufferSize, u32 preset);
/* Returns the number of bytes read, and 0 at the end of the data or on failure. */
AA_API u32 AaFileXzRead(void* buffer, u32 length, TAaXzFile* stream);
/* Returns length, or 0 on failure. */
AA_API u32 AaFileXzWrite(const void* buffer, u32 length, TAaXzFile* stream);
/* Returns 0, or -1 if written data may be lost. Releases the stream in both cases. */
AA_API i32 AaFileXzClose(TAaXzFile* stream);

/* Whole files. Return 0, or -1 and then remove a partial destination. */
AA_API i32 AaFileXzCompress(const char* source, const char* destination);
AA_API i32 AaFileXzCompressExt(const char* source, const char* destination, u32 bufferSize, u32 preset);
AA_API i32 AaFileXzDecompress(const char* source, const char* destination);
AA_API i32 AaFileXzDecompressExt(const char* source, const char* destination, u32 bufferSize);
/* Returns 1 if the file begins with an xz header; otherwise 0. */
AA_API u32 AaFileIsXz(const char* path);
/* Compresses each file F below the directory into "F.xz", unless F is already compressed or "F.xz" exists. If
   removeSources is 1, F is then removed. Returns 0, or -1 if any file failed. */
AA_API i32 AaFileCompressListedFiles(const char* directory, u32 removeSources);

#endif
