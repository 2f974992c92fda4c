/* Memory shared by the processes of a node. The names of the objects contain the user id and the node's name,
   which a process reads once (QOX_CE_NAME). */
#ifndef AA_SHM_H
#define AA_SHM_H

#include "AaBase.h"

AA_API u32 AaGpuHelpersSharedObjectGetUid(void);
AA_API const char* AaGpuHelpersSharedObjectGetCeName(void); /* never NULL */

/* When the CE starts, the service that owns an object calls CleanUpShm, CreateShmObj and OpenAndMapShmObj.
   Every other process calls OpenAndMapShmObj at its own start. */

/* Allocates all of the object's memory. Returns a descriptor that the caller owns, or -1. Does not map the
   object. */
AA_API i32 CreateShmObj(const char* name, size_t size);
AA_API void* OpenAndMapShmObj(const char* name, size_t size);
AA_API u32 CheckIfShmObjExist(const char* name);
AA_API char* GetShmObjName(const char* name); /* the full name; release with AaMemUnRef */
AA_API u32 UnmapShmObj(void* address, size_t size);
AA_API u32 CleanUpShm(const char* name);

/* System V segments. */
AA_API i32 CreateXsiShmObj(u32 key, size_t size, i32 extraFlags);
AA_API void* OpenAndMapXsiShmObj(u32 key, size_t size, i32 extraFlags);
AA_API u32 UnmapXsiShmObj(void* address);
AA_API u32 CleanUpXsiShm(u32 key);

#endif
