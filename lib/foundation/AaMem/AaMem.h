/* Pooled memory: reference-counted blocks from numbered pools. Pool 0 is the process heap, pools 1 and 2 lie
   in memory shared by all processes of the node. Usable after AaMemEeInit. */
#ifndef AA_MEM_H
#define AA_MEM_H

#include "AaBase.h"

#define AAMEM_POOL_BDM 0u /* "sys.mem.bdm": the process heap */
#define AAMEM_POOL_SDM 1u /* "sys.mem.sdm": 16 MiB shared by the node */
#define AAMEM_POOL_MDM 2u /* "sys.mem.mdm": 1 MiB shared by the node */
#define AAMEM_INVALID_POOL_ID 0xFFFFFFFFu
#define AAMEM_BLOCK_END_MARK 0xB00FCE15u

typedef enum EAaMemRet {
    EAaMemRet_Ok = 0,
    EAaMemRet_NullPointer = 1,
    EAaMemRet_InvalidPool = 2,
    EAaMemRet_InvalidBlock = 4,
    EAaMemRet_InitFailed = 6,
    EAaMemRet_NotSupported = 7,
    EAaMemRet_NameMismatch = 8, /* the pool id is reserved for another name */
    EAaMemRet_NoPoolId = 10
} EAaMemRet;

typedef struct SAaMemBlockHeader SAaMemBlockHeader;
typedef struct SAaMemPrivPoolHndlr SAaMemPrivPoolHndlr;

/* Called when the last reference is dropped, but only if the process that set the destructor drops it. */
typedef void (*TAaMemDestructor)(void* payload, SAaMemBlockHeader* header, SAaMemPrivPoolHndlr* pool);
typedef struct SAaMemObjectClass {
    TAaMemDestructor destructor;
} SAaMemObjectClass;

/* Lies directly before every payload; other processes read it. */
struct SAaMemBlockHeader {
    u32 callerId;
    u32 poolId;
    u32 size; /* as requested by the caller */
    u32 refCount;
    SAaMemObjectClass objectClass;
    u64 reserved; /* 0 after allocation; for use by the allocation listener */
    u32 endMark;
    u32 classPid; /* the process in which objectClass is valid */
};

/* Identifies a block of a shared pool in all processes of the node. */
typedef struct SAaMemBlockObj {
    u32 poolId;
    u32 offset;
} SAaMemBlockObj;

/* Returns NULL on failure. A request for more than 1048536 bytes from pool 1, or 65456 from pool 2, is a
   fatal report. */
AA_API void* AaMemAlloc(u32 poolId, u32 size);
AA_API void* AaMemAllocId(u32 poolId, u32 size, u32 callerId);
/* A full pool is a fatal report. Returns NULL only for size 0 or a pool that is not attached. */
AA_API void* AaMemAllocSafe(u32 poolId, u32 size);
AA_API void* AaMemAllocSafeId(u32 poolId, u32 size, u32 callerId);
AA_API void* AaMemMalloc(u32 size); /* from pool 0 */

AA_API void* AaMemRef(void* payload);
/* Drops one reference of the block at *pointer and sets *pointer to NULL. */
#ifdef __cplusplus
extern "C" __attribute__((visibility("default"))) void AaMemUnRef(void** pointer);
/* AaMemUnRef for a pointer of any type. */
template <class T>
inline void AaMemUnRef(T** pointer)
{
    void* block = pointer != nullptr ? (void*)*pointer : nullptr;
    AaMemUnRef(pointer != nullptr ? &block : nullptr);
    if (pointer != nullptr)
        *pointer = nullptr;
}
#else
AA_API void AaMemUnRef(void** pointer);
#endif

AA_API SAaMemBlockHeader* AaMemBlockBaseGet(void* payload);
AA_API void* AaMemBlockPayloadGet(SAaMemBlockHeader* header);
AA_API u32 AaMemSizeGet(void* payload);
AA_API void AaMemObjectClassSet(void* payload, const SAaMemObjectClass* objectClass);
AA_API SAaMemObjectClass* AaMemObjectClassGet(void* payload);
AA_API EAaMemRet AaMemBlockAddr2Obj(void* payload, SAaMemBlockObj* object);
AA_API EAaMemRet AaMemBlockObj2Addr(SAaMemBlockObj* object, void** payload);

