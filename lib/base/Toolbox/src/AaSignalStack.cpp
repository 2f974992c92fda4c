/*
 * Gives the calling thread an alternate stack, so that a handler installed with SA_ONSTACK can run
 * even when the normal stack has overflowed. The stack belongs to a thread-local object, which
 * switches it off and unmaps it when the thread ends.
 */
#include "AaSignalStack.h"
#include <csignal>
#include <sys/mman.h>

namespace {
class SignalStack {
public:
    SignalStack() = default;
    ~SignalStack()
    {
        if (!memory_)
            return;
        stack_t off{};
        off.ss_flags = SS_DISABLE;
        if (sigaltstack(&off, nullptr) == 0) // fails while a handler that called exit() uses it
            munmap(memory_, size);
    }
    void set()
    {
        if (memory_)
            return;
        stack_t present{};
        if (sigaltstack(nullptr, &present) == 0 && !(present.ss_flags & SS_DISABLE))
            return; // another library's stack, for example a sanitizer's
        void* memory =
            mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        // memory_ stays null after a failure, so a later call tries again.
        if (memory == MAP_FAILED)
            return;
        stack_t stack{};
        stack.ss_sp = memory;
        stack.ss_size = size;
        if (sigaltstack(&stack, nullptr) == 0)
            memory_ = memory;
        else
            munmap(memory, size);
    }

private:
    static constexpr size_t size = 128 * 1024; // no memory is used for it until a crash
    void* memory_ = nullptr;
};
} // namespace

void aaSignalStackSet()
{
    static thread_local SignalStack stack;
    stack.set();
    sigset_t fatal;
    sigemptyset(&fatal);
    for (int signal : {SIGSEGV, SIGILL, SIGFPE, SIGBUS, SIGABRT})
        sigaddset(&fatal, signal);
    // If a fault raises one of these signals while it is blocked, the kernel ends the process
    // without running the handler.
    pthread_sigmask(SIG_UNBLOCK, &fatal, nullptr);
}
