// Passes SIGINT and SIGTERM from their handler to a thread. The handler only counts and posts, because the
// thread that it interrupts may hold any lock.
#pragma once
#include "AaAtFork.h"
#include <atomic>
#include <cerrno>
#include <csignal>
#include <semaphore.h>

class SignalQueue {
public:
    SignalQueue() { sem_init(&posted_, 0, 0); }

    void put(int signal) // for the signal handler
    {
        const int error = errno;
        ++(signal == SIGINT ? interrupts_ : terminations_);
        sem_post(&posted_);
        errno = error;
    }
    void close() { sem_post(&posted_); }
    int take() // waits for a signal and returns it, or returns 0 if the queue was closed
    {
        while (sem_wait(&posted_)) {
        }
        if (interrupts_ > 0) {
            --interrupts_;
            return SIGINT;
        }
        if (terminations_ == 0)
            return 0;
        --terminations_;
        return SIGTERM;
    }

    static void handle(void (*handler)(int))
    {
        struct sigaction action = {};
        action.sa_handler = handler;
        action.sa_flags = SA_RESTART;
        sigaction(SIGINT, &action, nullptr);
        sigaction(SIGTERM, &action, nullptr);
        // In a forked child, the signals have their default actions, because no thread takes them there.
        static void (*const own)(int) = handler;
        [[maybe_unused]] static const int atFork = aaAtFork(nullptr, nullptr, [] { release(own); });
    }

    // Restores the signals' default actions, unless another handler has been installed.
    static void release(void (*handler)(int))
    {
        for (const int signal : {SIGINT, SIGTERM}) {
            struct sigaction action;
            sigaction(signal, nullptr, &action);
            if (action.sa_handler == handler)
                ::signal(signal, SIG_DFL);
        }
    }

private:
    std::atomic<int> interrupts_{0}, terminations_{0};
    sem_t posted_;
};
