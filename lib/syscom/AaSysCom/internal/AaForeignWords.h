// Reads payloads that every node sends in its own byte order without marking it. A word whose value makes no
// sense shows that the sender has the other byte order.
#pragma once
#include "AaMessage.h"

// True if a 16-bit number in 32 bits has the other byte order: then its bits are all in the upper half.
inline bool aaIsForeignNumber(const AaMessage& message, u32 word)
{
    const TAaSysComNid sender = AaSysComSicadGetNid(message.sender());
    return word != 0 && u16(word) == 0 && sender != AASYSCOM_NODE_LOCAL && sender != AaSysComGetOwnNid();
}
// True if an address on the sender's node has the other byte order.
inline bool aaIsForeignAddress(const AaMessage& message, TAaSysComSicad word)
{
    const TAaSysComNid sender = AaSysComSicadGetNid(message.sender());
    return AaSysComSicadGetNid(word) != sender && AaSysComSicadGetNid(aaSwap(word)) == sender;
}
// Swaps each number that has the other byte order.
template <class... Number>
void aaTurnNumbers(const AaMessage& message, Number&... numbers)
{
    ((numbers = Number(aaIsForeignNumber(message, u32(numbers)) ? aaSwap(u32(numbers)) : u32(numbers))), ...);
}

// Swaps all words of the payload from this offset on.
inline void aaTurnWords(const AaMessage& message, u32 from = 0)
{
    for (u32 at = from; aaFits(message.size(), at, sizeof(u32), 1); at += sizeof(u32))
        aaStore(message.payload() + at, aaSwap(message.as<u32>(at)));
}
template <class... Field>
void aaTurn(Field&... fields)
{
    ((fields = aaSwap(fields)), ...);
}
