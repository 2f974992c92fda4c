#include "AaConfigRad.h"
#include "AaConfigRadInternal.h"
#include <gtest/gtest.h>
#include <string>
#include <thread>

namespace {

std::string calls;

void add(const char* who, u32 tag, u32 value)
{
    char text[60];
    snprintf(text, sizeof text, "%s(%x,%u)", who, tag, value);
    calls += text;
}
void onDomain(u32 tag, u32 value)
{
    add("domain", tag, value);
}
void onFlag(u32 tag, u32 value)
{
    add("flag", tag, value);
}
void leaving(u32 tag, u32 value)
{
    add("leaving", tag, value);
    EXPECT_EQ(0, AaConfigRadFlagUnregister(tag, leaving));
}
void nested(u32 tag, u32 value)
{
    if (value == 8)
        AaConfigRadSetValue(tag, 9); // all observers see it before the outer call returns
}

void init70()
{
    EXPECT_EQ(0, AaConfigRadSetMaxTagCount(70, 0x460004)); // the key after the last one
    AaConfigRadSetDefault(0x460001, "one", 10);
    AaConfigRadSetDefault(0x460002, "bad\n", 0);
}

class AaConfigRadTable : public testing::Test {
protected:
    void SetUp() override
    {
        if (!AaConfigRadGetMaxDomainCount())
            AaConfigRadSetMaxDomainCount(105);
        AaConfigRad_InitiazeCallbacks();
        AaConfigRadUnRegisterDomain(70);
        ASSERT_EQ(0, AaConfigRadRegisterDomain(70, "CHK", init70));
        calls.clear();
    }
};

} // namespace

TEST_F(AaConfigRadTable, ValuesNamesAndLimits)
{
    EXPECT_EQ(10u, AaConfigRadGetValue(0x460001));
    for (u32 missing : {0x460004u, 0x46FFFFu, 0x470000u, 0xFFFFFFFFu})
        EXPECT_EQ(0u, AaConfigRadGetValue(missing));
    EXPECT_STREQ("CHK", AaConfigRadGetDomainString(0x460000));
    EXPECT_STREQ("one", AaConfigRadGetTagString(0x460001));
    EXPECT_EQ(nullptr, AaConfigRadGetTagString(0x460002));
    EXPECT_EQ(nullptr, AaConfigRadGetTagString(0x460003));
    EXPECT_EQ(5, AaConfigRadRegisterDomain(70, "again", init70));
    EXPECT_EQ(1, AaConfigRadRegisterDomain(71, "empty", [] {}));
    EXPECT_EQ(nullptr, AaConfigRadGetDomainString(0x470000));
    EXPECT_EQ(1, AaConfigRadRegisterDomain(105, "far", init70));
    EXPECT_EQ(1, AaConfigRadSetValue(0x460004, 1));
    EXPECT_EQ(1, AaConfigRadSetMaxTagCount(72, 2501));
    EXPECT_EQ(0, AaConfigRadSetMaxTagCount(72, 2500));
    AaConfigRadFreeDomain(72);
}

TEST_F(AaConfigRadTable, OnlyRealChangesCallTheDomainsAndThenTheKeysCallbacks)
{
    EXPECT_EQ(0, AaConfigRadFlagRegister(0x460001, onFlag));
    EXPECT_EQ(0, AaConfigRadFlagRegister(0x460001, leaving));
    EXPECT_EQ(1, AaConfigRadFlagRegister(0x460001, onFlag));
    EXPECT_EQ(0, AaConfigRadFlagRegister(0x460001, nested));
    EXPECT_EQ(0, AaConfigRadDomainRegister(70, onDomain));
    AaConfigRadSetValue(0x460001, 10);
    EXPECT_EQ("", calls);
    AaConfigRadSetValue(0x460001, 8);
    EXPECT_EQ("domain(460001,8)flag(460001,8)leaving(460001,8)domain(460001,9)flag(460001,9)", calls);

    calls.clear();
    const u16 indices[] = {1, 9};
    EXPECT_EQ(0, AaConfigRadRestoreDefaultValues(70, indices, 2));
    EXPECT_EQ("domain(460001,10)flag(460001,10)", calls);
    AaConfigRadDomainUnregister(70, onDomain);
    AaConfigRadFlagUnregister(0x460001, onFlag);
    AaConfigRadFlagUnregister(0x460001, nested);
    EXPECT_EQ(3, AaConfigRadFlagUnregister(0x460001, leaving));

    AaConfigRad_DestroyCallbacks();
    EXPECT_EQ(11, AaConfigRadFlagRegister(0x460001, onFlag));
}

TEST_F(AaConfigRadTable, ReadOutsShowWhichValuesWereSet)
{
    AaConfigRadSetValue(0x460001, 10); // set explicitly, although to its default
    AaConfigRadSetValue(0x460003, 5);
    SAaConfigRadParamData all[4] = {};
    AaConfigRadGetAllRadsData(70, all);
    EXPECT_EQ(u32(EAaConfigRadParamSetMask_Current), all[1].setMask);
    EXPECT_EQ(0u, all[2].setMask);
    ASSERT_EQ(1, AaConfigRadGetNonDefaultTagCount(70));
    AaConfigRadGetNonDefaultTagsData(70, all);
    EXPECT_EQ(3u, all[0].tag);
    EXPECT_EQ(5u, all[0].currentValue);
}

TEST_F(AaConfigRadTable, ValuesWaitForTheirDomain)
{
    AaConfigRadUnRegisterDomain(70);
    EXPECT_EQ(0, AaConfigRadSetValue(0x460001, 1));
    EXPECT_EQ(0, AaConfigRadSetValue(0x460001, 2));
    EXPECT_EQ(0u, AaConfigRadGetValue(0x460001));
    AaConfigRadFlagRegister(0x460001, onFlag);
    AaConfigRadRegisterDomain(70, "CHK", init70);
    EXPECT_EQ(2u, AaConfigRadGetValue(0x460001));
    EXPECT_EQ("flag(460001,2)", calls);
    AaConfigRadFlagUnregister(0x460001, onFlag);
}

TEST_F(AaConfigRadTable, ADomainCanUseTheCallersArrays)
{
    u32 values[2] = {3, 4};
    const char* names[2] = {"three", "four"};
    ASSERT_EQ(0, AaConfigRadSetDomain(73, "OWN", values, 2, names));
    AaConfigRadSetValue(0x490001, 7);
    EXPECT_EQ(7u, values[1]);
    AaConfigRadSetDefaultValues(73);
    EXPECT_EQ(4u, values[1]);
    EXPECT_STREQ("four", AaConfigRadGetTagString(0x490001));
    AaConfigRadUnRegisterDomain(73);
}

// Readers take no lock, so a domain may be registered and released while they read.
TEST_F(AaConfigRadTable, ReadingWhileDomainsComeAndGo)
{
    std::atomic<bool> stop{false};
    std::thread reader([&] {
        while (!stop) {
            const u32 value = AaConfigRadGetValue(0x460001);
            if (value != 0 && value != 10 && value != 11 && value != 2)
                ADD_FAILURE() << value;
            if (const char* name = AaConfigRadGetTagString(0x460001); name && std::string(name) != "one")
                ADD_FAILURE() << name;
        }
    });
    for (int i = 0; i < 2000; ++i) {
        AaConfigRadSetValue(0x460001, 11);
        AaConfigRadFreeDomain(70);
        AaConfigRadRegisterDomain(70, "CHK", init70);
    }
    stop = true;
    reader.join();
}
