// Payloads that every node sends in its own byte order and without a mark. Where a node of the other order
// may be the sender, a word tells it that cannot be meant as it reads.
#pragma once
#include "AaMessage.h"

// For a number that never needs more than 16 bits: in the wrong order it has all its bits in the upper half.
inline bool aaIsForeignNumber(const AaMessage& message, u32 word)
{
    const TAaSysComNid sender = AaSysComSicadGetNid(message.sender());
    return word != 0 && u16(word) == 0 && sender != AASYSCOM_NODE_LOCAL && sender != AaSysComGetOwnNid();
}
// For an address on the sender's node.
inline bool aaIsForeignAddress(const AaMessage& message, TAaSysComSicad word)
{
    const TAaSysComNid sender = AaSysComSicadGetNid(message.sender());
    return AaSysComSicadGetNid(word) != sender && AaSysComSicadGetNid(aaSwap(word)) == sender;
}
// Turns the numbers that came in the other order; each is judged by itself.
template <class... Number>
void aaTurnNumbers(const AaMessage& message, Number&... numbers)
{
    ((numbers = Number(aaIsForeignNumber(message, u32(numbers)) ? aaSwap(u32(numbers)) : u32(numbers))), ...);
}

// Of a payload that holds nothing but words from there on.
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
