#include "Status.h"

static u64 bcnOf(u64 n1, u32 n2)
{
    return n1 << 24 | (n2 & 0xFFFFFF);
}

void* AaPEXO_clk_open()
{
    return pexo_clk_time_open();
}

EAaPEXORet AaPEXO_clk_close(void** clock)
{
    if (!clock)
        return EAaPEXORet_InvalidArgument;
    EAaPEXORet result = converted(pexo_clk_time_close(clock));
    *clock = nullptr;
    return result;
}

EAaPEXORet AaPEXO_bcn_clk_get(u64* bcnN1, u32* bcnN2)
{
    if (!bcnN1 || !bcnN2)
        return EAaPEXORet_InvalidArgument;
    void* clock = pexo_clk_time_open();
    if (!clock)
        return EAaPEXORet_ClockNotOpened;
    SPexoClkRequest request{};
    SPexoClkTime time{};
    EAaPEXORet result = converted(pexo_clk_time_get_times_at_moment(clock, &request, &time, 0, 0));
    pexo_clk_time_close(&clock);
    *bcnN1 = time.n1;
    *bcnN2 = time.n2;
    return result;
}

EAaPEXORet AaPEXO_bcn_get(u64* bcn)
{
    if (!bcn)
        return EAaPEXORet_InvalidArgument;
    u64 n1 = 0;
    u32 n2 = 0;
    EAaPEXORet result = AaPEXO_bcn_clk_get(&n1, &n2);
    if (result == EAaPEXORet_Ok)
        *bcn = bcnOf(n1, n2);
    return result;
}

EAaPEXORet AaPEXO_sfn_getWithTimestamp(u32* sfn)
{
    if (!sfn)
        return EAaPEXORet_InvalidArgument;
    u64 n1 = 0;
    u32 n2 = 0;
    EAaPEXORet result = AaPEXO_bcn_clk_get(&n1, &n2);
    *sfn = n1 & 0xFFF;
    return result;
}

EAaPEXORet AaPEXO_bcn_getFromClk(void* clock, u64* bcn)
{
    if (!clock || !bcn)
        return EAaPEXORet_InvalidArgument;
    SPexoClkRequest request{};
    SPexoClkTime time{};
    i32 status = pexo_clk_time_get_times_at_moment(clock, &request, &time, 0, 0);
    *bcn = bcnOf(time.n1, time.n2);
    return converted(status);
}

EAaPEXORet AaPEXO_sfn_waitNext(void* clock, u32* sfn)
{
    if (!clock || !sfn)
        return EAaPEXORet_InvalidArgument;
    SPexoClkRequest request{1, {}};
    SPexoClkTime time{0, 0, 8};
    i32 status = pexo_clk_time_get_times_at_moment(clock, &request, &time, 0, 0);
    *sfn = time.n1 & 0xFFF;
    return converted(status);
}

EAaPEXORet AaPEXO_sfn_waitForNext(u32* sfn)
{
    void* clock = AaPEXO_clk_open();
    EAaPEXORet result = AaPEXO_sfn_waitNext(clock, sfn);
    i32 raw = AaPEXOGetLastError();
    AaPEXO_clk_close(&clock);
    if (result != EAaPEXORet_Ok && result != EAaPEXORet_InvalidArgument)
        AaPEXOConvertStatus(raw); // keeps the raw status for AaPEXOGetLastError
    return result;
}

EAaPEXORet AaPEXO_bcn_clk_sfn_set(u64 bcnN1)
{
    SPexoClkRequest request{1, {}};
    SPexoClkTime time{bcnN1, 0, 2};
    void* clock = pexo_clk_time_open();
    if (!clock)
        return EAaPEXORet_ClockNotOpened;
    i32 status = pexo_clk_time_set_times_at_moment(clock, &request, &time, 0, 0);
    i32 closed = pexo_clk_time_close(&clock);
    return converted(status ? status : closed);
}

EAaPEXORet AaPEXO_sfn_set(u32 sfn)
{
    return converted(pexo_sfn_set(sfn));
}
EAaPEXORet AaPEXO_sfn_waitForRequested(u32 sfn)
{
    return converted(pexo_sfn_wait_for(sfn));
}
EAaPEXORet AaPEXO_sfn_waitForNextBtsRTC(u64* rtcMicroseconds, u64* bcn)
{
    return converted(pexo_sfn_wait_btsrtc_bcn_pair_at_frame(rtcMicroseconds, bcn));
}
EAaPEXORet AaPEXO_bcn_setBcnN1counterAtNextFrame(u64 bcnN1)
{
    return converted(pexo_sfn_set_bcn_at_frame(bcnN1));
}

EAaPEXORet AaPEXO_get_cpums_bcn(SAaStartupTimeTimestamp& stamp)
{
    SPexoCpuMsBcn record{};
    EAaPEXORet result = converted(pexo_read_cpums_bcn(&record));
    if (result == EAaPEXORet_Ok)
        stamp = {record.cpuMs, bcnOf(record.n1, record.n2)};
    return result;
}

EAaPEXORet AaPEXO_event_start_receive_PPS(void** channel)
{
    if (!channel)
        return EAaPEXORet_InvalidArgument;
    *channel = pexo_event_open();
    return *channel ? converted(pexo_event_enable_set(*channel, 14)) : EAaPEXORet_Failure;
}

EAaPEXORet AaPEXO_event_stop_receive_PPS(void* channel)
{
    return channel ? converted(pexo_event_close(channel)) : EAaPEXORet_InvalidArgument;
}

EAaPEXORet AaPEXO_event_wait(void* channel, const SAaPEXOTimeout* timeout)
{
    static_assert(sizeof(SAaPEXOTimeout) == sizeof(SPexoTimeout));
    if (!channel || !timeout)
        return EAaPEXORet_InvalidArgument;
    SPexoTimeout patience{timeout->seconds, timeout->microseconds};
    return converted(pexo_event_fd_event_wait(channel, &patience));
}

EAaPEXORet AaPEXO_event_last_PPS_get(void* channel)
{
    if (!channel)
        return EAaPEXORet_InvalidArgument;
    SPexoEvent event{};
    if (pexo_event_get_last(channel, &event) != 0)
        return EAaPEXORet_Failure;
    return event.type == 14 ? EAaPEXORet_PpsEvent : converted(0);
}
