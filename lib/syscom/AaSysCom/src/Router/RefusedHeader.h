// The header of refused input, for its drop record.
#pragma once
#include "AaSysComInternal.h"
#include <algorithm>

// Copies the header, as far as it was received, and marks it as a normal message, which owns no payload
// object.
struct RefusedHeader {
    alignas(8) u8 bytes[aaSysComHeaderSize] = {};

    RefusedHeader(const void* received, size_t size)
    {
        if (received)
            std::memcpy(bytes, received, std::min(size, sizeof bytes));
        aaMsg::setMef(bytes, AaSysComMef_Normal);
    }
    void record(TAaSysComCpid dropper, AaSysComDrop reason) const
    {
        AaSysComMsgDropHistoryAddMsg(bytes, dropper, EAaSysComMsgDropHistoryError_System, u32(reason),
                                     0xFFFF);
    }
};
