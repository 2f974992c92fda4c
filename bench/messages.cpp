// Messages between two processes on two cores: the library beside Boost.Interprocess message_queue and an
// AF_UNIX SEQPACKET pair, and the bare hand-over of an offset under a robust mutex and a condition variable.
//
//     messages [seconds per figure, 0.3] [only this one]
//
// Round trip: one message goes over and comes back; receiver and sender both see the whole payload in place
// or in their own buffer. One way: a stream with at most 32 messages in flight. Microseconds per message: the
// median and, in brackets, the best tenth of many short runs, because other work on the machine disturbs some
// of them.
#include "IPC.h"
#include <boost/interprocess/ipc/message_queue.hpp>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <pthread.h>
#include <sched.h>
#include <string>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace ipc = boost::interprocess;
using Clock = std::chrono::steady_clock;

static double secondsPerFigure = 0.3;
constexpr u32 Window = 32;

static void pinTo(int core)
{
    cpu_set_t set;
    CPU_ZERO(&set);
    CPU_SET(core, &set);
    sched_setaffinity(0, sizeof set, &set);
}

// One side of a connection; size bytes go over with each call. Every transport writes and reads the first and
// last byte of what it hands over, as a user would at least.
struct Side {
    virtual ~Side() = default;
    virtual void send(u32 size) = 0;
    virtual void receive() = 0;
    virtual void answer(u32 size) // what came goes back
    {
        receive();
        send(size);
    }
};

struct Transport {
    const char* name;
    std::function<std::unique_ptr<Side>(bool first)> open; // in each process, after the fork
};

// Shared by the two processes of a measurement.
struct Meeting {
    std::atomic<u32> ready;
    std::atomic<u32> ids[2];
    std::atomic<bool> stop;
    std::atomic<u64> received;
    pthread_mutex_t mutex[2];
    pthread_cond_t condition[2];
    u32 offset[2];
};
static Meeting* meeting;

static void touch(u8* bytes, u32 size, u8 value)
{
    bytes[16] = bytes[size - 1] = value;
}
static volatile u8 sink;
static void look(const u8* bytes, u32 size)
{
    sink = u8(bytes[16] + bytes[size - 1]);
}

struct Library : Side {
    explicit Library(bool first) : me(first ? 0 : 1)
    {
        IPC_InitEe(first ? "first" : "second");
        IPC_LateInit();
        IPC_msgQueueCreate(nullptr, 0);
        meeting->ids[me] = u32(gettid());
        while (meeting->ids[1 - me] == 0)
            usleep(100);
        peer = meeting->ids[1 - me];
    }
    ~Library() override { IPC_msgQueueDestroy(); }
    void send(u32 size) override
    {
        void* message = IPC_msgBufAlloc(size, 1, 0);
        touch(static_cast<u8*>(message), size, 1);
        IPC_send(&message, peer);
    }
    void receive() override
    {
        u32 size;
        void* message = IPC_receive(&size);
        look(static_cast<u8*>(message), size);
        IPC_msgBufFree(&message);
    }
    void answer(u32) override
    {
        u32 size;
        void* message = IPC_receive(&size);
        look(static_cast<u8*>(message), size);
        IPC_send(&message, peer);
    }
    int me;
    u32 peer;
};

struct Boost : Side {
    explicit Boost(bool first) : first(first), there(ipc::open_only, name(0)), back(ipc::open_only, name(1))
    {
    }
    static const char* name(int way)
    {
        static std::string names[] = {"qox-bench-0-" + std::to_string(getppid()),
                                      "qox-bench-1-" + std::to_string(getppid())};
        return names[way].c_str();
    }
    void send(u32 size) override
    {
        touch(buffer, size, 1);
        (first ? there : back).send(buffer, size, 0);
    }
    void receive() override
    {
        size_t size;
        unsigned priority;
        (first ? back : there).receive(buffer, sizeof buffer, size, priority);
        look(buffer, u32(size));
    }
    bool first;
    ipc::message_queue there, back;
    u8 buffer[65536];
};

struct Socket : Side {
    explicit Socket(int fd) : fd(fd) {}
    void send(u32 size) override
    {
        touch(buffer, size, 1);
        if (::send(fd, buffer, size, 0) < 0)
            _exit(1);
    }
    void receive() override
    {
        ssize_t size = recv(fd, buffer, sizeof buffer, 0);
        if (size <= 0)
            _exit(0);
        look(buffer, u32(size));
    }
    int fd;
    u8 buffer[65536];
};

// The least that a hand-over under locks can cost: one number, no queue, no memory to manage.
struct Bare : Side {
    explicit Bare(bool first) : me(first ? 0 : 1) {}
    void send(u32) override { put(1 - me, 1); }
    void receive() override
    {
        pthread_mutex_lock(&meeting->mutex[me]);
        while (meeting->offset[me] == 0)
            pthread_cond_wait(&meeting->condition[me], &meeting->mutex[me]);
        meeting->offset[me] = 0;
        pthread_mutex_unlock(&meeting->mutex[me]);
    }
    void put(int to, u32 offset)
    {
        pthread_mutex_lock(&meeting->mutex[to]);
        meeting->offset[to] = offset;
        pthread_cond_signal(&meeting->condition[to]);
        pthread_mutex_unlock(&meeting->mutex[to]);
    }
    int me;
};

