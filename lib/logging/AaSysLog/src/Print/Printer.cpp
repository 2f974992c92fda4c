/*
 * Tells prints which thread and process they come from, asking the system when a value is first
 * needed and keeping the answer. The thread's id and name are kept per thread, the process's name
 * once for all threads behind an atomic flag. A forked child would inherit the values of its
 * parent, so a fork handler empties them.
 */
#include "Printer.h"
#include "AaAtFork.h"
#include "AaProcFile.h"
#include <atomic>
#include <cstring>
#include <sys/prctl.h>
#include <unistd.h>

namespace {

constinit thread_local u32 threadId = 0;
constinit thread_local char threadName[20] = "";

char eeName[16];
std::atomic<bool> eeNameKnown{false};

void readEeName()
{
    char comm[17], name[sizeof eeName] = "";
    aaReadThreadName(u32(getpid()), comm, sizeof comm);
    if (!comm[0])
        return;
    memcpy(name, comm, strnlen(comm, sizeof name - 1));
    memcpy(eeName, name, sizeof name); // two threads may do this at once, but write the same
    // Set after the bytes are in place, so that a reader that sees the flag also sees the name.
    eeNameKnown.store(true, std::memory_order_release);
}

void forgetAfterFork()
{
    threadId = 0;
    threadName[0] = '\0';
    eeNameKnown = false;
}
[[maybe_unused]] const int atFork = aaAtFork(nullptr, nullptr, forgetAfterFork);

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
