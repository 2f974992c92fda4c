// What do malloc and a pooled block cost, compared with the C library's own malloc? And what does tracing
// cost, compared with heaptrack, if that is installed? Runs in a node: ./run build/bench/memory
#include "../node/QoxApplication.h"
#include "AaAllocationTrace.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaMem.h"
#include "Measure.h"
#include <filesystem>
#include <string>

// Times an allocation of 256 bytes together with its release, for the C library, the process's
// malloc and three pools, then again with tracing switched on in two ways. The __libc_ names reach
// glibc's allocator directly, even if malloc itself is replaced in this process. With an argument
// the program prints only its malloc time, which is how underHeaptrack uses a second copy of it.
extern "C" void* __libc_malloc(size_t);
extern "C" void __libc_free(void*);

namespace {

constexpr u32 blockSize = 256;
constexpr int rounds = 100, steps = 20000;

// The empty assembler statement claims to use the block and memory. Without it the compiler could
// remove an allocation whose result is not needed.
void* used(void* block)
{
    asm volatile("" : : "r"(block) : "memory");
    return block;
}

double heapBlock()
{
    return nanoseconds(rounds, steps, [](int) { free(used(malloc(blockSize))); });
}

double pooledBlock(u32 pool)
{
    return nanoseconds(rounds, steps, [pool](int) {
        void* block = used(AaMemAlloc(pool, blockSize));
        AaMemUnRef(&block);
    });
}

// Returns 0 if heaptrack is not installed.
double underHeaptrack()
{
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    FILE* output =
        popen(("d=$(mktemp -d); heaptrack -o \"$d/h\" '" + self + "' alone 2>&1; rm -r \"$d\"").c_str(), "r");
    double result = 0;
    // Only the copy's own line changes result. Other output, such as the shell's message about an
    // unknown command, does not match and leaves 0.
    for (char line[256]; fgets(line, sizeof line, output);)
        sscanf(line, "alone %lf", &result);
    pclose(output);
    return result;
}

void tell(const char* what, double cost, double alternative)
{
    printf("%-36s %7.1f ns  %.2f times\n", what, cost, cost / alternative);
}

} // namespace

int main(int argc, char**)
{
    // Comes before the application starts, so the copy runs without a node. printf returns no
    // negative number on success, which makes the exit status 0.
    if (argc > 1)
        return printf("alone %f\n", heapBlock()) < 0;
    const double heaptrack = underHeaptrack();
    qoxApplicationStart();
    const double libc = nanoseconds(rounds, steps, [](int) { __libc_free(used(__libc_malloc(blockSize))); });
    tell("the C library's malloc + free", libc, libc);
    tell("the process's malloc + free", heapBlock(), libc);
    tell("pool 0, the process heap", pooledBlock(AAMEM_POOL_BDM), libc);
    tell("pool 1, shared by the node", pooledBlock(AAMEM_POOL_SDM), libc);
    tell("pool 2, shared by the node", pooledBlock(AAMEM_POOL_MDM), libc);

    const double reference = heaptrack ? heaptrack : libc;
    if (heaptrack)
        tell("malloc + free under heaptrack", heaptrack, heaptrack);
    AaAllocationTraceSetStatus(EAaAllocationTraceStatus_Enable);
    tell("malloc + free, traced", heapBlock(), reference);
    // Ends the first kind of tracing before the second begins, so that their costs do not add up.
    AaAllocationTraceSetStatus(EAaAllocationTraceStatus_Disable);
    AaFileRemove("/ram/memory_allocation_trace_memory.zip");
    AaConfigTagSetU32("qox.service.aamemadapter.heap.tracing.enable", 1);
    tell("pool 0, traced by the adapter", pooledBlock(AAMEM_POOL_BDM), reference);
    qoxApplicationStop();
}
