/* Zip archives whose members are xz-compressed. */
#ifndef AA_ZIP_CONTAINER_H
#define AA_ZIP_CONTAINER_H

#include "AaBase.h"

/* Archives the files of one directory. 0 when the archive is complete. */
AA_API i32 AaZipContainerCreateArchive(const char* directory, const char* archive);

#endif
