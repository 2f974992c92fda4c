// Messages between two nodes: round trips and one-way throughput, compared with the same datagrams over plain
// sockets. A third measurement uses plain sockets with real-time threads that read and forward, as in a node:
// it shows the scheduler's part of the time.
//
//     ./run -n 2 build/bench/links
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include "Measure.h"
#include <csignal>
#include <sched.h>
#include <semaphore.h>
#include <string>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>

namespace {

// For each size, main times the nodes first and then a forked process behind a socket pair, with
// the same number of rounds. Both use one pattern: a round trip is an echo, and one-way traffic is
// a run of unanswered messages closed by one echo. The last measurement adds a reader thread
// between socket and user on both ends.
constexpr u16 there = 0x1021;
constexpr int rounds = 20000;

void send(u32 cpid, u32 size, u32 self)
{
    void* m = AaSysComMsgCreate(0x0976, size, AaSysComSicadGet(TAaSysComCpid(cpid), there));
    AaSysComMsgSendS(&m, self);
}

// Returns false after a second without an answer, which lets main use it to probe the link.
bool echo(u32 size, u32 self)
{
    send(AASYSCOM_CONTROL_ECHO_CPID, size, self);
    void* m = AaSysComMsgReceive(1000000);
    const bool came = m;
    if (m)
        AaSysComMsgDestroy(&m);
    return came;
}

void measureNodes(u32 size, u32 self)
{
    const double trip = seconds([=] {
        for (int i = 0; i < rounds; ++i)
            echo(size, self);
    });
    const double oneWay = seconds([=] {
        for (int i = 0; i < rounds; ++i)
            send(AASYSCOM_CONTROL_DRAIN_CPID, size, self);
        echo(0, self); // the answer comes after all messages before it
    });
    std::printf("%5u bytes: nodes   round trip %5.1f us, one way %7.0f msg/s %6.0f MB/s\n", size,
                trip / rounds * 1e6, rounds / oneWay, rounds * double(size) / oneWay / 1e6);
}

void measureSockets(u32 size)
{
    int ends[2];
    socketpair(AF_UNIX, SOCK_DGRAM, 0, ends);
    // The 16 additional bytes travel with each datagram, but the printed MB/s count only the
    // payload.
    std::string data(size + 16, 'x');
    const pid_t other = fork();
    if (other == 0) {
        ssize_t n;
        // The first byte chooses: 'e' is sent back, anything else is dropped.
        while ((n = recv(ends[1], data.data(), data.size(), 0)) > 0)
            if (data[0] == 'e')
                ::send(ends[1], data.data(), size_t(n), 0);
        // Leaves without the exit handlers that the child inherited from the application.
        _exit(0);
    }
    const auto exchange = [&] {
        data[0] = 'e';
        ::send(ends[0], data.data(), data.size(), 0);
        recv(ends[0], data.data(), data.size(), 0);
    };
    const double trip = seconds([&] {
        for (int i = 0; i < rounds; ++i)
            exchange();
    });
    const double oneWay = seconds([&] {
        data[0] = 'd';
        for (int i = 0; i < rounds; ++i)
            ::send(ends[0], data.data(), data.size(), 0);
        // The socket keeps the order, so this answer shows that the other process has read all
        // datagrams before it.
        exchange();
    });
    std::printf("             sockets round trip %5.1f us, one way %7.0f msg/s %6.0f MB/s\n",
                trip / rounds * 1e6, rounds / oneWay, rounds * double(size) / oneWay / 1e6);
    // The child holds copies of both ends, so closing them here would not end its recv. It has to
    // be killed, and waitpid then removes it.
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    close(ends[0]);
    close(ends[1]);
}

// Reads a socket in a real-time thread and posts a semaphore for each datagram.
class Reader {
public:
    // The semaphore must exist before the thread starts. The detached thread keeps using this
    // object, so a Reader has to live as long as its thread.
    explicit Reader(int socket)
    {
        sem_init(&arrived_, 0, 0);
        std::thread([this, socket] {
            makeRealTime(5);
            for (char data[200]; recv(socket, data, sizeof data, 0) > 0;)
                sem_post(&arrived_);
        }).detach();
    }
    void wait() { sem_wait(&arrived_); }
    static void makeRealTime(int priority)
    {
        const sched_param parameter{priority};
        pthread_setschedparam(pthread_self(), SCHED_FIFO, &parameter);
    }

private:
    sem_t arrived_;
};

void measureReaders()
{
    int ends[2];
    socketpair(AF_UNIX, SOCK_DGRAM, 0, ends);
    // As long as the datagrams for 100 bytes above, 100 + 16, so the round trips can be compared.
    const char data[116] = {};
    const pid_t other = fork();
    if (other == 0) {
        Reader reader(ends[1]);
        // Ranks above the reader's 5, so on a shared processor the woken thread answers before its
        // reader goes on.
        Reader::makeRealTime(7);
        for (;;) {
            reader.wait();
            ::send(ends[1], data, sizeof data, 0);
        }
    }
    // Static, because its thread is still running when this function returns.
    static Reader reader(ends[0]);
    const double trip = seconds([&] {
        for (int i = 0; i < rounds; ++i) {
            ::send(ends[0], data, sizeof data, 0);
            reader.wait();
        }
    });
    std::printf("             sockets with such readers, round trip %5.1f us\n", trip / rounds * 1e6);
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
}

} // namespace

int main()
{
    qoxApplicationStart();
    const u32 self = AaSysComSicadGet(AaSysComEuUserRegister(0x700), AaSysComGetOwnNid());
    // Repeats until the other node answers, so that connecting is not part of the first
    // measurement.
    while (!echo(0, self))
        ;
    for (const u32 size : {100u, 8000u, 60000u}) {
        measureNodes(size, self);
        std::fflush(stdout);
        measureSockets(size);
    }
    measureReaders();
    qoxApplicationStop();
}
