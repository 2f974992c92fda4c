/*
 * Keeps a running Adler-32 or CRC-32 in one allocated word and reaches it through the function
 * table in the record. Init fills the table and stores zlib's start value; each update folds more
 * data into the word, so a sum can be fed in pieces. Init has to come first, because the general
 * functions call through the table.
 */
#include "AaGpuChecksums.h"
#include "AaMem.h"

#include <zlib.h>

u32 AaGpuChecksumsUpdate(AaGpuChecksums* record, const void* data, u32 length)
{
    return record != nullptr ? record->update(&record->state, data, length) : 1;
}

u32 AaGpuChecksumsValueGet(AaGpuChecksums* record)
{
    // 0 is also the CRC-32 of no data, so this result alone does not show an error.
    return record != nullptr ? record->valueGet(&record->state) : 0;
}

u32 AaGpuChecksumsUninit(AaGpuChecksums* record)
{
    return record != nullptr ? record->uninit(&record->state) : 1;
}

static u32 init(AaGpuChecksums* record, const AaGpuChecksums& operations, u32 first)
{
    if (record == nullptr)
        return 1;
    *record = operations;
    record->state = static_cast<u32*>(AaMemAlloc(AAMEM_POOL_BDM, sizeof(u32)));
    // The table is already in place with a NULL state, so a later update returns 1 and the value
    // reads as 0.
    if (record->state == nullptr)
        return 3;
    *record->state = first;
    return 0;
}

static u32 update(u32** state, const void* data, u32 length, uLong (*sum)(uLong, const Bytef*, uInt))
{
    if (state == nullptr || *state == nullptr)
        return 1;
    // For NULL data zlib would return its start value and lose the sum.
    if (data != nullptr)
        **state = u32(sum(**state, static_cast<const Bytef*>(data), length));
    return 0;
}

u32 AaGpuAdler32Init(AaGpuChecksums* record)
{
    // For NULL data zlib returns its start value: 1 for Adler-32, 0 for CRC-32.
    return init(record, {AaGpuAdler32Uninit, AaGpuAdler32Update, AaGpuAdler32ValueGet, nullptr},
                u32(adler32(0, nullptr, 0)));
}

u32 AaGpuAdler32Update(u32** state, const void* data, u32 length)
{
    return update(state, data, length, adler32);
}

u32 AaGpuAdler32ValueGet(u32** state)
{
    return state != nullptr && *state != nullptr ? **state : 0;
}

u32 AaGpuAdler32Uninit(u32** state)
{
    if (state == nullptr)
        return 1;
    // This also sets the record's pointer to NULL, which the other functions test for.
    AaMemUnRef(state);
    return 0;
}

u32 AaGpuCrc32Init(AaGpuChecksums* record)
{
    return init(record, {AaGpuCrc32Uninit, AaGpuCrc32Update, AaGpuCrc32ValueGet, nullptr},
                u32(crc32(0, nullptr, 0)));
}

u32 AaGpuCrc32Update(u32** state, const void* data, u32 length)
{
    return update(state, data, length, crc32);
}

u32 AaGpuCrc32ValueGet(u32** state)
{
    return AaGpuAdler32ValueGet(state);
}

u32 AaGpuCrc32Uninit(u32** state)
{
    return AaGpuAdler32Uninit(state);
}
