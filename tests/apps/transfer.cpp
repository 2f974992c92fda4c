// Makes the calls of the file transfer services: one per line of its input, one line of results for each.
// Words are separated by tabs; "NULL" is a null pointer.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaFileFtpClient.h"
#include "AaFileSicFtp.h"
#include "AaFileTftp.h"
#include "AaMem.h"
#include "Partner.h"
#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <pthread.h>

namespace {

std::vector<std::string> words;

const char* text(size_t index)
{
    return words.at(index) == "NULL" ? nullptr : words[index].c_str();
}
u32 number(size_t index)
{
    return u32(std::stoul(words.at(index), nullptr, 0));
}
template <class... Values>
void say(const Values&... values)
{
    ((std::cout << values << '\t'), ...);
}
// Makes a call that has one more output, and prints both.
template <class Value = u32, class Call>
void sayWithValue(Call call)
{
    Value value = 0;
    const int result = call(&value);
    say(result, value);
}

void list(decltype(AaFileSicFtpList) call)
{
    SAaFileSicFtpListResult listing{};
    const int result = call(number(1), text(2), &listing);
    say(result, listing.count);
    if (!result) {
        std::replace(listing.list, listing.list + std::strlen(listing.list), '\n', '\t');
        say(listing.list);
        AaMemUnRef(&listing.list);
    }
}

// SERVER SOURCE DESTINATION BLOCKSIZE TIMEOUT RETRIES
void tftp(decltype(AaFileTftpGetExt3) call)
{
    u32 code = 0;
    char message[24] = "";
    const int result =
        call(text(1), text(2), text(3), number(4), number(5), number(6), &code, message, sizeof message);
    say(result, code, message);
}

// An FTP transfer is binary unless an additional last word is 1.
u32 transferType(size_t index)
{
    return words.size() > index ? number(index) : u32(EAaFileFtpClientTransferType_Binary);
}

// NODE SERVER PORT USER PASSWORD MODE
int ftpOpen(u32* session)
{
    return AaFileFtpRemoteClientOpenWithPort(session, text(2), number(3), text(4), text(5), number(6),
                                             number(1));
}

// Calls ftpOpen() in a thread that was cancelled before. It must open no session.
void ftpCancelled()
{
    pthread_t thread;
    pthread_create(
        &thread, nullptr,
        [](void*) -> void* {
            pthread_cancel(pthread_self());
            u32 session;
            ftpOpen(&session);
            return nullptr;
        },
        nullptr);
    void* result;
    pthread_join(thread, &result);
    say(result == PTHREAD_CANCELED);
}

void ftpOption()
{
    SAaFileFtpClientOptValues values{};
    words.at(3).copy(values.sourceIP, sizeof values.sourceIP);
    say(AaFileFtpClientSetOpts(number(1), number(2), &values));
}

// send CPID RECEIVER ID FORMAT HEX, from a CPID that stays registered
void send()
{
    AaSysComMsgQueueCreate();
    if (!AaSysComUserQueryEuid(number(1)))
        AaSysComEuUserRegister(number(1));
    sendHex(number(2), number(3), words.at(5), AaSysComSicadGet(number(1), AaSysComGetOwnNid()), number(4));
}

void receive()
{
    void* message = AaSysComMsgReceive(60'000'000);
    say(AaSysComMsgGetId(message), AaSysComMsgGetSender(message));
    printPayload(message);
    AaSysComMsgDestroy(&message);
}

const std::map<std::string, std::function<void()>> calls = {
    {"tag", [] { say(AaConfigTagPublicSetU32(text(1), number(2))); }},
    {"tagOwn", [] { say(AaConfigTagSetU32(text(1), number(2))); }},
    {"readTag",
     [] {
         u32 value = 0;
         AaConfigTagGetU32(text(1), &value);
         say(value);
     }},
    {"tag16", [] { say(AaConfigTagSetU16(text(1), number(2))); }},
    {"tagText", [] { say(AaConfigTagPublicSetString(text(1), text(2), words[2].size() + 1)); }},
    {"rad", [] { AaConfigRadSetValue(number(1), number(2)); }},
    {"send", send},
    {"receive", receive},

    {"timeout", [] { aaFileSicFtpClientTimeout = number(1); }},
    {"put", [] { say(AaFileSicFtpPut(number(1), text(2), text(3))); }},
    {"get", [] { say(AaFileSicFtpGet(number(1), text(2), text(3))); }},
    {"getXz", [] { say(AaFileSicFtpGetXz(number(1), text(2), text(3))); }},
    {"copy", [] { say(AaFileSicFtpCopy(number(1), text(2), text(3))); }},
    {"copyDir", [] { say(AaFileSicFtpCopyDir(number(1), text(2), text(3))); }},
    {"remove", [] { say(AaFileSicFtpRemove(number(1), text(2))); }},
    {"createDir", [] { say(AaFileSicFtpCreateDir(number(1), text(2))); }},
    {"removeDir", [] { say(AaFileSicFtpRemoveDir(number(1), text(2))); }},
    {"exists", [] { sayWithValue([](u32* type) { return AaFileSicFtpExists(number(1), text(2), type); }); }},
    {"size", [] { sayWithValue([](u32* size) { return AaFileSicFtpGetSize(number(1), text(2), size); }); }},
    {"list", [] { list(AaFileSicFtpList); }},
    {"listRecursive", [] { list(AaFileSicFtpListRecursive); }},

    {"tftpGet", [] { say(AaFileTftpGet(text(1), text(2), text(3))); }},
    {"tftpPut", [] { say(AaFileTftpPut(text(1), text(2), text(3))); }},
    {"tftpGetWithPort", [] { say(AaFileTftpGetWithPort(text(1), number(2), text(3), text(4))); }},
    {"tftpGetExt3", [] { tftp(AaFileTftpGetExt3); }},
    {"tftpPutExt3", [] { tftp(AaFileTftpPutExt3); }},

    {"ftpOpen", [] { sayWithValue(ftpOpen); }},
    {"ftpCancelled", ftpCancelled},
    {"ftpClose", [] { say(AaFileFtpClientClose(number(1))); }},
    {"ftpPut", [] { say(AaFileFtpClientPut(number(1), text(2), text(3), transferType(4))); }},
    {"ftpGet", [] { say(AaFileFtpClientGet(number(1), text(2), text(3), number(4), 0, transferType(5))); }},
    {"ftpDirectory", [] { say(AaFileFtpClientSetCurrentDirectory(number(1), text(2))); }},
    {"ftpOption", ftpOption},
    {"ftpError",
     [] { sayWithValue<i32>([](i32* error) { return AaFileFtpClientGetLastFtpError(number(1), error); }); }},
    {"ftpType",
     [] { sayWithValue([](u32* type) { return AaFileFtpClientGetSessionType(number(1), type); }); }},
};

} // namespace

int main()
{
    qoxApplicationStart();
    converse("up", [](const std::string& line) {
        words = wordsOf(line);
        calls.at(words[0])();
    });
    qoxApplicationStop();
}