static void resetMeeting()
{
    new (meeting) Meeting{};
    pthread_mutexattr_t mutexAttributes;
    pthread_mutexattr_init(&mutexAttributes);
    pthread_mutexattr_setpshared(&mutexAttributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&mutexAttributes, PTHREAD_MUTEX_ROBUST);
    pthread_condattr_t conditionAttributes;
    pthread_condattr_init(&conditionAttributes);
    pthread_condattr_setpshared(&conditionAttributes, PTHREAD_PROCESS_SHARED);
    for (int i = 0; i < 2; ++i) {
        pthread_mutex_init(&meeting->mutex[i], &mutexAttributes);
        pthread_cond_init(&meeting->condition[i], &conditionAttributes);
    }
}

static void await(u32 count)
{
    ++meeting->ready;
    while (meeting->ready < count)
        usleep(100);
}

struct Figure {
    double median, best;
};

// Runs both sides in processes of their own. The first one reports microseconds per message.
static Figure measure(const Transport& transport, u32 size, bool roundTrip)
{
    resetMeeting();
    int result[2];
    if (pipe(result) != 0)
        return {};
    pid_t second = fork();
    if (second == 0) {
        pinTo(2);
        auto side = transport.open(false);
        await(2);
        for (u64 count = 1;; ++count) {
            if (roundTrip)
                side->answer(size);
            else
                side->receive();
            meeting->received.store(count, std::memory_order_release);
        }
    }
    pid_t first = fork();
    if (first == 0) {
        pinTo(1);
        auto side = transport.open(true);
        await(2);
        u64 sent = 0;
        auto one = [&] {
            side->send(size);
            ++sent;
            if (roundTrip)
                side->receive();
            else
                while (sent - meeting->received.load(std::memory_order_acquire) >= Window)
                    __builtin_ia32_pause();
        };
        std::vector<double> runs;
        auto end = Clock::now() + std::chrono::duration<double>(secondsPerFigure);
        while (Clock::now() < end) {
            auto start = Clock::now();
            for (int i = 0; i < 100; ++i)
                one();
            runs.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count() / 100);
        }
        runs.erase(runs.begin(), runs.begin() + long(runs.size() / 10)); // warming up
        std::sort(runs.begin(), runs.end());
        Figure figure{runs[runs.size() / 2], runs[runs.size() / 10]};
        if (write(result[1], &figure, sizeof figure) < 0)
            _exit(1);
        _exit(0);
    }
    Figure figure{};
    close(result[1]);
    if (read(result[0], &figure, sizeof figure) < 0)
        figure = {};
    close(result[0]);
    waitpid(first, nullptr, 0);
    kill(second, SIGKILL);
    waitpid(second, nullptr, 0);
    return figure;
}

int main(int argc, char** argv)
{
    if (argc > 1)
        secondsPerFigure = std::atof(argv[1]);
    setenv("QOX_CE_NAME", ("bench" + std::to_string(getpid())).c_str(), 1);
    setenv("QOX_EARLY_LOGFILE", "/dev/null", 0);
    meeting = static_cast<Meeting*>(
        mmap(nullptr, sizeof(Meeting), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    pid_t ce = fork(); // the node's daemon keeps out of the way
    if (ce == 0) {
        IPC_InitCe();
        IPC_InitEe("QOX");
        IPC_LateInit();
        kill(getpid(), SIGSTOP);
        IPC_ExitCe();
        _exit(0);
    }
    waitpid(ce, nullptr, WUNTRACED);

    int pair[2];
    std::vector<Transport> transports = {
        {"this library", [](bool first) { return std::make_unique<Library>(first); }},
        {"message_queue", [](bool first) -> std::unique_ptr<Side> { return std::make_unique<Boost>(first); }},
        {"SEQPACKET",
         [&](bool first) -> std::unique_ptr<Side> { return std::make_unique<Socket>(pair[first ? 0 : 1]); }},
        {"bare hand-over", [](bool first) -> std::unique_ptr<Side> { return std::make_unique<Bare>(first); }},
    };
    for (bool roundTrip : {true, false}) {
        std::printf("\n%-16s", roundTrip ? "round trip, us" : "one way, us");
        for (u32 size : {64u, 1024u, 16384u, 65484u})
            std::printf("%15u B", size);
        std::printf("\n");
        for (auto& transport : transports) {
            if ((!roundTrip && transport.name == std::string("bare hand-over")) ||
                (argc > 2 && std::strcmp(argv[2], transport.name) != 0))
                continue;
            std::printf("%-16s", transport.name);
            for (u32 size : {64u, 1024u, 16384u, 65484u}) {
                if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, pair) != 0)
                    return 1;
                std::string names[] = {"qox-bench-0-" + std::to_string(getpid()),
                                       "qox-bench-1-" + std::to_string(getpid())};
                for (auto& name : names) {
                    ipc::message_queue::remove(name.c_str());
                    ipc::message_queue(ipc::create_only, name.c_str(), Window, size);
                }
                Figure figure = measure(transport, size, roundTrip);
                std::printf("%8.2f (%6.2f)", figure.median, figure.best);
                std::fflush(stdout);
                for (auto& name : names)
                    ipc::message_queue::remove(name.c_str());
                close(pair[0]);
                close(pair[1]);
            }
            std::printf("\n");
        }
    }
    kill(ce, SIGCONT);
    waitpid(ce, nullptr, 0);
    for (auto& entry : std::filesystem::directory_iterator("/dev/shm"))
        if (entry.path().string().ends_with("-bench" + std::to_string(getpid())))
            std::filesystem::remove(entry.path());
    return 0;
}
