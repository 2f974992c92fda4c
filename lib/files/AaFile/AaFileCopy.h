/* Copies of files and trees, on one volume or between two. The stored bytes are copied as they are, links as
   links, and each copy gets the permissions of its source. FIFOs, sockets and devices are not copied.
   Nothing is encrypted or decrypted: "/safe/" takes only files that have come from there; write others to it
   through a stream. */
#ifndef AA_FILE_COPY_H
#define AA_FILE_COPY_H

#include "AaFile.h"

/* An existing destination is overwritten, unless it is the source itself. The Preserve forms also hand on
   owner and group; EAaFileRet_AttributeError tells that only this failed. */
AA_API EAaFileRet AaFileCopy(const char* source, const char* destination);
AA_API EAaFileRet AaFileCopyPreserve(const char* source, const char* destination);

/* A tree copy goes on after a file that failed. The plain form leaves out links and whatever has no portable
   volume path; the Ext form, and copyAllItems, take them too. */
AA_API EAaFileRet AaFileCopyDir(const char* source, const char* destination);
AA_API EAaFileRet AaFileCopyDirExt(const char* source, const char* destination);
AA_API EAaFileRet AaFileCopyDirPreserve(const char* source, const char* destination, u32 copyAllItems);

/* Between native paths, with owner, group and permissions. No partial copy is left behind. */
AA_API bool AaFileNativeCopy(const char* nativeSource, const char* nativeDestination);

#endif
