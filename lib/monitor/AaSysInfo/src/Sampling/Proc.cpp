/*
 * Reads files below /proc and turns their text into figures. forEachLine and numberBehind do the
 * general parsing, and the functions for single processes build on them or on the library's
 * readers. getProcessMemory also needs the path from getProcessName to recognise the mappings that
 * hold the program's code.
 */
#include "Sampling/Proc.h"
#include "AaDescriptor.h"
#include "AaProcFile.h"
#include <climits>
#include <cstring>
#include <fcntl.h>

namespace aaSysInfo {

bool forEachLine(const std::string& path, const std::function<bool(const std::string&)>& take)
{
    const AaDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file)
        return false;
    std::string line;
    // A line may be split between two reads. Its beginning then waits in line until the rest
    // arrives with the line feed.
    for (char buffer[4096];;) {
        const ssize_t length = read(file.get(), buffer, sizeof buffer);
        if (length < 0 && errno == EINTR)
            continue;
        // A length of 0 is the end of the file. Text behind the last line feed is not passed to
        // take.
        if (length <= 0)
            return length == 0;
        std::string_view rest(buffer, size_t(length));
        for (size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
            if (!take(line.append(rest, 0, end)))
                return true;
            line.clear();
        }
        line += rest;
    }
}

std::optional<u64> numberBehind(const std::string& line, std::string_view label)
{
    if (!line.starts_with(label))
        return {};
    // strtoull skips the padding and stops at the unit, so "Pss:    12 kB" gives 12.
    return strtoull(&line[label.size()], nullptr, 10);
}

namespace processesInfoSource {

static std::string fileOf(i32 pid, const char* name)
{
    return pid ? aaFormat("/proc/%d/%s", pid, name) : aaFormat("/proc/self/%s", name);
}

std::optional<Stat> getStat(i32 pid, i32 tid)
{
    AaTaskStat stat;
    if (!aaReadTaskStat(u32(pid), u32(tid), stat)) {
        print.dbg("%s(): File /proc/%d/stat open failed errno: %d", __func__, tid ? tid : pid, errno);
        return {};
    }
    return Stat{stat.name, {stat.utime, stat.stime}, stat.start};
}

u64 getRSS(i32 pid)
{
    const std::string path = fileOf(pid, "statm");
    char text[160];
    // Stays 0 on both failures below. The second field of statm is the resident size in pages; 500
    // pages of 4096 bytes give 2048000.
    ull pages = 0;
    if (aaReadProcFile(path.c_str(), text) < 0)
        print.dbg("ProcessesInfo::getRSS cannot open file: %s (errno: %d)", path.c_str(), errno);
    else if (const int found = sscanf(text, "%*s %llu", &pages); found != 1)
        print.dbg("ProcessesInfo::getRSS fscanf problem pid: %d, retval: %d, errno: %d)", pid, found, errno);
    return pages * u64(getpagesize());
}

u64 getSysUptime()
{
    return aaNow(CLOCK_BOOTTIME) / aaSecond;
}

std::string getProcessName(i32 pid)
{
    std::string path(PATH_MAX, '\0');
    const ssize_t length = readlink(fileOf(pid, "exe").c_str(), path.data(), path.size());
    if (length < 0 && pid == 0)
        print.err("%s: readlink failed errno=%d:%s", __func__, errno, strerror(errno));
    else if (length < 0) // it has ended, or is a kernel thread
        print.dbg("%s: readlink failed errno=%d", __func__, errno);
    // readlink writes no terminating zero, so the string is cut to the returned length. A failure
    // gives an empty path.
    return path.substr(0, size_t(std::max<ssize_t>(length, 0)));
}

ProcessMemoryUsage getProcessMemory(i32 pid)
{
    // Inside the lambda, __func__ would name the lambda's own operator.
    const char* function = __func__;
    const std::string executable = getProcessName(pid);
    ProcessMemoryUsage usage;
    int codeSections = 0;
    // Set at each address line and valid for the lines below it, up to the next address line.
    bool inCode = false;
    const std::string path = fileOf(pid, "smaps");
    const bool isRead = forEachLine(path, [&](const std::string& line) {
        if (!isupper(u8(line[0]))) { // a mapping begins with an address; the lines below it begin with a name
            // Every line ends with an empty string, so without the first test an unknown path
            // would turn each r-xp mapping into code.
            inCode = !executable.empty() && line.ends_with(executable) && line.find(" r-xp ") != line.npos;
            if (inCode && ++codeSections > 1)
                print.dbg(
                    "%s: multiple code sections found foundCodeSection=%d getProcessName()=%s section:%s",
                    function, codeSections, executable.c_str(), line.c_str());
        } else if (line[0] == 'P') {
            usage.pss += numberBehind(line, "Pss:").value_or(0);
            // Private pages, clean or dirty, are the ones no other process shares; their sum over
            // all mappings is the USS.
            usage.uss += numberBehind(line, "Private_Clean:").value_or(0) +
                         numberBehind(line, "Private_Dirty:").value_or(0);
        } else if (inCode) {
            usage.codeSize += numberBehind(line, "Size:").value_or(0);
            if (codeSections == 1)
                usage.loadedCode += numberBehind(line, "Referenced:").value_or(0);
        }
        return true;
    });
    if (!isRead && pid == 0)
        print.inf("%s: OUT FAILED in fopen fileName=%s errno=%d", function, path.c_str(), errno);
    else if (!isRead)
        print.dbg("OUT FAILED in fopen fileName=%s errno=%d", path.c_str(), errno);
    return usage;
}

} // namespace processesInfoSource
} // namespace aaSysInfo
