// The account calls for a test script: one call a line, its words between tabs, and one answer a line.
// "NULL" stands for a null pointer, "\n" for a line break.
#include "AaMem.h"
#include "AaNet.h"
#include "Partner.h"
#include <functional>
#include <map>

namespace {

std::vector<std::string> words;
std::string detail; // an additional output of the last call

const char* text(size_t i)
{
    return i >= words.size() ? "" : words[i] == "NULL" ? nullptr : words[i].c_str();
}

u32 number(size_t i)
{
    return u32(std::stoul(words.at(i)));
}

const SAaNetFTPVsftpdOptions* options(size_t i)
{
    static SAaNetFTPVsftpdOptions set;
    if (!text(i))
        return nullptr;
    AaNetFTPVsftpdOptionsInit(&set);
    set.connectFromPort20 = number(i);
    set.pasvMinPort = number(i + 1);
    return &set;
}

u32 changeVerbosely()
{
    char* why = nullptr;
    const u32 result = AaNetUserChangePasswordVerbose(text(1), text(2), text(3), text(4) ? &why : nullptr);
    if (why) {
        detail = why;
        AaMemUnRef(&why);
    }
    return result;
}

u32 storeKeys()
{
    std::vector<SAaNetSshKey> keys;
    for (size_t i = 2; i < words.size(); i += 2)
        keys.push_back({.key = text(i + 1), .description = text(i)});
    return AaNetUserStoreSshKeys(text(1), u32(keys.size()), keys.data());
}

u32 isDefault()
{
    u32 answer = 7;
    const u32 result = AaNetUserCheckDefaultPassword(text(1), &answer);
    detail = std::to_string(answer);
    return result;
}

u32 hash()
{
    char hash[AANET_PASSWORD_HASH_SIZE] = "";
    const u32 result = AaNetUserGetPasswordHash(text(1), hash);
    detail = hash;
    return result;
}

const std::map<std::string, std::function<u32()>> calls = {
    {"add", [] { return AaNetFTPConfigureAddUser(text(1), text(2), text(3)); }},
    {"addExt", [] { return AaNetFTPConfigureAddUserExt(text(1), text(2), text(3), options(4)); }},
    {"addRaml", [] { return AaNetFTPConfigureAddUserInRaml(text(1), text(2)); }},
    {"addRamlExt", [] { return AaNetFTPConfigureAddUserInRamlExt(text(1), text(2), options(3)); }},
    {"delete", [] { return AaNetFTPConfigureDeleteUser(text(1)); }},
    {"change", [] { return AaNetUserChangePassword(text(1), text(2), text(3)); }},
    {"changeVerbosely", changeVerbosely},
    {"reset", [] { return AaNetUserResetPassword(text(1)); }},
    {"history", [] { return AaNetUserChangePasswordHistory(number(1)); }},
    {"isDefault", isDefault},
    {"hash", hash},
    {"keys", storeKeys},
    {"resetKeys", [] { return AaNetUserResetSshKeys(text(1)); }},
    {"alive", [] { return AaNetSshConfigureClientAliveTime(number(1)); }},
    {"delay", [] { return AaNetSshConfigureDelayTime(number(1)); }},
    {"banner", [] { return AaNetSshSetBanner(text(1)); }},
    {"restrictRoot", AaNetRestrictedRootAccessEnable},
    {"allowRoot", AaNetRestrictedRootAccessDisable},
    {"timeout", [] { return AaNetShellSetTimeout(number(1)); }},
};

} // namespace

int main()
{
    qoxApplicationStart();
    converse("up", [](const std::string& line) {
        words = wordsOf(line);
        for (std::string& word : words)
            for (size_t at; (at = word.find("\\n")) != std::string::npos;)
                word.replace(at, 2, "\n");
        detail.clear();
        const u32 result = calls.at(words.at(0))();
        std::cout << result << '\t' << detail;
    });
    qoxApplicationStop();
}
