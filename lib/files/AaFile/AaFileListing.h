/* The contents of a directory as text, for people to read. */
#ifndef AA_FILE_LISTING_H
#define AA_FILE_LISTING_H

#include "AaBase.h"

#define AAFILE_LIST_SHORT 0 /* names */
#define AAFILE_LIST_LONG 1  /* type, permissions, links, owner, group, size, time and name */

/* Writes the listing into a file that is opened with the mode ("w" or "a"). Returns 0 or -1. */
AA_API int AaFileListDirToFile(const char* directory, const char* file, const char* mode, u32 format,
                               u32 recursive);

#endif
