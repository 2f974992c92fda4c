/* Memory shared by the processes of a node. The objects of a node are told apart by user id and CE name,
   which a process reads once (QOX_CE_NAME). */
#ifndef AA_SHM_H
#define AA_SHM_H

#include "AaBase.h"

AA_API u32 AaGpuHelpersSharedObjectGetUid(void);
AA_API const char* AaGpuHelpersSharedObjectGetCeName(void); /* never NULL */

/* Life of an object: the owning service removes a stale one, creates it and maps it at CE start; every
   process maps it at its start. */
/* With all its memory. The caller's descriptor, or -1; not mapped. */
AA_API i32 CreateShmObj(const char* name, size_t size);
AA_API void* OpenAndMapShmObj(const char* name, size_t size);
AA_API u32 CheckIfShmObjExist(const char* name);
AA_API char* GetShmObjName(const char* name); /* the full name, to be released with AaMemUnRef */
AA_API u32 UnmapShmObj(void* address, size_t size);
AA_API u32 CleanUpShm(const char* name);

/* System V segments. */
AA_API i32 CreateXsiShmObj(u32 key, size_t size, i32 extraFlags);
AA_API void* OpenAndMapXsiShmObj(u32 key, size_t size, i32 extraFlags);
AA_API u32 UnmapXsiShmObj(void* address);
AA_API u32 CleanUpXsiShm(u32 key);

#endif
