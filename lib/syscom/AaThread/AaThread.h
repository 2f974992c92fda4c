/* EUs that run a member function of an object.

       helpers::ThreadRT sender(this, &Link::run, "LinkSender", 4096, 5);
       if (!sender.isThreadStarted()) ... sender.getErrorStatus() ...

   The object must exist until the function returns. The wrapper may be destroyed earlier. join() waits for
   the end of the function; destroying the wrapper does not. */
#ifndef AA_THREAD_H
#define AA_THREAD_H

#include "AaPro.h"
#include "AaSysCom.h"

#ifdef __cplusplus
#include <atomic>
#include <cxxabi.h>
#include <memory>
#include <semaphore.h>

namespace helpers {

/* The data that the wrapper and its EU share. The last of the two frees it. */
class AA_CLASS IThreadExecutor {
public:
    virtual ~IThreadExecutor();
    virtual void join();     /* waits until the function has returned */
    virtual u32 tryDetach(); /* 1: the EU frees the executor, 0: the caller must */
    virtual void wait();     /* waits until the init function has returned */

    TAaProEuId euId = 0;

protected:
    IThreadExecutor();
    void started();
    void ended(); /* may delete this */

private:
    sem_t finished_;
    sem_t state_; /* 0 until started, then a mutex over detached_ */
    bool detached_ = false;
};

/* T is a pointer to the object, F one to a member function without arguments and result. */
template <class T, class F>
class ThreadExecutorClass final : public IThreadExecutor {
public:
    ThreadExecutorClass(T object, F run) : object_(object), run_(run) {}
    void setInitFunction(F init) { init_ = init; }

    static u32 execute(void* executor)
    {
        auto* self = static_cast<ThreadExecutorClass*>(executor);
        bool started = false;
        try {
            if (self->init_)
                (self->object_->*self->init_)();
            started = true;
            self->started();
            (self->object_->*self->run_)();
        } catch (abi::__forced_unwind&) { /* the EU was cancelled: wake the threads that wait for it */
            if (!started)
                self->started();
            self->ended();
            throw;
        }
        self->ended();
        return 0;
    }

private:
    T object_;
    F run_;
    F init_ = nullptr;
};

class AA_CLASS Thread {
public:
    struct Body { /* what an EU is created with */
        template <class T, class F>
        Body(T object, F run, F init = nullptr) : entry(ThreadExecutorClass<T, F>::execute)
        {
            auto* typed = new ThreadExecutorClass<T, F>(object, run);
            typed->setInitFunction(init);
            executor = typed;
        }
        IThreadExecutor* executor;
        TAaProEuEntryPoint entry;
    };

    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    virtual u32 cleanup(); /* 0 when the executor was freed here */
    virtual void setErrorStatus(EAaProEuRetVal status);
    virtual ~Thread();
    virtual void join(); /* only the first of join, detach and destruction has an effect */
    virtual void detach();
    virtual bool isThreadStarted() const { return started_; }
    virtual EAaProEuRetVal getErrorStatus() const { return errorStatus_; }
    virtual TAaProEuId getEuId() const { return euId_; }

protected:
    Thread(const char* name, IThreadExecutor* executor) : name_(name), executor_(executor) {}

    const char* name_; /* not copied */

private:
    IThreadExecutor* executor_;
    bool cleanedUp_ = false;
    std::atomic<bool> joinedOrDetached_{false};
    bool started_ = false;
    EAaProEuRetVal errorStatus_ = EAaProEuRetVal_Error;
    TAaProEuId euId_ = 0;
};

/* A real-time EU with a receive queue. */
class AA_CLASS ThreadRT : public Thread {
public:
    template <class T, class F>
    ThreadRT(T object, F run, const char* name, unsigned stackSize, unsigned priority)
        : ThreadRT(Body(object, run), name, stackSize, priority)
    {
    }
    ~ThreadRT() override;

private:
    ThreadRT(const Body& body, const char* name, unsigned stackSize, unsigned priority);
};

class AA_CLASS ThreadBackground : public Thread {
public:
    template <class T, class F>
    ThreadBackground(T object, F run, const char* name, unsigned stackSize, int niceness)
        : ThreadBackground(Body(object, run), name, stackSize, niceness)
    {
    }
    ~ThreadBackground() override;

private:
    ThreadBackground(const Body& body, const char* name, unsigned stackSize, int niceness);
};

/* The constructor returns when init has run in the new EU. */
class AA_CLASS ThreadWithInit : public Thread {
public:
    template <class T, class F>
    ThreadWithInit(T object, F run, F init, const char* name, unsigned stackSize, unsigned priority)
        : ThreadWithInit(Body(object, run, init), name, stackSize, priority)
    {
    }
    ~ThreadWithInit() override;

private:
    ThreadWithInit(const Body& body, const char* name, unsigned stackSize, unsigned priority);
};

/* Creates the threads of the links. */
struct ThreadFactory {
    template <class T, class F>
    static std::unique_ptr<Thread> create(T object, F run, const char* name, unsigned stackSize,
                                          unsigned priority)
    {
        return std::make_unique<ThreadRT>(object, run, name, stackSize, priority);
    }
};

} // namespace helpers
#endif

#endif
