/* xz files on volumes, read or written as a stream. Mode "r" or "w" only, with or without "b". One thread at
   a time uses a stream. */
#ifndef AA_FILE_XZ_H
#define AA_FILE_XZ_H

#include "AaBase.h"

typedef struct SAaFileXzStream TAaXzFile;

/* NULL on failure. The plain form has a 16 KiB buffer and preset 6; presets are 0 to 9. */
AA_API TAaXzFile* AaFileXzOpen(const char* path, const char* mode);
AA_API TAaXzFile* AaFileXzOpenExt(const char* path, const char* mode, u32 bufferSize, u32 preset);
/* The bytes delivered; 0 at the end of the data or on failure. */
AA_API u32 AaFileXzRead(void* buffer, u32 length, TAaXzFile* stream);
/* The length; 0 on failure. */
AA_API u32 AaFileXzWrite(const void* buffer, u32 length, TAaXzFile* stream);
/* 0, or -1 when anything written may be lost. The stream is gone either way. */
AA_API i32 AaFileXzClose(TAaXzFile* stream);

/* Whole files. 0, or -1; a destination that was begun is then removed. */
AA_API i32 AaFileXzCompress(const char* source, const char* destination);
AA_API i32 AaFileXzCompressExt(const char* source, const char* destination, u32 bufferSize, u32 preset);
AA_API i32 AaFileXzDecompress(const char* source, const char* destination);
AA_API i32 AaFileXzDecompressExt(const char* source, const char* destination, u32 bufferSize);
/* 1 when the file begins as an xz file does; else 0. */
AA_API u32 AaFileIsXz(const char* path);
/* Compresses each file F below the directory into "F.xz", unless F is compressed or "F.xz" exists. With
   removeSources 1, F is removed afterwards. 0, or -1 when any file failed. */
AA_API i32 AaFileCompressListedFiles(const char* directory, u32 removeSources);

#endif
