// An application that works through its arguments and prints the results:
//   set NAME VALUE, setlocal NAME VALUE, persist NAME VALUE, delete NAME: u32 tags
//   wait NAME VALUE: until the tag has the value    get NAME: the value, or "-"
//   rad KEY: an R&D value
//   request ID APF PAYLOAD: to the daemon's tag thread, bytes as hexadecimal text; the answer's APF and
//   payload, or "-"
//   many COUNT: public tags many.0, many.1 and so on, until there is a tag "enough"
//   takeaddresses: registers all free addresses, and keeps them until it is killed
//   eager, the first word: during the start, sets the public tag "eager" to 1 once there is many.0
//   early, the first word: sets the public tag "early" during the start, while another process does
//   halt COUNT: sets a public tag so many times, and halts
//   pool: prints how many percent of the message pool are in use
//   fill PERCENT [NAME]: fills the message pool so far, sets the public tag to 1, and waits to be killed
//   notify, unread, requests, flood, subscribeothers, storm: see their functions
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaConfigTagMessages.h"
#include "AaSysMb.h"
#include "Partner.h"
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <thread>

namespace {

void request(u16 id, u32 apf, const char* payload)
{
    const Address self;
    sendHex(AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL), id, payload, self, apf);
    const u16 filter[] = {1, u16(id + 1)};
    void* message = AaSysComMsgReceiveSelective(1'000'000, filter);
    if (!message) {
        puts("-");
    } else {
        printf("%u ", AaSysComMsgGetApf(message));
        printPayload(message);
        puts("");
        AaSysComMsgDestroy(&message);
    }
}

void notify(u32 key, u32 value)
{
    const Address self;
    AaConfigRadSubscribeNotifs(key, self);
    AaConfigRadSetValue(key, value);
    AaConfigRadSetValue(key, value); // the same value must cause no notification
    AaConfigRadSubscribeDomainUpdate(key >> 16, self);
    AaConfigRadSetDefaultValues(key >> 16);
    for (void* message; (message = AaSysComMsgReceive(200'000)); AaSysComMsgDestroy(&message)) {
        const auto* words = static_cast<const u32*>(AaSysComMsgGetPayload(message));
        printf("%x:", AaSysComMsgGetId(message));
        for (u32 i = 0; i < AaSysComMsgGetPayloadSize(message) / sizeof(u32); ++i)
            printf("%x,", words[i]);
    }
    puts("");
}

// Sends all messages that the tag thread knows, with wrong sizes, names, lengths and types.
void storm(u32 count)
{
    constexpr u16 ids[] = {0x08E6, 0x1B96, 0x0BE6, 0x0BE7, 0x1F26, 0x143C, 0x143E, 0x1440};
    constexpr u32 words[] = {0, 1, 2, 3, 4, 0xFFFF, 0x7FFFFFFF, 0xFFFFFFFF};
    std::minstd_rand random(1);
    const Address self;
    const u32 daemon = AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL);
    for (; count; --count) {
        void* message;
        do
            while ((message = AaSysComMsgReceive(0)))
                AaSysComMsgDestroy(&message);
        while (AaSysComGetIpcMessagePoolUsage() > 20 &&
               usleep(1000) == 0); // the messages have to be damaged, but need not fill the pool
        message = AaSysComMsgCreate(ids[random() % std::size(ids)], random() % 400, daemon);
        auto* payload = static_cast<u8*>(AaSysComMsgGetPayload(message));
        const u32 size = AaSysComMsgGetPayloadSize(message);
        for (u32 i = 0; i < size; ++i)
            payload[i] = "storm"[i % 5];
        if (size > 79 && random() % 2)
            payload[random() % 80] = 0;
        if (size > 4 && random() % 2)
            memcpy(payload, &words[random() % std::size(words)], sizeof(u32));
        for (u32 at = 80; at + sizeof(u32) <= size; at += sizeof(u32))
            memcpy(payload + at, &words[random() % std::size(words)], sizeof(u32));
        AaSysComMsgSetApf(message, random() % 4);
        AaSysComMsgSendS(&message, self);
    }
}

// Waits until the daemon's tag thread has handled all earlier messages. Otherwise, they could fill the pool
// on a busy machine.
void awaitTagThread(u32 self)
{
    void* message = AaSysComMsgCreate(AACONFIG_TAG_GET_REQ_MSG, sizeof(SAaConfigTagGetReqMsg),
                                      AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL));
    memset(AaSysComMsgGetPayload(message), 0, sizeof(SAaConfigTagGetReqMsg));
    PrepareSend_SAaConfigTagGetReqMsg(message);
    AaSysComMsgSendS(&message, self);
    const u16 answer[] = {1, AACONFIG_TAG_GET_RESP_MSG};
    message = AaSysComMsgReceiveSelective(AASYSCOM_WAIT_FOREVER, answer);
    AaSysComMsgDestroy(&message);
}

