// Messages between applications of a running node, compared with Boost.Interprocess message_queue and ZeroMQ
// (PAIR sockets over ipc) in the same run:
//
//     QOX_SETTINGS=sys.ce.msgpool.size=32 ./run build/bench/messages [seconds for each figure, 1]
//
// Sender and receiver are processes, each on its own core. The sender writes the payload into the library's
// message, or into a buffer, and the receiver reads its first KiB: more would measure the application, not
// the transport. One way, at most 256 messages and 4 MiB are on their way. The library's receiver sends an
// answer after each half of this window; the alternatives block by themselves. The last column compares the
// rate of each of three pairs at once with the rate of one pair alone. Each figure is the median of many
// short runs, with real-time priority if permitted, because other work on the machine disturbs some of them.
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include <algorithm>
#include <atomic>
#include <bit>
#include <boost/interprocess/ipc/message_queue.hpp>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <sched.h>
#include <string>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>
#include <zmq.h>

namespace {

namespace ipc = boost::interprocess;
using Clock = std::chrono::steady_clock;

constexpr u32 mostPairs = 3, largest = 65000, touched = 1024;
constexpr u32 windowOf(u32 size)
{
    return std::min(256u, (4u << 20) / std::bit_ceil(size));
}
double secondsPerFigure = 1;

// Memory that the processes of a measurement share.
struct Meeting {
    std::atomic<u32> ready;
    std::atomic<u32> addresses[mostPairs][2]; // the SysCom addresses of both ends
    double nanoseconds[mostPairs];
};
Meeting* meeting;
u32 measurements = 0;

std::string nameOf(u32 pair)
{
    return "bench-" + std::to_string(measurements) + "-" + std::to_string(pair);
}

void write(void* bytes, u32 size)
{
    memset(bytes, 1, std::min(size, touched));
}
volatile u64 sink;
void look(const void* bytes, u32 size)
{
    u64 sum = 0, word;
    for (u32 i = 0; i < std::min(size, touched); i += sizeof word) {
        memcpy(&word, static_cast<const u8*>(bytes) + i, sizeof word);
        sum += word;
    }
    sink = sum;
}

// One end of a connection.
struct End {
    virtual ~End() = default;
    virtual void send(u32 size) = 0;
    virtual void receive() = 0;
    // For transports without flow control: called after each half of the window.
    virtual void acknowledge() {}
    virtual void awaitAcknowledgement() {}
};

class Library : public End {
public:
    Library(u32 pair, bool first, u32)
    {
        qoxApplicationStart();
        TAaSysComCpid cpid = 0;
        u32 queueCreated = 0;
        AaSysComComunicationInit(&cpid, &queueCreated);
        auto& addresses = meeting->addresses[pair];
        own_ = addresses[first] = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
        while ((peer_ = addresses[!first]) == 0)
            usleep(100);
    }
    void send(u32 size) override
    {
        void* message = AaSysComMsgCreate(0x2001, size, peer_);
        write(AaSysComMsgGetPayload(message), size);
        AaSysComMsgSendS(&message, own_);
    }
    void receive() override
    {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        look(AaSysComMsgGetPayload(message), AaSysComMsgGetPayloadSize(message));
        AaSysComMsgDestroy(&message);
    }
    void acknowledge() override { send(0); }
    void awaitAcknowledgement() override { receive(); }

private:
    u32 own_, peer_;
};

class Boost : public End {
public:
    Boost(u32 pair, bool first, u32 size) : out_(open(pair, first, size)), in_(open(pair, !first, size)) {}
    void send(u32 size) override
    {
        write(buffer_, size);
        out_.send(buffer_, size, 0);
    }
    void receive() override
    {
        size_t size;
        unsigned priority;
        in_.receive(buffer_, sizeof buffer_, size, priority);
        look(buffer_, u32(size));
    }

private:
    static ipc::message_queue open(u32 pair, bool way, u32 size)
    {
        const std::string name = nameOf(pair) + (way ? "-there" : "-back");
        return {ipc::open_or_create, name.c_str(), windowOf(size), size};
    }
    ipc::message_queue out_, in_;
    u8 buffer_[largest];
};

class ZeroMq : public End {
public:
    ZeroMq(u32 pair, bool first, u32 size)
    {
        const std::string address = "ipc://@" + nameOf(pair);
        const int most = int(windowOf(size) / 2); // in each of the two sockets
        zmq_setsockopt(socket_, ZMQ_SNDHWM, &most, sizeof most);
        zmq_setsockopt(socket_, ZMQ_RCVHWM, &most, sizeof most);
        (first ? zmq_bind : zmq_connect)(socket_, address.c_str());
    }
    void send(u32 size) override
    {
        write(buffer_, size);
        zmq_send(socket_, buffer_, size, 0);
    }
    void receive() override { look(buffer_, u32(zmq_recv(socket_, buffer_, sizeof buffer_, 0))); }

private:
    void* socket_ = zmq_socket(zmq_ctx_new(), ZMQ_PAIR);
    u8 buffer_[largest];
};

enum class Kind { RoundTrip, OneWay };

// Nanoseconds for each message: the median of many short runs.
template <class Step>
double median(u32 perRun, Step step)
{
    std::vector<double> runs;
    const auto end = Clock::now() + std::chrono::duration<double>(secondsPerFigure);
    for (auto start = Clock::now(); start < end;) {
        for (u32 i = 0; i < perRun; ++i)
            step();
        const auto now = Clock::now();
        runs.push_back(std::chrono::duration<double, std::nano>(now - start).count() / perRun);
        start = now;
    }
    std::ranges::nth_element(runs, runs.begin() + long(runs.size() / 2));
    return runs[runs.size() / 2];
}

// One process of a pair. The measuring process ends when it has its figure; then the other one is killed.
template <class Transport>
[[noreturn]] void work(Kind kind, u32 size, u32 pairs, u32 pair, bool measures)
{
    Transport end(pair, measures, size);
    const u32 window = windowOf(size);
    cpu_set_t core;
    CPU_ZERO(&core);
    CPU_SET(1 + 2 * pair + measures, &core);
    sched_setaffinity(0, sizeof core, &core); // fails if the machine has fewer cores
    const sched_param priority{10};
    sched_setscheduler(0, SCHED_FIFO, &priority); // fails without the right to do so
    ++meeting->ready;
    while (meeting->ready < 2 * pairs)
        usleep(100);

    if (kind == Kind::RoundTrip && measures)
        meeting->nanoseconds[pair] = median(16, [&] {
            end.send(size);
            end.receive();
        });
    else if (kind == Kind::RoundTrip)
        for (;;) {
            end.receive();
            end.send(size);
        }
    else if (measures)
        meeting->nanoseconds[pair] = median(8 * window, [&, received = 0u]() mutable {
            end.receive();
            if (++received % (window / 2) == 0)
                end.acknowledge();
        });
    else
        for (u32 sent = 0;; ++sent) {
            if (sent >= window && sent % (window / 2) == 0)
                end.awaitAcknowledgement();
            end.send(size);
        }
    _exit(0);
}

// The mean of all pairs.
template <class Transport>
double measure(Kind kind, u32 size, u32 pairs = 1)
{
    new (meeting) Meeting{};
    ++measurements;
    std::vector<pid_t> measuring, others;
    for (u32 pair = 0; pair < pairs; ++pair)
        for (auto* processes : {&measuring, &others})
            if (const pid_t pid = fork(); pid == 0)
                work<Transport>(kind, size, pairs, pair, processes == &measuring);
            else
                processes->push_back(pid);
    for (const pid_t pid : measuring)
        waitpid(pid, nullptr, 0);
    for (const pid_t pid : others) {
        kill(pid, SIGKILL);
        waitpid(pid, nullptr, 0);
    }
    return std::accumulate(meeting->nanoseconds, meeting->nanoseconds + pairs, 0.0) / pairs;
}

template <class Transport>
void show(const char* name)
{
    const double trip = measure<Transport>(Kind::RoundTrip, 64);
    printf("%-14s %8.2f us", name, trip / 1000);
    double small = 0;
    for (const u32 size : {64u, 1024u, 16u << 10, largest}) {
        const double each = measure<Transport>(Kind::OneWay, size);
        small = size == 64 ? each : small;
        printf(" %9.2f M/s", 1000 / each);
        fflush(stdout);
    }
    printf(" %12.0f %%\n", 100 * small / measure<Transport>(Kind::OneWay, 64, mostPairs));
    fflush(stdout);
}

} // namespace

int main(int argc, char** argv)
{
    if (argc > 1)
        secondsPerFigure = std::atof(argv[1]);
    meeting = static_cast<Meeting*>(
        mmap(nullptr, sizeof(Meeting), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    puts("                round trip  one way, 64 B       1 KiB        16 KiB         65 kB   each of 3 "
         "pairs");
    show<Library>("this library");
    show<Boost>("message_queue");
    show<ZeroMq>("ZeroMQ");
}
