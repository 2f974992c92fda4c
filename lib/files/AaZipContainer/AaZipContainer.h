/* Zip archives whose members are stored as they are: what is worth it is xz-compressed beforehand. */
#ifndef AA_ZIP_CONTAINER_H
#define AA_ZIP_CONTAINER_H

#include "AaZip.h"

/* Adds one file under its last name component. 0, or -1. */
AA_API i32 AaZipContainerAddFileToContainer(zipFile archive, const char* path);
/* Archives the files of one directory, F as "F.xz" unless it is compressed already. 0 when the archive was
   written; a file that could not be added is left out with a warning. */
AA_API i32 AaZipContainerCreateArchive(const char* directory, const char* archive);
/* The members' names are appended to the directory, which therefore ends with "/". 0, or -1. */
AA_API i32 AaZipContainerExtract(const char* archive, const char* directory);

#endif
