// Sends 10 MB to an application of another node: as one large message, and as plain messages of the largest
// size, each with an acknowledgement. The time of the large message ends when the receiver has it, and is
// printed with and without filling the payload. Plain messages are copied from and to memory that is in use.
//
//     ./run -n 2 build/bench/large
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// The process started by hand measures, and starts a second copy of itself on the other node as
// the sink. The two run in lockstep: for each acknowledge in sink there is one
// awaitAcknowledgement in measure, in the same order. A change to one loop therefore needs the
// same change in the other, or a side waits 20 s and gives up.
constexpr u32 size = 10'000'000, rounds = 20, patienceUs = 20'000'000;
constexpr u16 nodes[] = {0x1011, 0x1021}, cpid = 0x700, id = 0x2004;
u32 own, other;
// Filling it with ones touches all its pages before the timing starts.
std::vector<u8> data(size, 1);

double now()
{
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

void* receive()
{
    void* message = AaSysComMsgReceive(patienceUs);
    if (!message) {
        std::fputs("the other node is silent\n", stderr);
        _exit(1);
    }
    return message;
}

void acknowledge()
{
    AaSysComMsgSendC32(id, nullptr, 0, other, own);
}

void awaitAcknowledgement()
{
    void* message = receive();
    AaSysComMsgDestroy(&message);
}

void sink()
{
    // Tells measure that the sink is running, so starting it is not timed.
    acknowledge();
    for (u32 round = 0; round < rounds; ++round) {
        void* message = receive();
        // The first acknowledgement stops the clock on arrival. The second follows the release, so
        // that this work is in neither time and is over before the plain messages begin.
        acknowledge();
        AaSysComMsgDestroy(&message);
        acknowledge();
        for (u32 done = 0; done < size; AaSysComMsgDestroy(&message)) {
            message = receive();
            std::memcpy(&data[done], AaSysComMsgGetPayload(message), AaSysComMsgGetPayloadSize(message));
            done += AaSysComMsgGetPayloadSize(message);
            acknowledge();
        }
    }
}

void measure()
{
    double whole = 1e9, sending = 1e9, plain = 1e9;
    awaitAcknowledgement();
    for (u32 round = 0; round < rounds; ++round) {
        const double start = now();
        void* message = AaSysComLargeMsgCreate(id, size, other);
        std::memcpy(AaSysComMsgGetPayload(message), data.data(), size);
        // whole counts from before the creation and the copy, sending only from here.
        const double made = now();
        AaSysComMsgSendS(&message, own);
        awaitAcknowledgement();
        whole = std::min(whole, now() - start);
        sending = std::min(sending, now() - made);
        awaitAcknowledgement();

        const double plainStart = now();
        // The last piece takes what is left: with a step of 65,000, 153 full messages are followed
        // by one of 55,000 bytes.
        for (u32 done = 0, step = AaSysComMsgGetMaxPayload(); done < size; done += step) {
            AaSysComMsgSendC32(id, &data[done], std::min(step, size - done), other, own);
            awaitAcknowledgement();
        }
        plain = std::min(plain, now() - plainStart);
    }
    // A factor below 1 means that the large message is faster.
    std::printf(
        "plain messages %.1f ms; a large one %.1f ms (%.2f times), with its making %.1f ms (%.2f times)\n",
        plain, sending, sending / plain, whole, whole / plain);
}

} // namespace

int main(int argc, char** argv)
{
    const bool isSink = argc > 1;
    qoxApplicationStart();
    AaSysComEuEnableLargeMessageSupport();
    AaSysComMsgQueueCreate();
    own = AaSysComSicadGet(AaSysComEuUserRegister(cpid), nodes[isSink]);
    other = AaSysComSicadGet(cpid, nodes[!isSink]);
    if (isSink) {
        sink();
    } else {
        const std::string command =
            "$QOX_NODE/../node2/enter " + std::filesystem::absolute(argv[0]).string() + " sink";
        FILE* otherSide = popen(command.c_str(), "r");
        measure();
        // Waits until the sink has ended, before this side stops its own application.
        pclose(otherSide);
    }
    qoxApplicationStop();
}
