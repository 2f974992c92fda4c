/* Zip archives that store their members uncompressed. Files are compressed with xz before they are added. */
#ifndef AA_ZIP_CONTAINER_H
#define AA_ZIP_CONTAINER_H

#include "AaZip.h"

/* Adds a file under the last component of its path. Returns 0 or -1. */
AA_API i32 AaZipContainerAddFileToContainer(zipFile archive, const char* path);
/* Archives the files of one directory, without subdirectories. File F becomes "F.xz", unless it is already
   compressed. Returns 0 if the archive was written. Files that could not be added are left out with a
   warning. */
AA_API i32 AaZipContainerCreateArchive(const char* directory, const char* archive);
/* Appends the members' names to the directory, which therefore must end with "/". Returns 0 or -1. */
AA_API i32 AaZipContainerExtract(const char* archive, const char* directory);

#endif
