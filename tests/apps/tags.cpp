// An application that works through its arguments and prints what it finds:
//   set NAME VALUE, setlocal NAME VALUE, persist NAME VALUE, delete NAME: u32 tags
//   wait NAME VALUE: until the tag has the value    get NAME: the value, or "-"
//   rad KEY: an R&D value
//   request ID APF PAYLOAD: to the daemon's tag thread, bytes as hexadecimal text; the answer's APF and
//   payload, or "-" stay: until it is killed
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaConfigTagMessages.h"
#include "AaSysCom.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unistd.h>

namespace {

u32 number(const char* text)
{
    return u32(strtoul(text, nullptr, 0));
}

std::string bytes(const char* hex)
{
    std::string result;
    for (; hex[0] && hex[1]; hex += 2)
        result += char(strtoul(std::string(hex, 2).c_str(), nullptr, 16));
    return result;
}

void request(u16 id, u32 apf, const std::string& payload)
{
    u16 cpid = 0;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    void* message =
        AaSysComMsgCreate(id, u32(payload.size()), AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL));
    memcpy(AaSysComMsgGetPayload(message), payload.data(), payload.size());
    AaSysComMsgSetApf(message, apf);
    AaSysComMsgSendS(&message, AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL));
    const u16 filter[] = {1, u16(id + 1)};
    message = AaSysComMsgReceiveSelective(500'000, filter);
    if (!message) {
        puts("-");
    } else {
        printf("%u ", AaSysComMsgGetApf(message));
        const auto* answer = static_cast<const u8*>(AaSysComMsgGetPayload(message));
        for (u32 i = 0; i < AaSysComMsgGetPayloadSize(message); ++i)
            printf("%02x", answer[i]);
        puts("");
        AaSysComMsgDestroy(&message);
    }
    AaSysComComunicationUnInit(&cpid, &created);
}

bool has(const char* name, u32 wanted)
{
    u32 value;
    return AaConfigTagGetU32(name, &value) == EAaConfigRet_Ok && value == wanted;
}

} // namespace

int main(int, char** argv)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    qoxApplicationStart();
    while (*++argv) {
        const std::string word = *argv;
        if (word == "set") {
            printf("%d\n", AaConfigTagPublicSetU32(argv[1], number(argv[2])));
            argv += 2;
        } else if (word == "setlocal") {
            printf("%d\n", AaConfigTagSetU32(argv[1], number(argv[2])));
            argv += 2;
        } else if (word == "persist") {
            printf("%d\n", AaConfigTagPersistentSetU32(argv[1], number(argv[2])));
            argv += 2;
        } else if (word == "delete") {
            printf("%d\n", AaConfigTagPublicDelete(*++argv));
        } else if (word == "wait") {
            for (int i = 0; i < 5000 && !has(argv[1], number(argv[2])); ++i)
                usleep(1000);
            printf("%s\n", has(argv[1], number(argv[2])) ? "there" : "missing");
            argv += 2;
        } else if (word == "get") {
            u32 value;
            const EAaConfigRet result = AaConfigTagGetU32(*++argv, &value);
            puts(result ? "-" : std::to_string(value).c_str());
        } else if (word == "rad") {
            printf("%u\n", AaConfigRadGetValue(number(*++argv)));
        } else if (word == "request") {
            request(u16(number(argv[1])), number(argv[2]), bytes(argv[3]));
            argv += 3;
        } else if (word == "stay") {
            for (;;)
                pause();
        }
    }
    qoxApplicationStop();
}
