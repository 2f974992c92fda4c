// How long does it take to read a tag among 10,000 and an R&D value? For comparison:
// the same read from a std::unordered_map under a std::mutex, the obvious alternative.
#include "AaConfig.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "Measure.h"
#include <cstdio>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

// Fills the tag store and a std::unordered_map with the same 10,000 names, then times single calls
// on them through report. The last two measurements read R&D values, first undisturbed and then
// while a second thread keeps writing one of them. Results go into a volatile variable, so the
// compiler cannot drop the reads whose cost is wanted.
static volatile u32 sink;

template <class Step>
static void report(const char* what, int steps, Step&& step)
{
    // One call before the timing keeps the cost of a first use out of the rounds.
    step(0);
    printf("%-44s %8.1f ns\n", what, nanoseconds(5, steps, step));
}

int main()
{
    AaMemEeInit();
    constexpr u32 count = 10000;
    std::vector<std::string> names;
    std::unordered_map<std::string, std::string> map;
    std::mutex mutex;
    for (u32 i = 0; i < count; ++i) {
        names.push_back("qox.service.bench.some.tag." + std::to_string(i) + ".value");
        AaConfigTagSetU32(names.back().c_str(), i);
        map[names.back()] = "1234";
    }
    AaConfigTagSetString("qox.service.bench.text", "a text of some length, as paths are");

    // 7919 shares no factor with 10,000, so the names come in scattered order: i = 1 gives 7919, i
    // = 2 gives 5838. names must not grow any more, because the lambda hands out pointers into it.
    auto name = [&](u32 i) { return names[i * 7919 % count].c_str(); };
    report("AaConfigTagGetU32, 10,000 tags", 1000000, [&](u32 i) {
        u32 value = 0;
        AaConfigTagGetU32(name(i), &value);
        sink = value;
    });
    report("  unordered_map under a mutex", 1000000, [&](u32 i) {
        std::lock_guard lock(mutex);
        sink = u32(map.find(name(i))->second.size());
    });
    report("AaConfigTagGetString with its release", 1000000, [&](u32) {
        char* value = nullptr;
        u32 length = 0;
        AaConfigTagGetString("qox.service.bench.text", &value, &length);
        AaMemUnRef(&value);
        sink = length;
    });
    report("AaConfigTagSetU32 with its print", 200000, [&](u32 i) { AaConfigTagSetU32(name(i), i); });

    AaConfigRadSetMaxDomainCount(105);
    AaConfigRadRegisterDomain(1, "QOX", [] { AaConfigRadSetMaxTagCount(1, 236); });
    report("AaConfigRadGetValue", 100000000, [](u32 i) { sink = AaConfigRadGetValue(0x10000 | (i & 127)); });
    {
        // Writes 0x10050, which is among the 128 values read below. The end of the block requests
        // the stop and joins the thread.
        const std::jthread changer([](std::stop_token stop) {
            for (u32 i = 0; !stop.stop_requested(); ++i)
                AaConfigRadSetValue(0x10050, i);
        });
        report("  while values change", 100000000,
               [](u32 i) { sink = AaConfigRadGetValue(0x10000 | (i & 127)); });
    }
}
