// Tests that need no SCTP in the kernel. The others are in tests/gateway_sctp_test.py.
#include "Sctp/Records.h"
#include <gtest/gtest.h>

using namespace AaSysComGw::Sctp;
using namespace std::literals;

TEST(AaSysComGwSctp, AnAbortReasonIsReadWithinItsBoundsAndCannotForgeLines)
{
    const std::pair<std::string_view, std::string_view> cases[] = {
        {""sv, ""},
        {"\0\14\0\4more"sv, ""},
        {"\0\1\0\7bye"sv, ""},
        {"\0\14\0\7byemore"sv, ", additional info: bye"},
        {"\0\15\xFF\xFFno\nend"sv, ", additional info: no?end"},
        {"\0\14\0\11by\0ee"sv, ", additional info: by"}};
    for (const auto& [cause, info] : cases) {
        std::vector<u8> change(sizeof(sctp_assoc_change));
        change.insert(change.end(), cause.begin(), cause.end());
        EXPECT_EQ(info, getCommLostAdditionalInfo(change));
    }
}
