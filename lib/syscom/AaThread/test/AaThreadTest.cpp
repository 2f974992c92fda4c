#include "AaThread.h"
#include "TestProcess.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <semaphore.h>

namespace {

struct Worker {
    Worker() { sem_init(&go, 0, 0); }
    void init() { initialised = true; }
    void run()
    {
        sem_wait(&go);
        runs = runs + 1;
    }
    sem_t go;
    std::atomic<bool> initialised{false};
    std::atomic<int> runs{0};
};

} // namespace

TEST(AaThreadTest, JoinWaitsOnceAndDetachNever)
{
    Worker worker;
    helpers::ThreadBackground first(&worker, &Worker::run, "first", 4096, 0);
    ASSERT_TRUE(first.isThreadStarted());
    EXPECT_NE(0u, first.getEuId());
    sem_post(&worker.go);
    first.join();
    EXPECT_EQ(1, worker.runs);
    first.join();

    helpers::ThreadBackground second(&worker, &Worker::run, "second", 4096, 0);
    second.detach();
    second.join();
    EXPECT_EQ(1, worker.runs);
    sem_post(&worker.go);
    EXPECT_TRUE(waitFor([&] { return worker.runs == 2; }));

    {
        helpers::ThreadBackground dropped(&worker, &Worker::run, "dropped", 4096, 0);
    }
    sem_post(&worker.go);
    EXPECT_TRUE(waitFor([&] { return worker.runs == 3; }));
}

TEST(AaThreadTest, InitHasRunWhenTheConstructorReturns)
{
    Worker worker;
    helpers::ThreadWithInit thread(&worker, &Worker::run, &Worker::init, "init", 4096, 15);
    EXPECT_TRUE(worker.initialised);
    sem_post(&worker.go);
    thread.join();
}

TEST(AaThreadTest, CancelledEuCanBeJoined)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "it loses sight of what a cancelled thread does";
#endif
    Worker worker;
    helpers::ThreadBackground thread(&worker, &Worker::run, "cancelled", 4096, 0);
    pthread_cancel(pthread_t(AaProEuGetSystemId(thread.getEuId())));
    thread.join();
    EXPECT_EQ(0, worker.runs);
}

TEST(AaThreadTest, FailedStartReturnsTheError)
{
    Worker worker;
    helpers::ThreadBackground thread(&worker, &Worker::run, nullptr, 4096, 0);
    EXPECT_FALSE(thread.isThreadStarted());
    EXPECT_EQ(EAaProEuRetVal_InvalidParam, thread.getErrorStatus());
    thread.join();
}
