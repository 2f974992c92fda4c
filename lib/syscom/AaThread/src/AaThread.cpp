#include "AaThread.h"

#include "AaGuards.h"

namespace helpers {

static void take(sem_t& semaphore)
{
    while (sem_wait(&semaphore) != 0) {
    }
}

IThreadExecutor::IThreadExecutor()
{
    sem_init(&finished_, 0, 0);
    sem_init(&state_, 0, 0);
}

IThreadExecutor::~IThreadExecutor()
{
    sem_destroy(&finished_);
    sem_destroy(&state_);
}

void IThreadExecutor::started()
{
    sem_post(&state_);
}

void IThreadExecutor::ended()
{
    AaCancelGuard cancel;
    take(state_);
    sem_post(&finished_);
    if (detached_)
        delete this;
    else
        sem_post(&state_);
}

void IThreadExecutor::join()
{
    take(finished_);
    sem_post(&finished_);
}

void IThreadExecutor::wait()
{
    take(state_);
    sem_post(&state_);
}

u32 IThreadExecutor::tryDetach()
{
    AaCancelGuard cancel;
    take(state_);
    int finished = 0;
    sem_getvalue(&finished_, &finished);
    if (!detached_ && finished <= 0)
        detached_ = true;
    u32 result = detached_;
    sem_post(&state_);
    return result;
}

Thread::~Thread()
{
    joinedOrDetached_ = true;
    Thread::cleanup();
}

u32 Thread::cleanup()
{
    if (cleanedUp_)
        return 1;
    cleanedUp_ = true;
    u32 result = executor_->tryDetach();
    if (result == 0)
        delete executor_;
    executor_ = nullptr;
    return result;
}

void Thread::setErrorStatus(EAaProEuRetVal status)
{
    errorStatus_ = status;
    started_ = status == EAaProEuRetVal_NoError;
    if (started_) {
        euId_ = executor_->euId;
    } else {
        delete executor_;
        executor_ = nullptr;
        cleanedUp_ = true;
    }
}

void Thread::join()
{
    if (!joinedOrDetached_.exchange(true) && !cleanedUp_)
        executor_->join();
}

void Thread::detach()
{
    if (!joinedOrDetached_.exchange(true))
        cleanup();
}

ThreadRT::ThreadRT(const Body& body, const char* name, unsigned stackSize, unsigned priority)
    : Thread(name, body.executor)
{
    ThreadRT::setErrorStatus(EAaProEuRetVal(AaSysComEuCreateAndStartWithPolicy(
        &body.executor->euId, name, body.entry, stackSize, EAaProEuSchedulingPolicy_RealTime, priority, 0,
        body.executor, 0, 0)));
}

ThreadBackground::ThreadBackground(const Body& body, const char* name, unsigned stackSize, int niceness)
    : Thread(name, body.executor)
{
    ThreadBackground::setErrorStatus(AaProEuCreateAndStartWithPolicy(
        &body.executor->euId, name, body.entry, stackSize, EAaProEuSchedulingPolicy_Background, 0, niceness,
        body.executor, 0, 0));
}

ThreadWithInit::ThreadWithInit(const Body& body, const char* name, unsigned stackSize, unsigned priority)
    : Thread(name, body.executor)
{
    EAaProEuRetVal status =
        AaProEuCreateAndStart(&body.executor->euId, name, body.entry, stackSize, priority, body.executor, 0);
    ThreadWithInit::setErrorStatus(status);
    if (status == EAaProEuRetVal_NoError)
        body.executor->wait();
}

ThreadRT::~ThreadRT() = default;
ThreadBackground::~ThreadBackground() = default;
ThreadWithInit::~ThreadWithInit() = default;

} // namespace helpers
