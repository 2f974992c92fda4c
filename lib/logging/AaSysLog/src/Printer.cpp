/*
 * Supplies the ids and names that prints carry, read from the system when first needed and then
 * kept. What belongs to a thread is thread-local and needs no lock; the process's name is shared,
 * and its atomic flag tells whether it is complete. The fork handler resets everything, since the
 * child has another id and may get another name.
 */
#include "Printer.h"
#include <atomic>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <unistd.h>

namespace {

constinit thread_local u32 threadId = 0;
constinit thread_local char threadName[20] = "";

char eeName[8];
std::atomic<bool> eeNameKnown{false};

void readEeName()
{
    char path[32], comm[17] = "";
    snprintf(path, sizeof path, "/proc/%d/comm", int(getpid()));
    int fd = open(path, O_RDONLY | O_CLOEXEC);
    // The flag stays false, so the next call tries again.
    if (fd < 0)
        return;
    ssize_t n = read(fd, comm, sizeof comm - 1);
    close(fd);
    comm[n > 0 ? n : 0] = '\0';
    comm[strcspn(comm, "\n")] = '\0';
    char name[8] = "";
    // Keeps at most 7 characters; the zeroed array supplies the NUL.
    memcpy(name, comm, strnlen(comm, 7));
    memcpy(eeName, name, sizeof name); // two threads at once write the same
    eeNameKnown.store(true, std::memory_order_release);
}

void forgetAfterFork()
{
    threadId = 0;
    threadName[0] = '\0';
    eeNameKnown = false;
}
[[maybe_unused]] const int atFork = pthread_atfork(nullptr, nullptr, forgetAfterFork);

} // namespace

u32 aaPrinterThreadId()
{
    if (threadId == 0) [[unlikely]]
        threadId = u32(gettid());
    return threadId;
}

const char* aaPrinterThreadName()
{
    if (!threadName[0]) [[unlikely]]
        prctl(PR_GET_NAME, threadName);
    return threadName;
}

const char* aaPrinterEeName()
{
    if (!eeNameKnown.load(std::memory_order_acquire)) [[unlikely]]
        readEeName();
    return eeName;
}
