// Reads fields of requests whose sender chooses the byte order.
#pragma once
#include "AaForeignWords.h"

// Returns 0 if the payload is too short.
template <class T = u32>
T aaPayloadWord(const AaMessage& message, u32 offset = 0)
{
    const T word = message.as<T>(offset);
    return AaSysComIsHostAndMsgEndianSame(message.get()) ? word : aaSwap(word);
}
// For numbers below 65536. Also works if the sender marked no byte order.
inline u32 aaPayloadNumber(const AaMessage& message, u32 offset = 0)
{
    const u32 word = aaPayloadWord(message, offset);
    return aaIsForeignNumber(message, word) ? aaSwap(word) : word;
}
