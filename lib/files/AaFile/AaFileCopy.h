/* Copies files and trees, also between volumes. Links are copied as links, and each copy gets the permissions
   of its source. FIFOs, sockets and devices are not copied. The stored bytes are copied as they are, never
   encrypted or decrypted. Therefore, only files from "/safe/" can be copied to "/safe/"; write other files
   there through a stream. Call AaFileSyncAll afterwards if the copies must survive a power loss. */
#ifndef AA_FILE_COPY_H
#define AA_FILE_COPY_H

#include "AaFile.h"

/* An existing destination is overwritten, unless it is the source itself. The Preserve functions also copy
   owner and group. If only this fails, they return EAaFileRet_AttributeError. */
AA_API EAaFileRet AaFileCopy(const char* source, const char* destination);
AA_API EAaFileRet AaFileCopyPreserve(const char* source, const char* destination);

/* If a file fails, the copy of a tree continues with the next. AaFileCopyDir leaves out links, and entries
   without a portable volume path. The other two can copy them too: AaFileCopyDirExt always,
   AaFileCopyDirPreserve with copyAllItems. */
AA_API EAaFileRet AaFileCopyDir(const char* source, const char* destination);
AA_API EAaFileRet AaFileCopyDirExt(const char* source, const char* destination);
AA_API EAaFileRet AaFileCopyDirPreserve(const char* source, const char* destination, u32 copyAllItems);

/* Copies a file between native paths, with owner, group and permissions. Removes a partial copy. */
AA_API bool AaFileNativeCopy(const char* nativeSource, const char* nativeDestination);

#endif
