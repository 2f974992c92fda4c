#include "SyslogNode.h"
#include <gtest/gtest.h>

TEST(AaSysLog, PrintsArriveAsLines) {
    SyslogNode node;
    AaSysLogPrintE(EAaSysLogSeverityLevel_Err, TEST_FEATURE, "answer %d", 42);
    auto lines = node.drain();
    ASSERT_EQ(1u, lines.size());
    EXPECT_EQ("EXTLOG/Feature, answer 42", textOf(lines[0]));
    printf("%s\n", lines[0].c_str());
}
