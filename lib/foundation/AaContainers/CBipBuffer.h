/* Ring buffers that lie completely in the caller's memory. They contain only offsets, so the memory may be
   shared or a mapped file. They have no lock. */
#ifndef CBIP_BUFFER_H
#define CBIP_BUFFER_H

#include "AaBase.h"

/* Byte ring with contiguous reservations. Region A holds the older data; after a wrap, region B holds the
   newer data in front of it. The data area follows the header. */
typedef struct CBipBuffer {
    u32 sizeA;
    u32 startA;
    u32 sizeB;
    u32 startB;
    u32 reserved;
    u32 startReserved;
    u32 dataSize;
} CBipBuffer;
typedef struct SBipBufferStatistics {
    u32 used;
    u32 freeNext;  /* where the next reservation goes */
    u32 freeAfter; /* end of region A while region B exists */
} SBipBufferStatistics;
AA_API i32 CBipBuffer_Construct(void* buffer, u32 total);
AA_API void CBipBuffer_Destroy(void* buffer);
AA_API u8* CBipBuffer_Reserve(void* buffer, u32 size); /* NULL if it does not fit in one piece */
AA_API u8* CBipBuffer_ReserveVariable(void* buffer, u32 max, u32* got);
AA_API void CBipBuffer_Commit(void* buffer, u32 size); /* 0 cancels the reservation */
AA_API u8* CBipBuffer_Get(void* buffer, u32* size);
AA_API void CBipBuffer_Decommit(void* buffer, u32 size);
AA_API u32 CBipBuffer_HowMuchData(const void* buffer);
AA_API void CBipBuffer_GetStatistics(const void* buffer, SBipBufferStatistics* statistics);

/* Ring of records: an 80-byte header, then the data area. A commit or release returns the fill threshold that
   it crossed: 4 for the third, 1 for the second, 2 for the first, 0 for none. */
AA_API i32 CBipoBuffer_Construct(void* ring, u32 total, u32 flag, u32 mode, u32 percent1, u32 percent2,
                                 u32 percent3);
AA_API void CBipoBuffer_Destroy(void* ring);
AA_API u8* CBipoBuffer_PutReserve(void* ring, u32 size);
AA_API u32 CBipoBuffer_PutCommit(void* ring, void* payload); /* 3: damaged, not committed; NULL cancels */
AA_API u8* CBipoBuffer_GetReserve(void* ring, u32* size);    /* the oldest record */
AA_API u32 CBipoBuffer_GetCommit(void* ring, void* payload);
/* Repairs the ring after a writer died in the middle of a call. The ring's owner calls it after recovering a
   dead writer's lock, and when it takes over an existing file. */
AA_API void CBipoBuffer_Recover(void* ring);
/* Checks a header found in existing memory. Returns 0 if it is good, a negative value if it is damaged. */
AA_API i32 CBipoBuffer_Validate(void* ring, u32 total);
AA_API u32 CBipoBuffer_ValidateObject(const void* ring, u32 offset);
/* Read the records without releasing them. */
AA_API u8* CBipoBuffer_GetFirst(void* ring, u32* size);
AA_API u8* CBipoBuffer_GetLast(void* ring, u32* size);
AA_API u8* CBipoBuffer_GetNext(void* ring, u32* size);
AA_API u8* CBipoBuffer_GetPrevious(void* ring, u32* size);
/* Read the records of a ring that may be damaged. */
AA_API u8* CBipoBuffer_GetLastProtected(void* ring, u32* size);
AA_API u8* CBipoBuffer_GetNextProtected(void* ring, u32* size);
AA_API u8* CBipoBuffer_GetPreviousProtected(void* ring, u32* size);

#endif
