#include "Logs.h"
#include <gtest/gtest.h>
#include <thread>

using namespace AaConfig::Rad;

namespace {

const Params defaults = {{0, 4, 0}, {1, 4, 10}, {2, 4, 0}};
const ValueSource source = SICSource(0x10110700, EAaConfigRadSettingType_Dynamic);
constexpr size_t timestampSize = 41;

std::string lines(const Runtime::Storage& store, size_t limit = 1000)
{
    const std::string list = Logging::nonDefaultList(store, limit);
    EXPECT_TRUE(list.starts_with("Timestamp <"));
    return list.substr(timestampSize);
}

} // namespace

TEST(AaConfigRadMasterStore, TheSnapshotListsWholeLinesOfWhatIsNotAtItsDefault)
{
    Runtime::Storage store;
    EXPECT_EQ("No domains registered\r\n", lines(store));
    EXPECT_EQ("", Logging::nonDefaultList(store, 20));
    store.initDomain(70, defaults);
    EXPECT_FALSE(store.setValues(70, {{0, 4, 1}, {3, 4, 1}}, source, currentBit));
    EXPECT_TRUE(store.setValues(70, {{0, 4, 1}}, source, storedBits));
    EXPECT_TRUE(store.setValues(70, {{2, 4, 1}, {1, 4, 77}}, source, currentBit));
    const std::string first = "[0x460001] (4587521) Default val = 0xA (10); Current val = 0x4D (77)\r\n";
    EXPECT_EQ(first + "[0x460002] (4587522) Default val = 0x0 (0); Current val = 0x1 (1)\r\n", lines(store));
    EXPECT_EQ(first, lines(store, timestampSize + first.size() + 20));
    store.resetAllValues(currentBit);
    EXPECT_EQ("", lines(store));
    EXPECT_EQ(storedBits, store.getDomainAllParametersData(70)[0].setMask);
}

TEST(AaConfigRadMasterStore, ASnapshotIsTakenWhileDomainsComeAndGo)
{
    Runtime::Storage store;
    std::jthread master([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            store.initDomain(70, defaults);
            store.setValues(70, {{0, 4, 5}, {2, 4, 5}}, source, currentBit);
            store.deleteDomain(70);
        }
    });
    for (int i = 0; i < 20000; ++i) {
        const size_t count = store.getAllNonDefaultParametersData().value_or(ParamData()).size();
        ASSERT_TRUE(count == 0 || count == 2);
    }
}
