/* Tar archives of files on volumes. The system's tar program makes and unpacks them. Each call waits for the
   end of this program and returns 0, or -1. After a failure, the files that were already written stay.
   Call AaFileSyncAll (AaFile.h) afterwards if the files must survive a power loss. */
#ifndef AA_FILE_TAR_H
#define AA_FILE_TAR_H

#include "AaBase.h"

/* Items are files or directories. The archive stores items below the base folder relative to it, and others
   with their native paths. The base folder may be NULL. */
AA_API i32 AaFileTarItemArray(const char* archivePath, const char* const* itemPaths, u32 itemCount,
                              const char* basePath);
AA_API i32 AaFileTarGzipItemArray(const char* archivePath, const char* const* itemPaths, u32 itemCount,
                                  const char* basePath);
AA_API i32 AaFileTarItem(const char* archivePath, const char* itemPath, const char* basePath);
AA_API i32 AaFileTarGzipItem(const char* archivePath, const char* itemPath, const char* basePath);

/* Unpack into an existing directory, or into the native root directory for NULL. A directory that contains
   links needs GNU tar. If a member would leave the directory through a link that came with an archive,
   nothing is unpacked. */
AA_API i32 AaFileTarExtract(const char* archivePath, const char* destinationPath);
AA_API i32 AaFileTarGzipExtract(const char* archivePath, const char* destinationPath);
/* Unpack an archive that begins at the offset and ends with the file. */
AA_API i32 AaFileTarExtractOffset(const char* filePath, const char* destinationPath, u32 offset);
AA_API i32 AaFileTarGzipExtractOffset(const char* filePath, const char* destinationPath, u32 offset);

#endif