// Subscribes to the public tags and reads nothing until one has been deleted and another set count times.
// Then reads until nothing more comes, and prints whether it got both and from how many messages.
void unread(u32 count)
{
    const Address self;
    AaConfigTagPublicSetU32("unread.gone", 1);
    void* message = AaSysComMsgCreate(0x0BE6, 0, AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL));
    AaSysComMsgSendS(&message, self);
    for (u32 i = 1; i <= count; ++i) {
        AaConfigTagPublicSetU32("unread.count", i);
        if (i == count / 2)
            AaConfigTagPublicDelete("unread.gone");
        if (i % 1000 == 0)
            awaitTagThread(self);
    }
    u32 last = 0, messages = 0;
    bool isGone = false;
    for (; messages < 2 * count; AaSysComMsgDestroy(&message)) {
        message = AaSysComMsgReceive(last == count && isGone ? 200'000 : 5'000'000);
        if (!message)
            break;
        const auto* payload = static_cast<const char*>(AaSysComMsgGetPayload(message));
        const u16 id = AaSysComMsgGetId(message);
        if (id == 0x08E6 && strcmp(payload, "unread.count") == 0)
            memcpy(&last, payload + 88, sizeof last);
        isGone |= id == 0x1B96 && strcmp(payload, "unread.gone") == 0;
        ++messages;
    }
    printf("%s %u\n", last == count && isGone ? "whole" : "lost", messages);
}

// Asks for the public tags in the name of the master and of the echo service.
void subscribeOthers()
{
    for (const u16 cpid : {0x62B, 0x610}) {
        void* message =
            AaSysComMsgCreate(0x0BE6, 0, AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL));
        AaSysComMsgSendS(&message, AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL));
    }
}

// Sends so many requests to set a public tag to this process's tag thread. At most "most" of them are
// unanswered at any time.
void setByRequest(u32 count, u32 most)
{
    const Address self;
    for (u32 sent = 0, answered = 0; answered < count;) {
        if (sent == count || sent - answered == most) {
            void* answer = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
            AaSysComMsgDestroy(&answer);
            ++answered;
            continue;
        }
        void* message = AaSysComMsgCreate(AACONFIG_TAG_SET_REQ_MSG, sizeof(SAaConfigTagSetReqMsg),
                                          AaConfigTagEeGetSicad());
        *static_cast<SAaConfigTagSetReqMsg*>(AaSysComMsgGetPayload(message)) = {
            EAaConfigTagMode_Public, {"requested", EAaConfigTagType_U32, sizeof(u32)}};
        PrepareSend_SAaConfigTagSetReqMsg(message);
        AaSysComMsgSendS(&message, self);
        ++sent;
    }
}

// Sets a tag and subscribes to a message faster than the daemon reads.
void flood(u32 count)
{
    const Address self;
    for (u32 i = 1; i <= count; ++i)
        AaConfigTagPublicSetU32("flood.count", i);
    for (u32 i = 0; i < count; ++i)
        AaSysMbSubscribe(0x2001, self, EAaSysMbSubsMode_NewOnly, EAaSysMbZone_Local);
}

void setDuringStart()
{
    std::thread([] {
        while (!AaConfigTagIsSet("many.0"))
            usleep(100);
        AaConfigTagPublicSetU32("eager", 1);
    }).detach();
}

