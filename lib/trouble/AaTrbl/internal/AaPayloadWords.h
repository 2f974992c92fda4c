// Fields of a request whose sender chooses the byte order.
#pragma once
#include "AaMessage.h"

// Zero where the payload is too short.
template <class T = u32>
T aaPayloadWord(const AaMessage& message, u32 offset = 0)
{
    const T word = message.as<T>(offset);
    return AaSysComIsHostAndMsgEndianSame(message.get()) ? word : aaSwap(word);
}
