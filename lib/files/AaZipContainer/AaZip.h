/* Writing zip archives on volumes. Results are minizip's: 0 is success. One thread at a time uses an archive.

   AaZipOpen; for each member AaZipOpenNewFileInZip, AaZipWrite, AaZipCloseFileInZip; AaZipClose. */
#ifndef AA_ZIP_H
#define AA_ZIP_H

#include "AaBase.h"

/* As minizip declares them; only a caller that uses minizip itself needs its headers. */
typedef void* zipFile;
struct zlib_filefunc_def_s;

#define AAZIP_CREATE 0
#define AAZIP_CREATE_AFTER 1 /* behind what the file holds */
#define AAZIP_ADD 2          /* to an existing archive */

#define AAZIP_STORED 0
#define AAZIP_DEFLATED 8

/* NULL on failure. */
AA_API zipFile AaZipOpen(const char* path, int append);
AA_API int AaZipOpenNewFileInZip(zipFile archive, const char* name, int method, int level);
AA_API int AaZipWrite(zipFile archive, const void* buffer, u32 length);
AA_API int AaZipCloseFileInZip(zipFile archive);
AA_API int AaZipClose(zipFile archive);

/* Callbacks that let minizip work on volume paths. */
AA_API void AaZipFillAaFileFunction(struct zlib_filefunc_def_s* callbacks);
/* Callbacks that let it work in a region of memory, whose "file name" is "%p+%zu" of address and size. */
AA_API void AaZipFillMemoryFunction(struct zlib_filefunc_def_s* callbacks);

#endif
