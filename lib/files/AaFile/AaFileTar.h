/* Tar archives of files on volumes, made and unpacked by the system's tar program. Each call waits for it and
   returns 0, or -1; what a failed run has written stays. */
#ifndef AA_FILE_TAR_H
#define AA_FILE_TAR_H

#include "AaBase.h"

/* Items are files or directories. Those below the base folder, which may be NULL, are stored relative to it,
   the others under their native paths. */
AA_API i32 AaFileTarItemArray(const char* archivePath, const char* const* itemPaths, u32 itemCount,
                              const char* basePath);
AA_API i32 AaFileTarGzipItemArray(const char* archivePath, const char* const* itemPaths, u32 itemCount,
                                  const char* basePath);
AA_API i32 AaFileTarItem(const char* archivePath, const char* itemPath, const char* basePath);
AA_API i32 AaFileTarGzipItem(const char* archivePath, const char* itemPath, const char* basePath);

/* Into an existing directory; NULL is the native root directory. */
AA_API i32 AaFileTarExtract(const char* archivePath, const char* destinationPath);
AA_API i32 AaFileTarGzipExtract(const char* archivePath, const char* destinationPath);
/* The archive occupies the file from the offset to its end. */
AA_API i32 AaFileTarExtractOffset(const char* filePath, const char* destinationPath, u32 offset);
AA_API i32 AaFileTarGzipExtractOffset(const char* filePath, const char* destinationPath, u32 offset);

#endif