// A thread that is halted outside a system call may hold a lock that this process needs.
bool isHaltedInCalls(pid_t process)
{
    for (const auto& thread :
         std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/task")) {
        std::string call;
        std::ifstream(thread.path() / "syscall") >> call;
        if (call == "running" || call == "-1")
            return false;
    }
    return true;
}

// Halts the daemon, so that it later reads these values of the tag "early" in this order: the 1 that was set
// before the tag thread started, a 3 as if from another process, and a 2.
void setBesideAnother()
{
    static const pid_t daemon = atoi(getenv("QOX_CE_PID"));
    AaConfigTagPublicSetU32("early", 1);
    AaConfigTagRegister("sys.mw.broker.local.online", [](const char*, const void*, u32) {
        while (kill(daemon, SIGSTOP), usleep(1000), !isHaltedInCalls(daemon)) {
            kill(daemon, SIGCONT);
            usleep(1000);
        }
    });
    std::thread([] {
        while (!AaConfigTagEeGetSicad())
            usleep(100);
        AaConfigTagPublicSetU32("early.begun", 1); // waits for the tag thread
        const Address self;
        void* message = AaSysComMsgCreateInitialized(
            0x08E6, 92, AaSysComSicadGet(AACONFIG_TAG_CPID, AASYSCOM_NODE_LOCAL));
        auto* payload = static_cast<char*>(AaSysComMsgGetPayload(message));
        strcpy(payload, "early");
        const u32 words[] = {sizeof(u32), EAaConfigTagType_U32, 3};
        memcpy(payload + 80, words, sizeof words);
        AaSysComMsgSendS(&message, self);
        AaConfigTagPublicSetU32("early", 2);
        kill(daemon, SIGCONT);
    }).detach();
}

bool has(const char* name, u32 wanted)
{
    u32 value;
    return AaConfigTagGetU32(name, &value) == EAaConfigRet_Ok && value == wanted;
}

} // namespace

int main(int count, char** argv)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    if (count > 1 && strcmp(argv[1], "eager") == 0)
        setDuringStart();
    if (count > 1 && strcmp(argv[1], "early") == 0)
        setBesideAnother();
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
            request(u16(number(argv[1])), number(argv[2]), argv[3]);
            argv += 3;
        } else if (word == "notify") {
            notify(number(argv[1]), number(argv[2]));
            argv += 2;
        } else if (word == "unread") {
            unread(number(*++argv));
        } else if (word == "flood") {
            flood(number(*++argv));
        } else if (word == "requests") {
            const u32 count = number(*++argv);
            setByRequest(count, number(*++argv));
        } else if (word == "many") {
            const u32 count = number(*++argv);
            for (u32 i = 0; i < count; ++i)
                AaConfigTagPublicSetU32(("many." + std::to_string(i)).c_str(), i);
            puts("many");
            while (!AaConfigTagIsSet("enough"))
                usleep(1000);
            for (u32 i = 0; i < count; ++i)
                AaConfigTagPublicDelete(("many." + std::to_string(i)).c_str());
        } else if (word == "fill") {
            for (const u32 percent = number(*++argv); AaSysComGetIpcMessagePoolUsage() < percent;)
                AaSysComMsgCreate(0x3001, 10000, 0);
            puts("full");
            if (*++argv)
                AaConfigTagPublicSetU32(*argv, 1);
            pause();
        } else if (word == "halt") {
            for (u32 i = number(*++argv); i; --i)
                AaConfigTagPublicSetU32("halt.count", i);
            kill(getpid(), SIGSTOP);
        } else if (word == "pool") {
            printf("%u\n", AaSysComGetIpcMessagePoolUsage());
        } else if (word == "takeaddresses") {
            while (AaSysComEuUserRegister(0)) {
            }
            puts("taken");
            for (;; usleep(1000)) // the daemon sometimes releases an address that it used for a moment
                AaSysComEuUserRegister(0);
        } else if (word == "subscribeothers") {
            subscribeOthers();
        } else if (word == "storm") {
            storm(number(*++argv));
        }
    }
    qoxApplicationStop();
}
