// Messages between two nodes: round trips and one-way throughput, compared with the same datagrams over plain
// sockets. A third measurement uses plain sockets with real-time threads that read and forward, as in a node:
// it shows the scheduler's part of the time.
//
//     ./run -n 2 build/bench/links
#include "AaConfigTag.h"
#include "AaMem.h"
#include "AaStartup.h"
#include "AaSysCom.h"
#include "IPC.h"
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <sched.h>
#include <semaphore.h>
#include <string>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr u16 here = 0x1011, there = 0x1201;
constexpr int rounds = 20000;
std::string run; // names this run's nodes and folder

template <class Run>
double seconds(Run&& run)
{
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void startNode(u16 nid)
{
    setenv("QOX_CE_NAME", (run + "-" + std::to_string(nid)).c_str(), 1);
    AaStartupSetStartupMode(0);
    AaMemCeInit();
    AaMemEeInit();
    AaConfigTagSetU32("sys.ce.msgpool.size", 64);
    AaConfigTagSetU16("qox.service.aasyscom.dyncpidstart", 0x400);
    AaConfigTagSetU16("qox.service.aasyscom.dyncpidend", 0x4FF);
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", nid);
    IPC_InitCe();
    IPC_InitEe("bench");
    AaSysComInit();
    AaSysComInitEe();
}

void send(u32 cpid, u32 size, u32 self)
{
    void* m = AaSysComMsgCreate(0x0976, size, AaSysComSicadGet(TAaSysComCpid(cpid), there));
    AaSysComMsgSendS(&m, self);
}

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
    std::string data(size + 16, 'x');
    const pid_t other = fork();
    if (other == 0) {
        ssize_t n;
        while ((n = recv(ends[1], data.data(), data.size(), 0)) > 0)
            if (data[0] == 'e')
                ::send(ends[1], data.data(), size_t(n), 0);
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
        exchange();
    });
    std::printf("             sockets round trip %5.1f us, one way %7.0f msg/s %6.0f MB/s\n",
                trip / rounds * 1e6, rounds / oneWay, rounds * double(size) / oneWay / 1e6);
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    close(ends[0]);
    close(ends[1]);
}

// Reads a socket in a real-time thread and posts a semaphore for each datagram.
class Reader {
public:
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
    const char data[116] = {};
    const pid_t other = fork();
    if (other == 0) {
        Reader reader(ends[1]);
        Reader::makeRealTime(7);
        for (;;) {
            reader.wait();
            ::send(ends[1], data, sizeof data, 0);
        }
    }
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
    namespace fs = std::filesystem;
    run = "bench" + std::to_string(getpid());
    const fs::path folder = fs::temp_directory_path() / run;
    fs::create_directory(folder);
    setenv("QOX_SYSCOM_NET", folder.c_str(), 1);
    setenv("PEXO_STATE", (folder / "board").c_str(), 1);
    const pid_t other = fork();
    if (other == 0) {
        startNode(there);
        for (;;)
            pause();
    }
    startNode(here);
    const u32 self = AaSysComSicadGet(AaSysComEuUserRegister(0), here);
    while (!echo(0, self))
        ;
    for (const u32 size : {100u, 8000u, 60000u}) {
        measureNodes(size, self);
        std::fflush(stdout);
        measureSockets(size);
    }
    measureReaders();
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    fs::remove_all(folder);
    for (const auto& entry : fs::directory_iterator("/dev/shm"))
        if (entry.path().string().find("-" + run + "-") != std::string::npos)
            fs::remove(entry.path());
    std::fflush(stdout);
    _exit(0);
}
