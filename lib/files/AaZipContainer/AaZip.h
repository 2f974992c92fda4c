/* Writes zip archives on volumes. The results are those of minizip; 0 is success. Only one thread at a time
   may use an archive.

   Call AaZipOpen, then for each member AaZipOpenNewFileInZip, AaZipWrite and AaZipCloseFileInZip, at last
   AaZipClose. */
#ifndef AA_ZIP_H
#define AA_ZIP_H

#include "AaBase.h"

/* The types of minizip. Only programs that use minizip themselves need its headers. */
typedef void* zipFile;
struct zlib_filefunc_def_s;

#define AAZIP_CREATE 0
#define AAZIP_CREATE_AFTER 1 /* after the content of an existing file */
#define AAZIP_ADD 2          /* to an existing archive */

#define AAZIP_STORED 0
#define AAZIP_DEFLATED 8

/* Returns NULL on failure. */
AA_API zipFile AaZipOpen(const char* path, int append);
AA_API int AaZipOpenNewFileInZip(zipFile archive, const char* name, int method, int level);
AA_API int AaZipWrite(zipFile archive, const void* buffer, u32 length);
AA_API int AaZipCloseFileInZip(zipFile archive);
AA_API int AaZipClose(zipFile archive);

/* Callbacks with which minizip reads and writes volume paths. */
AA_API void AaZipFillAaFileFunction(struct zlib_filefunc_def_s* callbacks);
/* Callbacks with which minizip reads and writes a region of memory. Its "file name" is "%p+%zu" of address
   and size. */
AA_API void AaZipFillMemoryFunction(struct zlib_filefunc_def_s* callbacks);

#endif
