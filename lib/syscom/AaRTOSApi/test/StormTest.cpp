// Four processes with four EUs each send messages to one another at random, while processes are killed and
// started again. Each receiver must get the messages of each sender complete, in order and without a gap.
#include "AaRTOSLargeBlocks.h"
#include "Node.h"
#include <algorithm>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <random>
#include <sys/mman.h>

namespace {

constexpr u32 processCount = 4, eusPerProcess = 4, euCount = processCount * eusPerProcess;

struct Board {
    std::atomic<u32> stop;
    struct Eu {
        std::atomic<u32> id;
        std::atomic<u32> life; // grows with each restart
        std::atomic<u32> finished;
        std::atomic<u64> received;
        std::atomic<u64> sentTo[euCount]; // since the last restart of either EU
        std::atomic<u64> gotFrom[euCount];
    } eus[euCount];
    std::atomic<u32> faults;
    char fault[200];

    void report(const char* format, auto... values)
    {
        if (faults++ == 0)
            snprintf(fault, sizeof fault, format, values...);
    }
};

Board* openBoard(const std::string& folder)
{
    int fd = open((folder + "/board").c_str(), O_RDWR | O_CREAT, 0600);
    if (ftruncate(fd, sizeof(Board)) != 0)
        abort();
    auto* board =
        static_cast<Board*>(mmap(nullptr, sizeof(Board), PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    close(fd);
    return board;
}

struct Letter {
    u8 sysComHeader[16];
    u32 sender, senderLife, receiverLife, sum;
    u64 sequence;
    u8 text[];
};

u32 sumOf(const Letter& letter, u32 size)
{
    u32 sum = 2166136261u ^ u32(letter.sequence);
    for (u32 i = 0; i < size - sizeof(Letter); i += 61)
        sum = (sum ^ letter.text[i]) * 16777619u;
    return sum;
}

class Player {
public:
    Player(Board& board, u32 index)
        : board_(board), me_(board.eus[index]), index_(index), random_(index + getpid())
    {
    }

    void play(u64 letters)
    {
        life_ = me_.life;
        for (u64 sent = 0; board_.stop == 0; ++sent) {
            if (sent == letters)
                me_.finished = 1;
            if (sent < letters)
                write(u32(random_() % euCount));
            while (readOne(sent < letters ? 0 : 20)) {
            }
            if (letters != ~u64(0) && complete())
                return;
        }
    }

private:
    void write(u32 to)
    {
        const u32 life = board_.eus[to].life, target = board_.eus[to].id; // read in this order
        while (IPC_msgQueueLengthGet(target) > 20 && target == board_.eus[to].id && board_.stop == 0)
            readOne(1);
        if (target == 0 || life != board_.eus[to].life)
            return;
        u32 size = u32(sizeof(Letter) + random_() % 8000);
        auto* letter = static_cast<Letter*>(IPC_msgBufAlloc(size, 7, 0));
        if (letter == nullptr)
            return board_.report("no memory");
        if (life != lives_[to]) {
            lives_[to] = life;
            me_.sentTo[to] = 0;
        }
        letter->sender = index_;
        letter->senderLife = life_;
        letter->receiverLife = life;
        letter->sequence = me_.sentTo[to];
        std::memset(letter->text, int(random_()), size - sizeof(Letter));
        letter->sum = sumOf(*letter, size);
        void* message = letter;
        IPC_send(&message, target);
        ++me_.sentTo[to];
    }

    bool readOne(u32 timeout)
    {
        u32 size = 0;
        void* message = IPC_receiveWithTimeout(timeout, &size);
        if (message == nullptr)
            return false;
        auto& letter = *static_cast<Letter*>(message);
        u32 from = letter.sender;
        if (letter.receiverLife == life_) {
            if (letter.senderLife != known_[from]) {
                known_[from] = letter.senderLife;
                me_.gotFrom[from] = 0;
            }
            if (letter.sum != sumOf(letter, size))
                board_.report("EU %u: damaged letter from %u", index_, from);
            if (letter.sequence != me_.gotFrom[from])
                board_.report("EU %u: letter %u from %u instead of %u", index_, u32(letter.sequence), from,
                              u32(me_.gotFrom[from]));
        }
        me_.gotFrom[from] = letter.sequence + 1;
        ++me_.received;
        IPC_msgBufFree(&message);
        return true;
    }

    bool complete() const
    {
        for (u32 other = 0; other < euCount; ++other)
            if (board_.eus[other].finished == 0 || board_.eus[other].sentTo[index_] != me_.gotFrom[other])
                return false;
        return true;
    }

    Board& board_;
    Board::Eu& me_;
    u32 index_, life_ = 0;
    u32 lives_[euCount] = {}, known_[euCount] = {};
    std::minstd_rand random_;
};

} // namespace

// args: folder, first EU, number of EUs, letters of each EU (-1: until the test stops it)
AA_CHILD(ipcStorm)
{
    Board& board = *openBoard(args[0]);
    const u32 first = u32(std::stoul(args[1]));
    const u32 count = u32(std::stoul(args[2]));
    const u64 letters = u64(std::stoll(args[3]));
    IPC_InitEe("storm");
    std::vector<std::thread> threads;
    for (u32 i = first; i < first + count; ++i)
        threads.emplace_back([&board, i, letters] {
            if (IPC_msgQueueCreate(nullptr, 0) != 1)
                board.report("no queue");
            board.eus[i].id = 0;
            ++board.eus[i].life;
            board.eus[i].id = u32(gettid());
            while (std::any_of(board.eus, board.eus + euCount, [](auto& eu) { return eu.id == 0; }))
                usleep(100);
            Player(board, i).play(letters);
            IPC_msgQueueDestroy();
        });
    for (auto& thread : threads)
        thread.join();
    return 0;
}

// Returns a number from the environment, which allows longer runs by hand.
static long fromEnvironment(const char* name, long usual)
{
    const char* wanted = getenv(name);
    return wanted != nullptr ? atol(wanted) : usual;
}

class AaRTOSApiStorm : public testing::Test {
protected:
    std::unique_ptr<TestProcess> start(u32 process, i64 letters, u32 eus = eusPerProcess)
    {
        return std::make_unique<TestProcess>(
            "ipcStorm", std::vector{node.name.folder(), std::to_string(process * eusPerProcess),
                                    std::to_string(eus), std::to_string(letters)});
    }
    Node node;
    Board& board = *openBoard(node.name.folder());
    const i32 free = IPC_msgPoolFreeSizeGet();
    std::unique_ptr<TestProcess> processes[processCount];
};

TEST_F(AaRTOSApiStorm, LosesNothing)
{
    const long letters = fromEnvironment("QOX_TEST_LETTERS", 1500); // of each EU
    for (u32 i = 0; i < processCount; ++i)
        processes[i] = start(i, letters);
    for (auto& process : processes)
        EXPECT_EQ(0, process->wait(20000 + int(letters) * 5));
    EXPECT_EQ(0u, board.faults) << board.fault;
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

// Like LosesNothing, but in one process, so that a thread sanitizer sees sender and receiver.
TEST_F(AaRTOSApiStorm, LosesNothingBetweenThreads)
{
    EXPECT_EQ(0, start(0, 1000, euCount)->wait(20000));
    EXPECT_EQ(0u, board.faults) << board.fault;
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

TEST_F(AaRTOSApiStorm, SurvivesKilledProcesses)
{
    for (u32 i = 0; i < processCount; ++i)
        processes[i] = start(i, -1);
    std::minstd_rand random{u32(getpid())};
    for (long kills = fromEnvironment("QOX_TEST_KILLS", 12); kills > 0 && board.faults == 0; --kills) {
        usleep(useconds_t(20000 + random() % 60000));
        u32 victim = u32(random() % processCount);
        processes[victim]->kill(SIGKILL);
        processes[victim]->wait();
        processes[victim] = start(victim, -1);
        // The other processes go on, and soon the new one does, too.
        u64 before[euCount];
        for (u32 i = 0; i < euCount; ++i)
            before[i] = board.eus[i].received;
        ASSERT_TRUE(waitFor([&] {
            for (u32 i = 0; i < euCount; ++i)
                if (board.eus[i].received == before[i])
                    return false;
            return true;
        })) << "somebody stands still";
    }
    board.stop = 1;
    for (auto& process : processes)
        EXPECT_EQ(0, process->wait(5000));
    EXPECT_EQ(0u, board.faults) << board.fault;
    IPC_InitEe("QOX");
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

// Each allocation succeeds while there is room, even if only in blocks that other threads have released. A
// failure would end the process.
TEST_F(AaRTOSApiStorm, ANearlyFullPoolServesAllThreads)
{
    constexpr u32 threadCount = 8, spare = 4, block = 4096;
    std::vector<void*> held;
    while (IPC_msgPoolFreeSizeGet() >= i32((threadCount + spare + 1) * block))
        held.push_back(IPC_msgBufAlloc(block - 100, 1, 0));
    const long turns = fromEnvironment("QOX_TEST_LETTERS", 100000);
    {
        std::vector<std::unique_ptr<Eu>> threads;
        for (u32 i = 0; i < threadCount; ++i)
            threads.push_back(std::make_unique<Eu>([turns, i] {
                std::minstd_rand random{i + 1};
                for (long turn = 0; turn < turns; ++turn) {
                    void* message = IPC_msgBufAlloc(u32(random() % (block - 100)), 2, 0);
                    ASSERT_NE(nullptr, message);
                    IPC_msgBufFree(&message);
                }
            }));
    }
    for (void*& message : held)
        IPC_msgBufFree(&message);
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

// The messages that threads keep must not each split a large block.
TEST(AaRTOSApi, KeptMessagesLeaveRoomForLongOnes)
{
    Node node;
    std::atomic<u32> keeping = 0;
    std::atomic<bool> done = false;
    std::vector<std::unique_ptr<Eu>> threads;
    for (u32 i = 1; i <= 70; ++i) {
        threads.push_back(std::make_unique<Eu>([&] {
            void* messages[64];
            for (void*& message : messages)
                message = IPC_msgBufAlloc(900, 1, 0);
            for (u32 k = 1; k < std::size(messages); ++k)
                IPC_msgBufFree(&messages[k]);
            ++keeping;
            waitFor([&] { return done.load(); });
        }));
        ASSERT_TRUE(waitFor([&] { return keeping == i; }));
    }
    EXPECT_TRUE(AaRtos::poolHasRoom(u64(IPC_msgPoolTotalSizeGet()) / 4, 60000));
    done = true;
}

AA_CHILD(ipcFlood)
{
    IPC_InitEe("flood");
    for (;;) {
        void* message = IPC_msgBufAlloc(100, 1, 0);
        IPC_send(&message, u32(std::stoul(args[0])));
    }
}

TEST(AaRTOSApi, DaemonSurvivesAFloodOfUnreadMessages)
{
    Node node;
    ASSERT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    EXPECT_EQ(-SIGABRT, TestProcess("ipcFlood", {std::to_string(self())}).wait());
    EXPECT_NE(nullptr, IPC_msgBufAlloc(100, 1, 0));
}

TEST(AaRTOSApi, FastSendersWaitWhileThePoolIsNearlyFull)
{
    Node node;
    std::atomic<bool> done = false;
    Eu reader([&] {
        for (; !done; usleep(1000))
            for (u32 size; void* message = IPC_receiveWithTimeout(0, &size);)
                IPC_msgBufFree(&message);
    });
    const auto sendMany = [&] {
        for (u32 left = 5000; left != 0; --left) {
            void* message = IPC_msgBufAlloc(60000, 1, 0);
            ASSERT_NE(nullptr, message);
            IPC_send(&message, reader.id());
        }
    };
    {
        Eu first(sendMany), second(sendMany), third(sendMany);
    }
    done = true;
}

// Leaves a small message in each large block, and then allocates the few that are still whole.
AA_CHILD(ipcScatter)
{
    IPC_InitEe("scatter");
    const u32 reader = u32(std::stoul(args[0]));
    std::vector<void*> small;
    while (IPC_msgPoolUsageGet() < 90)
        small.push_back(IPC_msgBufAlloc(100, 1, 0));
    for (size_t i = 0; i < small.size(); ++i)
        i % 100 == 0 ? IPC_send(&small[i], reader) : IPC_msgBufFree(&small[i]);
    for (;;) {
        void* message = IPC_msgBufAlloc(60000, 1, 0);
        IPC_send(&message, reader);
    }
}

TEST(AaRTOSApi, AFragmentedPoolKeepsLongBlocksForInputAndForTheDaemon)
{
    Node node;
    ASSERT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    EXPECT_EQ(-SIGABRT, TestProcess("ipcScatter", {std::to_string(self())}).wait());
    EXPECT_GT(80u, IPC_msgPoolUsageGet());
    const u64 reserve = u64(IPC_msgPoolTotalSizeGet()) / 4;
    EXPECT_TRUE(AaRtos::poolHasRoom(reserve, 60000));
    EXPECT_NE(nullptr, IPC_msgBufAlloc(60000, 1, 0));
    EXPECT_FALSE(AaRtos::poolHasRoom(reserve, 60000));
    EXPECT_TRUE(AaRtos::poolHasRoom(reserve, 100));
    EXPECT_NE(nullptr, IPC_msgBufAlloc(60000, 1, 0));
    while (IPC_msgBufAlloc(60000, 1, 0)) {
    }
    EXPECT_NE(nullptr, IPC_msgBufAlloc(100, 1, 0));
}

// Creates this number of queues, prints it and waits to be killed.
AA_CHILD(ipcOwners)
{
    IPC_InitEe("owners");
    std::atomic<int> created = 0;
    const int count = std::stoi(args[0]);
    for (int i = 0; i < count; ++i)
        std::thread([&] {
            created += IPC_msgQueueCreate(nullptr, 0) == 1;
            IPC_msgBufAlloc(100, 1, 0);
            pause();
        }).detach();
    waitFor([&] { return created == count; });
    printf("%d\n", int(created));
    pause();
    return 0;
}

TEST(AaRTOSApi, IdsOfKilledThreadsComeBack)
{
    Node node;
    const i32 free = IPC_msgPoolFreeSizeGet();
    for (int i = 0; i < 10; ++i) { // 2500 queues; 2047 may exist at a time
        TestProcess owners("ipcOwners", {"250"});
        ASSERT_EQ("250", owners.readLine(30000)); // creating threads takes long on a busy machine
        owners.kill(SIGKILL);
        owners.wait();
    }
    IPC_InitEe("QOX");
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

TEST(AaRTOSApi, NewThreadsReuseTheQueuesOfEndedThreads)
{
    Node node;
    int created = 0;
    for (int i = 0; i < 2100; ++i) // 2047 may exist at a time
        std::thread([&] { created += IPC_msgQueueCreate(nullptr, 0) == 1; }).join();
    EXPECT_EQ(2100, created);
}
