/*
 * Checks the conversion between WCDMA channel numbers, frequencies and bands, and the timers that
 * expire at a given frame. The timer tests share a fixture: start() enters a timer in the table,
 * claims it and hands it to the wheel, and turnTo() moves the wheel and collects the time-out
 * messages. Frame numbers wrap from 4095 to 0, so the tests try late starts, clocks set back, long
 * pauses, a full table and a receiver that does not read.
 */
#include "AaMessage.h"
#include "TimeNode.h"
#include "Timers.h"

TEST(Uarfcn, ChannelsFrequenciesAndPartners)
{
    const struct {
        i32 band;
        u32 up;
        i32 upKhz;
        u32 down;
        i32 downKhz;
    } cases[] = {{1, 9612, 1922400, 10562, 2112400},
                 {2, 12, 1852500, 412, 1932500},
                 {5, 4170, 834000, 4395, 879000},
                 {13, 3792, 779400, 4017, 748400},
                 {20, 4413, 859600, 4638, 818600},
                 {0, 0, 0, 0, 0},
                 {0, ~0u, 0, ~0u, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.up);
        EXPECT_EQ(c.upKhz, AaWcdmaUarfcnUplinkFrequencyGet(c.up));
        EXPECT_EQ(c.downKhz, AaWcdmaUarfcnDownlinkFrequencyGet(c.down));
        EXPECT_EQ(c.band, AaWcdmaUarfcnGetBandUplink(c.up));
        EXPECT_EQ(c.band, AaWcdmaUarfcnGetBandDownlink(c.down));
        EXPECT_EQ(c.band ? c.down : 0, AaWcdmaUarfcnDownlinkDuplexChannelGet(c.up));
        EXPECT_EQ(c.band ? c.up : 0, AaWcdmaUarfcnUplinkDuplexChannelGet(c.down));
    }
    for (const i32 band : {15, 26, 1999, 2001, -1})
        EXPECT_EQ(0u, AaWcdmaUarfcnUplinkChannelGet(band, 1922400));
    // Both values lie between two channels: 1922450 / 200 is 9612.25 and 1922500 / 200 is 9612.5.
    // The result is 0, not a rounded channel.
    EXPECT_EQ(0u, AaWcdmaUarfcnUplinkChannelGet(1, 1922450));
    EXPECT_EQ(0u, AaWcdmaUarfcnUplinkChannelGet(1, 1922500));
}

namespace {

using Frames = std::vector<u32>;

struct FrameWheel : TimerTest {
    u32 start(u32 createdAt, u32 frame, u32 period)
    {
        wcdma::Timer* timer = table->add({user.address(), createdAt, frame, period});
        EXPECT_EQ(nullptr, table->claim(uintptr_t(timer) + 1));
        wheel->start(*table->claim(uintptr_t(timer)));
        EXPECT_EQ(nullptr, table->claim(uintptr_t(timer))) << "a start message that comes twice";
        return timer->id;
    }
    Frames turnTo(u32 frame, u64 secondsLater = 0)
    {
        // secondsLater counts from the present moment, not from the previous call, so a test has
        // to add up its pauses itself.
        wheel->turnTo(frame, aaNow() + secondsLater * aaSecond);
        Frames fired;
        while (const AaMessage message = AaMessage::receive(0))
            fired.push_back(message.as<SAaWcdmaTimeoutInd>().frame);
        return fired;
    }

    TestUser user;
    std::unique_ptr<wcdma::Table> table = std::make_unique<wcdma::Table>();
    std::unique_ptr<wcdma::Wheel> wheel = std::make_unique<wcdma::Wheel>(*table, user.address());
};

} // namespace

TEST_F(FrameWheel, NoExpiryIsLostWhenTheStartOrTheEuIsLate)
{
    turnTo(1);
    start(4093, 4095, 0);
    // Frame 4095 was two frames past when the start arrived at frame 1. The timer does not stay in
    // the wheel, but its message is still sent.
    EXPECT_TRUE(wheel->isEmpty());
    EXPECT_EQ(Frames{4095}, turnTo(1));
    start(4093, 4094, 2);
    // 4094 + 2 wraps to 0. The expiry after 4, at frame 6, is still to come.
    EXPECT_EQ((Frames{4094, 0, 2, 4}), turnTo(5));
}

TEST_F(FrameWheel, APeriodOfAWholeTurnFiresOnceATurn)
{
    start(0, 7, 4096);
    for (int turn = 0; turn < 2; ++turn) {
        EXPECT_EQ(Frames{7}, turnTo(2000));
        EXPECT_EQ(Frames{}, turnTo(4000));
        EXPECT_EQ(Frames{}, turnTo(6));
    }
}

TEST_F(FrameWheel, AClockThatIsSetBackExpiresNoTimerAndStopsNoPeriod)
{
    turnTo(1000);
    start(1000, 1001, 4);
    start(1000, 1100, 0);
    EXPECT_EQ((Frames{1001, 1005}), turnTo(1006));
    EXPECT_EQ(Frames{}, turnTo(100));
    start(1006, 1007, 0); // the start message was still on the way
    // The period keeps its phase: 101 and 105 leave the remainder 1 when divided by 4, as 1001 and
    // 1005 did.
    EXPECT_EQ((Frames{101, 105}), turnTo(106));
    // The comma operator drops what arrives up to 1099.
    EXPECT_EQ(Frames{1100}, (turnTo(1099), turnTo(1100)));
}

TEST_F(FrameWheel, TimersExpireAfterAPauseOfTheProcess)
{
    turnTo(1000);
    start(1000, 1300, 0);
    // From 1000 to 3500 are 2500 frames of 10 ms, which are 25 seconds. The elapsed time tells
    // this jump from a clock set back by 1596 frames.
    EXPECT_EQ(Frames{1300}, turnTo(3500, 25));
    start(3500, 3000, 0);
    EXPECT_EQ(Frames{3000}, turnTo(0, 25 + 47)) << "more than a whole turn later";
}

TEST_F(FrameWheel, ADeletedTimerIsSilentAndGivesItsIdBackAtItsFrame)
{
    const u32 id = start(0, 5, 1);
    for (u32 i = 1; i < wcdma::mostTimers; ++i)
        ASSERT_TRUE(table->add({}));
    EXPECT_EQ(0u, table->markDeleted(id));
    EXPECT_EQ(1u, table->markDeleted(id));
    EXPECT_EQ(1u, table->markDeleted(0));
    // The deleted timer still occupies its place until the wheel reaches its frame 5.
    EXPECT_FALSE(table->add({}));
    EXPECT_EQ(Frames{}, turnTo(5));
    EXPECT_TRUE(table->add({}));
}

TEST_F(FrameWheel, AReceiverThatDoesNotReadMissesPeriods)
{
    start(0, 1, 1);
    constexpr u32 frames = 100000; // more messages than fit the pool
    for (u32 i = 1; i <= frames; ++i)
        wheel->turnTo(i % wcdma::frameCount);
    // The wheel is already at this frame, so the call just empties the queue. The next period then
    // arrives again.
    EXPECT_LT(turnTo(frames % wcdma::frameCount).size(), 20000u);
    EXPECT_EQ(1u, turnTo((frames + 1) % wcdma::frameCount).size());
}