typedef struct SAaMemPoolInfo {
    u32 mode;
    u32 kind;
    u32 poolId;
    u64 currentSize;
    u64 maximumSize;
    u64 allocations;
    u64 used;
    u64 biggestBlock;
    u64 biggestFree;
    u64 requested;
    u64 peakUsed;
    char name[64];
} SAaMemPoolInfo;

/* The operations of a pool. Operations from info on may be NULL. */
typedef struct SAaMemPoolHandler {
    u32 mode; /* 0: use safe allocations */
    u32 kind;
    void* (*unsafeAlloc)(void* opaque, u32 totalSize, u32 callerId); /* a block with its header, or NULL */
    void* (*safeAlloc)(void* opaque, u32 totalSize, u32 callerId);   /* makes a fatal report on failure */
    void (*free)(SAaMemBlockHeader** header);
    u32 (*info)(void* opaque, SAaMemPoolInfo* info);
    u32 (*validityCheck)(void* opaque, SAaMemBlockHeader* header); /* 0 valid, 4 invalid */
    u32 (*addr2obj)(void* opaque, SAaMemBlockHeader* header, SAaMemBlockObj* object);
    u32 (*obj2addr)(void* opaque, SAaMemBlockObj* object, SAaMemBlockHeader** header);
    void (*lock)(void* opaque);
    void (*unlock)(void* opaque);
    void* opaque;
} SAaMemPoolHandler;

/* A pool as seen by this process. */
struct SAaMemPrivPoolHndlr {
    SAaMemPoolHandler handler;
    u32 poolId;
    char name[64];
    u32 attachCount;
};

/* *poolId is the requested id, and afterwards the assigned one. 0, or 0xFFFF in the lower half, requests any
   id: the same one for a name that is attached already. 0xFFFE in the lower half requests id 0. */
AA_API EAaMemRet AaMemPoolAttach(u32* poolId, const char* name, const SAaMemPoolHandler* handler);
AA_API EAaMemRet AaMemPoolDetach(u32 poolId);
AA_API EAaMemRet AaMemPoolInfoGet(u32 poolId, SAaMemPoolInfo* info);
AA_API void* AaMemPoolOpaqueGet(SAaMemBlockHeader* header);

typedef enum EAaMemEvent {
    EAaMemEvent_Alloc = 0,
    EAaMemEvent_UnRef = 1, /* references are left */
    EAaMemEvent_Ref = 2,
    EAaMemEvent_PoolAttach = 3,
    EAaMemEvent_PoolDetach = 4,
    EAaMemEvent_Free = 5, /* a non-zero result keeps the block out of its pool; AaMemUnRef returns it later */
    EAaMemEvent_NbrOf = 6
} EAaMemEvent;
typedef struct SAaMemEvent {
    u32 event;
    const char* file; /* unused */
    u32 line;
    SAaMemBlockHeader* header; /* NULL for pool events */
    SAaMemPrivPoolHndlr* pool;
} SAaMemEvent;
/* After the event, the listener gets (header, pool, file, line), or for pool events (pool, file, line). */
typedef i32 (*TAaMemEventListener)(const SAaMemEvent* event, ...);
/* Returns the previous listener. */
AA_API TAaMemEventListener AaMemEventListenerSet(u32 event, TAaMemEventListener listener);
AA_API i32 AaMemBlockEventHandle(u32 event, SAaMemBlockHeader* header, SAaMemPrivPoolHndlr* pool,
                                 const char* file, u32 line);
AA_API i32 AaMemPoolEventHandle(u32 event, SAaMemPrivPoolHndlr* pool, const char* file, u32 line);

/* Start and stop: the Ce functions once per node, the Ee functions once per process. */
AA_API u32 AaMemCeInit(void);
AA_API u32 AaMemCeUninit(void);
AA_API u32 AaMemEeInit(void);
AA_API u32 AaMemEeUninit(void);

#endif
