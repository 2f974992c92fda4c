// Channel numbers: frequency = number x 200 kHz + the offset of the number's range.
#include "AaWcdma.h"

namespace {

constexpr i32 raster = 200;

// Both ends belong to the range. An absent range is all zeros, and since channel 0 is refused, it
// holds nothing.
struct Range {
    // In kHz. Channel 12 with offset 1850100 gives 12 x 200 + 1850100 = 1852500.
    i32 offset;
    u32 first, last; // 0: the band has no such range
    bool holds(u32 channel) const { return channel != 0 && channel >= first && channel <= last; }
};
struct Link {
    Range general, additional; // additional channels are shifted by half a raster step
};
struct Band {
    i32 number;
    // In kHz, and negative where the downlink lies below the uplink, as in bands 13, 14 and 20.
    i32 spacing; // downlink minus uplink
    Link uplink, downlink;
};
using Direction = Link Band::*;

// Where ranges overlap, the earlier band counts.
constexpr Band bands[] = {
    {1, 190000, {{0, 9612, 9888}, {}}, {{0, 10562, 10838}, {}}},
    {2, 80000, {{0, 9262, 9538}, {1850100, 12, 287}}, {{0, 9662, 9938}, {1850100, 412, 687}}},
    {3, 95000, {{1525000, 937, 1288}, {}}, {{1575000, 1162, 1513}, {}}},
    {4,
     400000,
     {{1450000, 1312, 1513}, {1380100, 1662, 1862}},
     {{1805000, 1537, 1738}, {1735100, 1887, 2087}}},
    {5, 45000, {{0, 4132, 4233}, {670100, 782, 862}}, {{0, 4357, 4458}, {670100, 1007, 1087}}},
    {6, 45000, {{0, 4162, 4188}, {670100, 812, 837}}, {{0, 4387, 4413}, {670100, 1037, 1062}}},
    {7,
     120000,
     {{2100000, 2012, 2338}, {2030100, 2362, 2687}},
     {{2175000, 2237, 2563}, {2105100, 2587, 2912}}},
    {8, 45000, {{340000, 2712, 2863}, {}}, {{340000, 2937, 3088}, {}}},
    {9, 95000, {{0, 8762, 8912}, {}}, {{0, 9237, 9387}, {}}},
    {10,
     400000,
     {{1135000, 2887, 3163}, {1075100, 3187, 3462}},
     {{1490000, 3112, 3388}, {1430100, 3412, 3687}}},
    {11, 48000, {{733000, 3487, 3512}, {}}, {{736000, 3712, 3737}, {}}},
    {12, 30000, {{-22000, 3619, 3672}, {-39900, 3707, 3762}}, {{-37000, 3844, 3897}, {-54900, 3932, 3987}}},
    {13, -31000, {{21000, 3792, 3818}, {11100, 3842, 3867}}, {{-55000, 4017, 4043}, {-64900, 4067, 4092}}},
    {14, -30000, {{12000, 3892, 3918}, {2100, 3942, 3967}}, {{-63000, 4117, 4143}, {-72900, 4167, 4192}}},
    {19, 45000, {{770000, 312, 363}, {755100, 387, 437}}, {{735000, 712, 763}, {720100, 787, 837}}},
    {20, -41000, {{-23000, 4287, 4413}, {}}, {{-109000, 4512, 4638}, {}}},
    {25, 80000, {{875000, 4887, 5188}, {639100, 6067, 6367}}, {{910000, 5112, 5413}, {674100, 6292, 6592}}},
};

// All zeros if no band holds the channel. The public calls pass these zeros on as their "none".
struct Carrier {
    i32 band, frequency, spacing;
};

Carrier carrierOf(Direction direction, u32 channel)
{
    // Uplink channel 4162 lies in the ranges of bands 5 and 6 and is reported as band 5. Keep the
    // order of the table, since the result depends on it.
    for (const Band& band : bands)
        for (const Range& range : {(band.*direction).general, (band.*direction).additional})
            if (range.holds(channel))
                return {band.number, i32(channel) * raster + range.offset, band.spacing};
    return {};
}

u32 channelOf(Direction direction, i32 number, u32 frequency)
{
    // Looks only at the band asked for, so band 6 can be reached here although band 5 hides it in
    // carrierOf.
    for (const Band& band : bands) {
        if (band.number != number || frequency % (raster / 2) != 0)
            continue;
        // General offsets are multiples of 200 kHz and additional ones are 100 kHz off, so the
        // remainder selects the range. Other remainders were refused above.
        const Range& range = frequency % raster ? (band.*direction).additional : (band.*direction).general;
        // Unsigned arithmetic also handles negative offsets: in band 12, uplink 701800 gives
        // (701800 + 22000) / 200 = 3619. A frequency below the offset wraps to a number far above
        // the range, and holds() refuses it.
        const u32 channel = (frequency - u32(range.offset)) / raster;
        return range.holds(channel) ? channel : 0;
    }
    return 0;
}

} // namespace

i32 AaWcdmaUarfcnUplinkFrequencyGet(u32 uarfcn)
{
    return carrierOf(&Band::uplink, uarfcn).frequency;
}
i32 AaWcdmaUarfcnDownlinkFrequencyGet(u32 uarfcn)
{
    return carrierOf(&Band::downlink, uarfcn).frequency;
}
i32 AaWcdmaUarfcnGetBandUplink(u32 uplinkUarfcn)
{
    return carrierOf(&Band::uplink, uplinkUarfcn).band;
}
i32 AaWcdmaUarfcnGetBandDownlink(u32 downlinkUarfcn)
{
    return carrierOf(&Band::downlink, downlinkUarfcn).band;
}
u32 AaWcdmaUarfcnUplinkChannelGet(i32 band, u32 frequencyKhz)
{
    return channelOf(&Band::uplink, band, frequencyKhz);
}
u32 AaWcdmaUarfcnDownlinkChannelGet(i32 band, u32 frequencyKhz)
{
    return channelOf(&Band::downlink, band, frequencyKhz);
}

u32 AaWcdmaUarfcnUplinkDuplexChannelGet(u32 downlinkUarfcn)
{
    // Downlink 10562 is 2112400 kHz in band 1; minus 190000 this is 1922400, which is uplink 9612.
    // For an unknown channel the band is 0, which the table doesn't contain, so the result is 0.
    const Carrier down = carrierOf(&Band::downlink, downlinkUarfcn);
    return channelOf(&Band::uplink, down.band, u32(down.frequency - down.spacing));
}

u32 AaWcdmaUarfcnDownlinkDuplexChannelGet(u32 uplinkUarfcn)
{
    // The same way back with the spacing added: uplink 4287 in band 20 is 834400 kHz, and its
    // spacing of -41000 leads to 793400, which is downlink 4512.
    const Carrier up = carrierOf(&Band::uplink, uplinkUarfcn);
    return channelOf(&Band::downlink, up.band, u32(up.frequency + up.spacing));
}
