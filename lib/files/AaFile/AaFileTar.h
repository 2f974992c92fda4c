/* Tar archives of files on volumes. */
#ifndef AA_FILE_TAR_H
#define AA_FILE_TAR_H

#include "AaBase.h"

/* Items are stored relative to the base folder when one is given. 0, or -1. */
AA_API i32 AaFileTarItemArray(const char* archivePath, const char* const* itemPaths, u32 itemCount,
                              const char* basePath);

#endif
