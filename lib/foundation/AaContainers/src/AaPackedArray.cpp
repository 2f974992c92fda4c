// Item i starts at bit p = bits * (i - 1), counted from the end of the byte array: its low bits lie in byte
// size - 1 - p / 8, the rest in the byte before.
#include "AaBitset.h"
#include "AaSeverity.h"
#include "AaSysTime.h"

#include <bit>
#include <cstdlib>
#include <initializer_list>

AaPackedArray* AaPackedArrayInit(u32 states, u32 items)
{
    if (states == 0 || states > 127) {
        AaSysLogPrint(Err, "Invalid state given to AaPackedArrayInit()");
        return nullptr;
    }
    if (items == 0) {
        AaSysLogPrint(Err, "invalid amount of items in AaPackedArrayInit()");
        return nullptr;
    }
    auto* array = static_cast<AaPackedArray*>(malloc(sizeof(AaPackedArray)));
    if (array == nullptr) {
        AaSysLogPrint(Err, "Malloc FAILED at AaPackedArrayInit(), out of mem?");
        return nullptr;
    }
    const u32 bits = states > 2 ? u32(std::bit_width(states - 1)) : 1;
    const u64 size = (u64(bits) * items + 7) / 8;
    *array = AaPackedArray{bits, items, size, static_cast<u8*>(calloc(size, 1)), u8(states), 0};
    if (array->bytes == nullptr) {
        AaSysLogPrint(Err, "Calloc FAILED at AaPackedArrayInit(), out of mem?");
        free(array);
        return nullptr;
    }
    return array;
}

namespace {
// The one or two bytes that contain an item, handled as one word.
struct Place {
    u8* low;
    u8* high; // nullptr at the beginning of the array
    u32 shift;

    Place(const AaPackedArray* array, u32 item)
    {
        const u64 position = u64(array->bitsPerItem) * (item - 1);
        low = array->bytes + (array->size - 1 - position / 8);
        high = low > array->bytes ? low - 1 : nullptr;
        shift = position % 8;
    }
    u32 load() const { return *low | (high != nullptr ? u32(*high) << 8 : 0); }
    void store(u32 word) const
    {
        *low = u8(word);
        if (high != nullptr)
            *high = u8(word >> 8);
    }
};
} // namespace

i32 AaPackedArraySetState(AaPackedArray* array, u32 item, u8 state)
{
    if (array == nullptr || item == 0 || item > array->items || state >= array->states) {
        AaSysLogPrint(Err, "invalid param given to AaPackedArraySetState()");
        return -1;
    }
    const Place place(array, item);
    const u32 mask = (1u << array->bitsPerItem) - 1;
    place.store((place.load() & ~(mask << place.shift)) | u32(state) << place.shift);
    return 0;
}

u8 AaPackedArrayGetState(const AaPackedArray* array, u32 item)
{
    if (array == nullptr || item == 0 || item > array->items) {
        AaSysLogPrint(Err, "invalid param given to AaPackedArrayGetState()");
        return 255;
    }
    const Place place(array, item);
    return u8(place.load() >> place.shift & ((1u << array->bitsPerItem) - 1));
}

void AaPackedArrayDestroy(AaPackedArray** array)
{
    if (array == nullptr || *array == nullptr) {
        AaSysLogPrint(Err, "NULL ptr in AaPackedArrayDestroy()");
        return;
    }
    free((*array)->bytes);
    free(*array);
    *array = nullptr;
}

static void pause(u32 seconds)
{
    AaSysTimeSleep(seconds, EAaSysTimeScale_Seconds);
}

static void printMap(const AaPackedArray* array)
{
    AaSysLogPrint(Dbg, "%u items of %u bits, %u states, %llu bytes", array->items, array->bitsPerItem,
                  array->states, static_cast<unsigned long long>(array->size));
    AaSysLogPrintHD(Dbg, array->bytes, u32(array->size), "bitmap");
}

// The pauses let a person follow the log.
void MVaBitmapTest(void)
{
    constexpr u32 itemCount = 22;
    for (u32 states : {2, 4, 8, 16, 32, 64}) {
        AaSysLogPrint(Dbg, "Creating %u state bitmap with %u items", states, itemCount);
        AaPackedArray* array = AaPackedArrayInit(states, itemCount);
        pause(1);
        if (array == nullptr)
            continue;
        for (u32 item = 1; item <= itemCount; ++item)
            AaSysLogPrint(Dbg, "item %u: %u", item, AaPackedArrayGetState(array, item));
        pause(1);
        u32 last = 0;
        for (u32 value : {1, 2, 3, 5, 9, 17, 33}) {
            if (value >= states)
                break;
            last = value;
            for (u32 item = 1; item <= itemCount; ++item)
                AaPackedArraySetState(array, item, u8(value));
        }
        pause(1);
        for (u32 item = 1; item <= itemCount; ++item) {
            const u32 found = AaPackedArrayGetState(array, item);
            if (found != last)
                AaSysLogPrint(Dbg, "OhNo! read and written states differ for item %u. Read 0x%x, exp 0x%x",
                              item, found, last);
        }
        pause(5);
        printMap(array);
        AaPackedArrayDestroy(&array);
        pause(10);
    }
    pause(30);
    AaSysLogPrint(Dbg, "Ending bitmaptest");
}
