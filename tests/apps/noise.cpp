// noise SEED ROUNDS ID...: sends each id to every address of the daemon, with payloads that are cut short,
// empty, all ones, random or made of small numbers, and first a large message. Prints the addresses that were
// given up meanwhile.
#include "AaSysCom.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

std::mt19937 dice;

void fill(u8* payload, u32 size)
{
    const u32 kind = dice() % 5;
    memset(payload, kind == 1 ? 0xFF : kind == 2 ? 'a' : 0, size);
    for (u32 i = 0; kind >= 3 && i < size; ++i)
        payload[i] = u8(kind == 3 ? dice() : dice() % 4 ? 0 : dice() % 4);
}

// Any small size, or one around a power of two: the sanitizer cannot see into the pool, but the transport's
// guard word behind the payload notices a write.
u32 someSize()
{
    return dice() % 2 ? dice() % 40 : (16u << dice() % 8) + dice() % 16;
}

std::vector<u16> addressesOfTheDaemon()
{
    std::vector<u32> users(1 + 0x10000);
    AaSysComUsersQuery(users.data());
    std::vector<u16> cpids;
    for (u32 i = 1; i <= users[0]; ++i) {
        const u32 eu = AaSysComUserQueryEuid(u16(users[i]));
        const std::string task = "/proc/" + std::string(getenv("QOX_CE_PID")) + "/task/" + std::to_string(eu);
        if (access(task.c_str(), F_OK) == 0)
            cpids.push_back(u16(users[i]));
    }
    return cpids;
}

// Discards the answers while it waits. Returns false if the address is gone or its EU never reads, as EUs
// that only publish.
bool waitUntilRead(u16 cpid)
{
    for (int tries = 0; tries < 3000; ++tries) {
        while (void* answer = AaSysComMsgReceive(0))
            AaSysComMsgDestroy(&answer);
        const u32 eu = AaSysComUserQueryEuid(cpid);
        if (!eu || AaSysComGetQueueLength(eu) == 0)
            return eu;
        usleep(1000);
    }
    return false;
}

} // namespace

int main(int argc, char** argv)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    qoxApplicationStart();
    dice.seed(u32(atoi(argv[1])));
    u16 own = 0;
    u32 queue = 0;
    AaSysComComunicationInit(&own, &queue);
    const u16 nid = AaSysComGetOwnNid();
    AaSysComEeEnableLargeMessageSupport();
    for (const u16 cpid : addressesOfTheDaemon()) {
        if (void* large = AaSysComLargeMsgCreate(0x3000, 100000, AaSysComSicadGet(cpid, nid)))
            AaSysComMsgSendS(&large, AaSysComSicadGet(own, nid)); // most EUs refuse it
        for (int i = 3; i < argc; ++i) {
            for (int round = atoi(argv[2]); round--;) {
                const u32 size = someSize();
                void* message = AaSysComMsgCreate(u16(atoi(argv[i])), size, AaSysComSicadGet(cpid, nid));
                fill(static_cast<u8*>(AaSysComMsgGetPayload(message)), size);
                AaSysComMsgSendS(&message, AaSysComSicadGet(own, nid));
            }
            if ((i % 16 == 0 || i + 1 == argc) && !waitUntilRead(cpid)) {
                if (!AaSysComUserQueryEuid(cpid))
                    printf("0x%X\n", cpid);
                break;
            }
        }
    }
    qoxApplicationStop();
}
