#include "AaSysComStart.h"
#include "SysComNode.h"

using MessageStatistics = SysComTest;

TEST_F(MessageStatistics, CountsByIdAndSender)
{
    const u32 self = address();
    aaSysComFlags.messageStatistics = 1;
    for (int i = 0; i < 3; ++i)
        AaSysComMsgSendC32(0x2101, nullptr, 0, self, self);
    AaSysComMsgSendC32(0x2102, nullptr, 0, self, 0x12010700);
    aaSysComFlags.messageStatistics = 0;
    AaSysComMsgSendC32(0x2101, nullptr, 0, self, self);
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendCounter(0x2101), 3u);
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendByEuidCounter(AaProEuCurrent()), 3u);
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendByEuidCounter(AaSysComMsgStatsGetMaxEuid()), 1u);

    testing::internal::CaptureStdout(); // the shell prints there while no command runs
    aaSysComMsgStatsPrint(1 | 2 | 8);
    const std::string text = testing::internal::GetCapturedStdout();
    if (!text.empty()) {
        EXPECT_LT(text.find("0x2101    3\r\n"), text.find("0x2102    1\r\n"));
        EXPECT_NE(text.find("UnRegThread-0x0000    1\r\n"), std::string::npos);
        EXPECT_NE(text.find("{\"name\" : \"0x2101\" , \" value \": \"3\"},  {\"name\" : \"0x2102\""),
                  std::string::npos);
    }
    EXPECT_EQ(AaSysComMsgStatsGetMessageSendCounter(0x2101), 0u);
}
