// Allocates and misbehaves for the tests of memory tracing: one order a line, one answer a line.
#include "AaAllocationTrace.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaError.h"
#include "AaMem.h"
#include "AaMemAdapter.h"
#include "Partner.h"
#include <atomic>
#include <csignal>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>

// Prevents the compiler from removing an allocation.
static void* kept(void* block)
{
    asm volatile("" : : "r"(block) : "memory");
    return block;
}

// Switches the leak sanitizer off, because this program leaks on purpose.
AA_API int __lsan_is_turned_off()
{
    return 1;
}

AA_API [[gnu::noinline]] void leak3()
{
    static volatile size_t count = 3; // one call site
    for (size_t i = 0; i < count; ++i)
        kept(malloc(16 << i % 2));
}

namespace {

std::atomic<bool> isStorming;
std::vector<std::thread> stormers;
std::atomic<u32> damageLength;

void churn(u32 count)
{
    for (u32 i = 0; i < count; ++i) {
        void* block = kept(malloc(1 + i % 300));
        block = kept(realloc(block, 400));
        void* pooled = AaMemAlloc(AAMEM_POOL_BDM, 1 + i % 200);
        free(block);
        AaMemUnRef(&pooled);
    }
}

// Also fills the tracer's pools, so that they are written out inside malloc.
void* allocateUntilCancelled(void*)
{
    for (;; pthread_testcancel()) {
        void* blocks[100];
        for (void*& block : blocks)
            block = kept(malloc(24));
        for (void* block : blocks)
            free(block);
        churn(5);
    }
}

// Forks while another thread allocates, and then cancels the thread. Returns how many children failed.
u32 forkAndCancel(u32 count)
{
    u32 failures = 0;
    for (u32 i = 0; i < count; ++i) {
        pthread_t thread;
        pthread_create(&thread, nullptr, allocateUntilCancelled, nullptr);
        const pid_t child = fork();
        if (child == 0) {
            signal(SIGALRM, SIG_DFL);
            alarm(20);
            churn(100);
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        failures += status != 0;
        pthread_cancel(thread);
        pthread_join(thread, nullptr);
    }
    return failures;
}

void storm(u32 threads)
{
    isStorming = threads != 0;
    for (; threads == 0 && !stormers.empty(); stormers.pop_back())
        stormers.back().join();
    while (stormers.size() < threads)
        stormers.emplace_back([] {
            while (isStorming) {
                churn(50);
                munmap(mmap(nullptr, 4096, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0), 4096);
            }
        });
}

u32 attachPool(u32 id)
{
    const auto allocate = [](void*, u32 size, u32) { return malloc(size); };
    const SAaMemPoolHandler handler{0, 3, allocate, allocate,
                                    [](SAaMemBlockHeader** header) { free(*header); }};
    return AaMemPoolAttach(&id, ("p" + std::to_string(id)).c_str(), &handler);
}

void swell(u32 count)
{
    std::vector<void*> blocks(count);
    for (void*& block : blocks)
        block = kept(malloc(24));
    for (void* block : blocks)
        free(block);
}

u64 obey(const std::string& line)
{
    std::istringstream words(line);
    std::string order, name;
    u64 a = 0, b = 0;
    words >> order;
    if (order == "tag")
        words >> name;
    words >> a >> b;
    void* block = reinterpret_cast<void*>(a);
    if (order == "tag")
        return AaConfigTagSetU32(name.c_str(), u32(a));
    if (order == "rad")
        return AaConfigRadSetValue(u32(a), u32(b));
    if (order == "status")
        return AaAllocationTraceSetStatus(u32(a));
    if (order == "report")
        return a ? AaAllocationTraceDumpDecodedReport() : AaAllocationTraceDumpReport();
    if (order == "tracing")
        return AaMemAdapter_AllocTracing_IsEnabled();
    if (order == "damage")
        return damageLength;
    if (order == "malloc")
        return u64(malloc(a));
    if (order == "mmap")
        return u64(mmap(nullptr, a, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    if (order == "alloc")
        return u64(AaMemAlloc(u32(b), u32(a)));
    if (order == "attach")
        return attachPool(u32(a));
    if (order == "detach")
        return AaMemPoolDetach(u32(a));
    if (order == "forks")
        return forkAndCancel(u32(a));
    if (order == "keep")
        for (u64 i = 0; i < a; ++i)
            kept(AaMemAlloc(AAMEM_POOL_BDM, u32(b)));
    else if (order == "now")
        AaMemAdapter_Control_RegisterNow();
    else if (order == "leak3")
        leak3();
    else if (order == "churn")
        churn(u32(a));
    else if (order == "swell")
        swell(u32(a));
    else if (order == "storm")
        storm(u32(a));
    else if (order == "free")
        free(block);
    else if (order == "unref")
        AaMemUnRef(&block);
    else if (order == "poke")
        *static_cast<volatile char*>(block) = 1;
    else
        abort();
    return 0;
}

} // namespace

int main()
{
    qoxApplicationStart();
    AaErrorEeHandlerRegister([](u32, EAaErrorFatality, i32, const void*, u32 length) {
        damageLength = length;
        return 0;
    });
    converse(getpid(), [](const std::string& line) { std::cout << obey(line); });
    storm(0);
    qoxApplicationStop();
}
