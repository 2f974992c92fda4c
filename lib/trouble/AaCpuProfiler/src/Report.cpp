// Converts return addresses to the text of a report.
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaSafeFile.h"
#include "AaShell.h"
#include "Profiler.h"
#include <cxxabi.h>
#include <execinfo.h>
#include <set>

namespace aaCpuProfiler {

namespace {
template <class T>
using Allocated = std::unique_ptr<T, decltype([](void* block) { free(block); })>;

// Demangles the symbol in "object(symbol+offset) [address]".
std::string demangle(const std::string& symbol)
{
    char mangled[128];
    if (sscanf(symbol.c_str(), "%*[^(]%*[^_]%127[^)+]", mangled) == 1)
        if (const Allocated<char> name{abi::__cxa_demangle(mangled, nullptr, nullptr, nullptr)})
            return name.get();
    return symbol.substr(0, symbol.find(' '));
}

std::string decodeFrame(void* address)
{
    const Allocated<char*> symbols{backtrace_symbols(&address, 1)};
    const std::string symbol = symbols ? *symbols : "";
    std::string line = aaFormat("%p\t [bt:] ", address);
    if (const size_t bracket = symbol.find('('); bracket != symbol.npos)
        line += symbol.substr(0, bracket) + "->";
    return line + demangle(symbol) + "\n";
}

std::string stacksText(const Stacks& stacks, u32& total)
{
    std::map<void*, std::string> frames;
    std::set<std::pair<u32, std::string>> rarestFirst;
    for (const auto& [stack, count] : stacks) {
        std::string text;
        for (void* address : stack) {
            std::string& line = frames[address];
            text += line.empty() ? line = decodeFrame(address) : line;
        }
        rarestFirst.emplace(count, std::move(text));
        total += count;
    }
    AaShellPrint("frames decoded \r\n");
    std::string text;
    for (const auto& [count, stack] : rarestFirst)
        text += aaFormat("%d  samples\n", count) + stack + "\n";
    return text;
}

std::string timeText(time_t time)
{
    tm local;
    char text[32];
    return asctime_r(localtime_r(&time, &local), text);
}
} // namespace

bool dumpReportToFile(const Settings& settings, const std::string& fileName, const Profile& profile)
{
    u32 total = 0;
    std::string text = stacksText(profile.stacks, total);
    text += aaFormat("TOTAL samples=%u samplingTime=%u [us]\n", total, settings.intervalUs);
    text += aaFormat("START time=%s", timeText(profile.start).c_str());
    text += aaFormat("STOP  time=%s\n", timeText(time(nullptr)).c_str());
    text += aaFormat("cpuUsage user=%.2f%% sys=%.2f%% total=%.2f%%\n", profile.user * 100, profile.sys * 100,
                     (profile.user + profile.sys) * 100);

    const std::string& folder = settings.folder;
    const std::string path = (folder.empty()          ? "./"
                              : folder.ends_with('/') ? folder
                                                      : folder + "/") +
                             fileName;
    if (!folder.empty() && !AaFileDirExists(folder.c_str()))
        AaFileCreateDir(folder.c_str());
    if (const int error = aaSafeFileWrite(aaNativePath(path), text)) {
        print.wrn("%s: Failed in AaFileClose fileName=%s ret=%d", __func__, path.c_str(), error);
        AaShellPrint("failed to open %s\r\n", path.c_str());
        return false;
    }
    AaShellPrint("trace saved %s\r\n", path.c_str());
    return true;
}

} // namespace aaCpuProfiler
