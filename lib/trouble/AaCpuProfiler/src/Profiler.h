#pragma once
#include "AaCpuProfiler.h"
#include "AaFeaturePrint.h"
#include <csignal>
#include <map>
#include <string>
#include <vector>

namespace aaCpuProfiler {

inline constexpr AaFeaturePrint print{aaRadKey("AaCpuProfiler")};
inline constexpr char defaultFolder[] = "/ram/cpuProfilerSnapshot/";

struct Settings {
    u32 intervalUs = 1000;
    u32 samples = 10000;
    int signal = 10;
    u32 depth = 100;
    std::string folder = defaultFolder;
};

// The number of times that each stack of return addresses was seen.
using Stacks = std::map<std::vector<void*>, u32>;

// Handles the signal while it exists. Create only one at a time.
class Sampler {
public:
    explicit Sampler(const Settings& settings);
    ~Sampler();
    explicit operator bool() const { return isInstalled_; }
    Stacks sample(int thread);

private:
    const Settings& settings_;
    struct sigaction before_;
    bool isInstalled_;
};

struct Profile {
    Stacks stacks;
    time_t start;
    float user, sys; // share of one processor
};
bool dumpReportToFile(const Settings& settings, const std::string& fileName, const Profile& profile);

// Returns the name in a form that fits a file name.
std::string processName();
// Adds the reports of the default folder to the next snapshot.
void registerToSnapshot();

} // namespace aaCpuProfiler
