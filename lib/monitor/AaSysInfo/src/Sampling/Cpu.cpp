/*
 * Turns the kernel's running tick counters into percentages by keeping one sample and subtracting
 * it from the next. The constructor counts the cores, which sets the size of each sample and the
 * columns of the header. getCpuLoad takes a sample line by line through parseProcStat and
 * parseLine, then stores it as the baseline for the next call. Two successful calls are therefore
 * needed before a load is valid.
 */
#include "Sampling/Cpu.h"
#include "Sampling/Proc.h"
#include <unistd.h>

namespace aaSysInfo {

CpuHandler::CpuHandler(std::string path) : path_(std::move(path))
{
    forEachLine(path_, [this](const std::string& line) {
        // The node's own line has a space after "cpu", so only numbered lines count. With cpu0 and
        // cpu2 online, cores_ becomes 3 and online_ 2.
        if (line.starts_with("cpu") && isdigit(u8(line[3]))) {
            cores_ = std::max(cores_, u32(atoi(&line[3])) + 1);
            ++online_;
        }
        // The cpu lines stand at the top of the file, so the first other line ends the reading.
        return line.starts_with("cpu");
    });
}

std::string CpuLoad::row(bool withMicroseconds) const
{
    static constexpr char step[] = "getSystemInfoSnapshot";
    std::string text = TimeFormat::getTime(withMicroseconds) + ';';
    print.dbg("%s: %s idle[%%];user[%%]; system[%%]; nice[%%]; iowait[%%]; irq[%%]; softirqs[%%];", step,
              text.c_str());
    for (u32 number = 0; const CpuUsageData& core : usage) {
        const std::string figures = aaFormat("%.1f;%.1f;%.1f;%.1f;%.1f;%.1f;%.1f;", core.idle, core.user,
                                             core.system, core.nice, core.iowait, core.irq, core.softirq);
        print.dbg("%s: Cpu%u; %s", step, number++, figures.c_str());
        text += figures;
    }
    return text + '\n';
}

std::string CpuHandler::header() const
{
    std::string text = "time stamp;";
    for (u32 core = 0; core < cores_; ++core)
        for (const char* column : {"idle", "user", "system", "nice", "iowait", "irq", "softirqs"})
            text += aaFormat("Cpu%d %s[%%];", core, column);
    return text + '\n';
}

bool CpuHandler::parseLine(const std::string& line, Sample& sample) const
{
    constexpr int counters = 9;
    const bool ofNode = line.starts_with("cpu ");
    // Points just behind "cpu". For a core, strtoull moves it past the number, so sscanf starts at
    // the counters in both cases.
    char* rest = const_cast<char*>(&line[sizeof "cpu" - 1]);
    const u64 core = ofNode ? 0 : strtoull(rest, &rest, 10);
    ProcStatCpu ticks{true};
    ull steal, guest;
    const int found =
        sscanf(rest, "%llu %llu %llu %llu %llu %llu %llu %llu %llu", &ticks.user, &ticks.nice, &ticks.system,
               &ticks.idle, &ticks.iowait, &ticks.irq, &ticks.softirq, &steal, &guest);
    if (found != counters) {
        print.err("%s: Error! No enough data in /proc/stat,%s errno=%d numberOfCollumnsInProcStat=%d "
                  "parsingResult=%d bufferPtr=%s",
                  "parseProcStat", ofNode ? "cpu" : "cpu<N>", errno, counters + !ofNode, found + !ofNode,
                  line.c_str());
        return false;
    }
    // The sample has no entry for a number above those the constructor saw, so such a core makes
    // the whole sample fail.
    if (core >= cores_) {
        print.err("%s: Invalid cpuId=%u getNumberOfCores=%u", "parseProcStat", u32(core), cores_);
        return false;
    }
    sample[ofNode ? 0 : core + 1] = ticks;
    return true;
}

CpuHandler::Sample CpuHandler::parseProcStat() const
{
    Sample sample(cores_ + 1);
    // complete turns true only at a line that follows the cpu lines, which shows that they were
    // all read and parsed. A line that fails to parse stops the reading with complete still false.
    bool good = true, complete = false;
    if (!forEachLine(path_, [&](const std::string& line) {
            complete = !line.starts_with("cpu");
            return !complete && (good = parseLine(line, sample));
        }))
        print.err("%s: fopen /proc/stat failed errno=%d", "parseProc", errno);
    else if (good && !complete)
        print.err("%s: getline /proc/stat failed errno=%d", __func__, errno);
    return complete ? sample : Sample();
}

CpuLoad CpuHandler::getCpuLoad(u64 now)
{
    static constexpr char step[] = "getDiffBetweenTwoSamplesFromProc";
    const bool first = previous_.empty();
    if (first)
        print.inf("%s: Making first /proc/stat measurement", step);
    Sample sample = parseProcStat();
    // The time must have moved on, because it is a divisor below. A failure leaves the old
    // baseline in place, so the next success covers the longer interval.
    if (sample.empty() || (!first && now <= previousTime_)) {
        if (sample.empty())
            print.err("%s: failed to parsProc on %s", step, first ? "start" : "stop");
        else
            print.err("%s: failed to calculate timedelta cpuStart.ticks=%llu cpuStop.ticks=%llu", step,
                      ull(previousTime_), ull(now));
        print.err("%s: failed to parse proc", __func__);
        return {};
    }
    const Sample before = std::exchange(previous_, sample);
    const u64 elapsed = now - std::exchange(previousTime_, now);
    if (first) {
        print.dbg("%s: First measurement, waiting for another one to calculate", __func__);
        return {CpuLoad::firstMeasurement};
    }

    // At 100 ticks per second and 2 s elapsed, one tick is 0.5 percent, so 150 ticks make 75
    // percent.
    const double percentPerTick = 100.0 * double(aaSecond) / double(sysconf(_SC_CLK_TCK)) / double(elapsed);
    const auto usageOf = [&](size_t entry) {
        // The kernel's counter of the time waiting for I/O may run backwards.
        const auto percent = [&](ull ProcStatCpu::*counter) {
            return float(double(excess(sample[entry].*counter, before[entry].*counter)) * percentPerTick);
        };
        using P = ProcStatCpu;
        return CpuUsageData{percent(&P::idle),   percent(&P::user), percent(&P::system), percent(&P::nice),
                            percent(&P::iowait), percent(&P::irq),  percent(&P::softirq)};
    };
    const CpuUsageData node = usageOf(0);
    const float normal = node.user + node.system + node.iowait + node.irq + node.softirq;
    // The node's counters add up all cores, so 300 percent with 4 cores online is a load of 75.
    CpuLoad load{CpuLoad::valid, (normal + node.nice) / float(online_), normal / float(online_)};
    // A core missing from either sample keeps its place in the row with the default of -1.
    for (size_t entry = 1; entry < sample.size(); ++entry)
        load.usage.push_back(sample[entry].valid && before[entry].valid ? usageOf(entry) : CpuUsageData());
    return load;
}

} // namespace aaSysInfo
