// Takes one sample at a time. The sampler writes the thread's id to a slot and sends the signal. The handler
// claims the slot, fills it and marks it as full. A signal that is late, repeated or from another program
// finds no slot to claim.
#include "AaGuards.h"
#include "AaShell.h"
#include "AaShellAsker.h"
#include "AaSysTime.h"
#include "Profiler.h"
#include <atomic>
#include <execinfo.h>
#include <unistd.h>

namespace aaCpuProfiler {

namespace {
constexpr int patienceIntervals = 20;
constexpr u32 progressEvery = 1000;

struct Slot {
    static constexpr int idle = 0, filling = -1, full = -2;
    std::atomic<int> state{idle}; // or the id of the thread to sample
    void** frames = nullptr;
    int depth = 0, count = 0;
};
constinit Slot slot;

void signalHandler(int)
{
    const int before = errno;
    if (int asked = gettid(); slot.state.compare_exchange_strong(asked, Slot::filling)) {
        slot.count = backtrace(slot.frames, slot.depth);
        slot.state = Slot::full;
    }
    errno = before;
}

// Lends a buffer to the slot. Takes it back only when no handler writes to it.
class Loan {
public:
    explicit Loan(u32 depth) : frames_(depth)
    {
        slot.frames = frames_.data();
        slot.depth = int(depth);
        backtrace(slot.frames, slot.depth); // the first call loads a library: not in a handler
    }
    ~Loan()
    {
        const AaCancelGuard cancel;
        for (int state;
             (state = slot.state) == Slot::filling || !slot.state.compare_exchange_strong(state, Slot::idle);)
            usleep(100);
    }

private:
    std::vector<void*> frames_;
};
} // namespace

Sampler::Sampler(const Settings& settings) : settings_(settings)
{
    print.inf("%s: Setting handler for signal %d", "Profiler", settings.signal);
    struct sigaction action = {};
    action.sa_handler = signalHandler;
    action.sa_flags = SA_RESTART;
    isInstalled_ = sigaction(settings.signal, &action, &before_) == 0;
    if (!isInstalled_)
        print.err("%s: signal %d cannot be handled, errno=%d", "Profiler", settings.signal, errno);
}

// Keeps our handler if the old action is the default: a signal may still be pending and end the process.
Sampler::~Sampler()
{
    if (isInstalled_ && before_.sa_handler != SIG_DFL)
        sigaction(settings_.signal, &before_, nullptr);
}

Stacks Sampler::sample(int thread)
{
    const Loan loan(settings_.depth);
    Stacks stacks;
    for (u32 sent = 1; sent <= settings_.samples; ++sent) {
        slot.state = thread;
        if (tgkill(getpid(), thread, settings_.signal) != 0)
            break;
        if (sent % progressEvery == 0) {
            AaShellPrint("sentSignals=%u\n", sent);
            if (!aaShellAskerWaits())
                break;
        }
        int waits = 0;
        do
            AaSysTimeSleep(settings_.intervalUs, EAaSysTimeScale_Microseconds);
        while (slot.state != Slot::full && ++waits < patienceIntervals);
        if (slot.state != Slot::full) {
            AaShellPrint("reached timeout (%d x samplingTime(%d us)) waiting for signal, sentSignals=%u\n",
                         patienceIntervals, settings_.intervalUs, sent);
            break;
        }
        ++stacks[std::vector<void*>(slot.frames, slot.frames + slot.count)];
    }
    return stacks;
}

} // namespace aaCpuProfiler
