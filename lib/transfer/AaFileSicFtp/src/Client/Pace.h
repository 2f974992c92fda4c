// The sizes and pauses of a transfer, read from the tags when it starts.
#pragma once
#include "AaSysTime.h"
#include "Common.h"

namespace sicftp {

class Pace {
public:
    // direction is "Get" or "Put".
    Pace(const char* function, const char* direction, const char* delayTag)
    {
        if (const EAaConfigRet result = AaConfigTagGetU16(delayTag, &delay_))
            print.dbg("%s(): \"%s\" config tag was not read. configTagRet = %u", function, delayTag,
                      u32(result));
        else
            print.dbg("%s(): SicFtp%s delay set to %u", function, direction, delay_);
        print.dbg("%s(): chunksize=%u, blocksize=%u", function, sizes.chunk, sizes.block);
    }
    // Call this after every block but the last.
    void pause() const
    {
        if (delay_)
            AaSysTimeSleep(delay_, EAaSysTimeScale_Milliseconds);
    }

    Sizes sizes = readSizes();

private:
    u16 delay_ = 0;
};

} // namespace sicftp
