// Fields of a request whose sender chooses the byte order.
#pragma once
#include "AaForeignWords.h"

// Zero where the payload is too short.
template <class T = u32>
T aaPayloadWord(const AaMessage& message, u32 offset = 0)
{
    const T word = message.as<T>(offset);
    return AaSysComIsHostAndMsgEndianSame(message.get()) ? word : aaSwap(word);
}
// The same for a number that never needs more than 16 bits, also when the sender did not choose.
inline u32 aaPayloadNumber(const AaMessage& message, u32 offset = 0)
{
    const u32 word = aaPayloadWord(message, offset);
    return aaIsForeignNumber(message, word) ? aaSwap(word) : word;
}
