#include "AaBitset.h"

#include <cstdlib>
#include <utility>

#define BITS4(op, i) op(1ull << (i)), op(1ull << ((i) + 1)), op(1ull << ((i) + 2)), op(1ull << ((i) + 3))
#define BITS16(op, i) BITS4(op, i), BITS4(op, (i) + 4), BITS4(op, (i) + 8), BITS4(op, (i) + 12)
#define BITS64(op) BITS16(op, 0), BITS16(op, 16), BITS16(op, 32), BITS16(op, 48)

const u64 AABITSET_ONEMASK64[64] = {BITS64(+)};
const u64 AABITSET_ZEROMASK64[64] = {BITS64(~)};

AaBitset* AaBitsetInit(u32 bits)
{
    auto* set = bits != 0 ? static_cast<AaBitset*>(calloc(1, sizeof(AaBitset))) : nullptr;
    if (set == nullptr)
        return nullptr;
    *set = AaBitset{bits,
                    6,
                    63,
                    AABITSET_ONEMASK64,
                    AABITSET_ZEROMASK64,
                    static_cast<u64*>(calloc(bits / 64 + 1, sizeof(u64)))};
    if (set->words == nullptr)
        free(std::exchange(set, nullptr));
    return set;
}

void AaBitsetUninit(AaBitset** set)
{
    if (set == nullptr || *set == nullptr)
        return;
    free((*set)->words);
    free(*set);
    *set = nullptr;
}

i32 AaBitsetSet(AaBitset* set, u32 bit)
{
    if (bit >= set->bits)
        return -1;
    set->words[bit >> set->wordShift] |= set->oneMask[bit & set->indexMask];
    return 0;
}

i32 AaBitsetUnSet(AaBitset* set, u32 bit)
{
    if (bit >= set->bits)
        return -1;
    set->words[bit >> set->wordShift] &= set->zeroMask[bit & set->indexMask];
    return 0;
}

u64 AaBitsetGet(const AaBitset* set, u32 bit)
{
    return bit < set->bits ? set->words[bit >> set->wordShift] & set->oneMask[bit & set->indexMask]
                           : 0xFFFFFFFF;
}
