// The shell command "sysinfo". It makes its own measurements and does not change the monitors' files.
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysInfo.h"
#include "AaSysTime.h"
#include "Monitors/Threads.h"
#include "Sampling/Cpu.h"
#include "Sampling/Memory.h"
#include "Sampling/Review.h"

namespace aaSysInfo {
namespace {

constexpr u32 loadMilliseconds = 500, tableMilliseconds = 1000;
constexpr char cpuColumns[] =
    "CPU avg 1s [%];User mode CPU avg 1s [%];Kernel mode CPU avg 1s [%];CPU avg total [%];\n";

void show(const std::string& text)
{
    AaShellPrintData(text.data(), u32(text.size()));
}

void printHelp(const char* command)
{
    aaShellUsage(
        command, "QOX AaSysInfo Shell Command",
        {"    %s [option]", " ", "options:", "",
         "    -a  Lists memory consumption of all processes in the system.",
         "    -c  Prints configuration information.", "    -h  Prints this help message.",
         "    -i  Prints monitored processes linked with QOX.", "    -l  Prints CPU load information.",
         "    -lp Prints CPU load information for all processes", "    -p  Prints process information.",
         "    -s  Prints system information.", "    -x  Reload SysinfoQuota.xml.", ""});
}

void printSystemMemory()
{
    show(memory::getSystemInfoHeader() + memory::getSystemInfoSnapshot(true).row + '\n');
}

void printCpuLoad()
{
    CpuHandler cpu;
    cpu.getCpuLoad();
    AaSysTimeSleep(loadMilliseconds, EAaSysTimeScale_Milliseconds);
    show(cpu.header() + cpu.getCpuLoad().row(true) + '\n');
}

void printProcessRow(const ReviewInfo& entry, const std::string& memoryFigures)
{
    const CpuReviewInfo& cpu = entry.cpu;
    const std::string row =
        aaFormat("%d;%s;%s%.2f;%.2f;%.2f;%.2f;\n", entry.pid, entry.name.c_str(), memoryFigures.c_str(),
                 cpu.cpuUsage, cpu.userCpuUsage, cpu.systemCpuUsage, cpu.cpuUsageTotal);
    print.dbg("%s", row.c_str());
    show(row);
}

void printProcessesCpu()
{
    ReviewList list;
    measureCpu(list, false, tableMilliseconds);
    AaShellPrint("PID;ProcessName;%s", cpuColumns);
    for (const ReviewInfo& entry : list)
        printProcessRow(entry, "");
}

SharedMapping mapSharedState()
{
    SharedMapping shared(openSharedObject());
    if (!shared)
        AaShellPrint("Failed to open shared object\n");
    return shared;
}

void printAllProcesses()
{
    printSystemMemory();
    printCpuLoad();
    if (!mapSharedState())
        return;
    ReviewList list = processesByUss();
    measureCpu(list, false, tableMilliseconds);
    sortByUss(list);
    AaShellPrint("\nPID;ProcessName;USS [KB];RSS [KB];%s", cpuColumns);
    for (const ReviewInfo& entry : list)
        printProcessRow(entry,
                        aaFormat("%ld;%ld;", long(entry.memory.uss / kiB), long(entry.memory.rss / kiB)));
}

void printMonitoredProcesses()
{
    if (!checkSharedObjectExist())
        return AaShellPrint("AaSysInfo is currently disabled\n");
    const SharedMapping shared = mapSharedState();
    if (!shared)
        return;
    shared->freeSlotsOfDeadProcesses();
    AaShellPrint("\n<procName>;<PID>;<PssUsage>;\n");
    for (const auto& [pid, pss, name] : shared->applications())
        AaShellPrint("%s;%d;%llu;\n", name.c_str(), pid, ull(pss));
}

void PrintConfigurationToShell()
{
    const auto line = [](const char* name, const auto& value) {
        if constexpr (std::is_integral_v<std::remove_cvref_t<decltype(value)>>)
            AaShellPrint("- %-30s = %s\r\n", name, std::to_string(value).c_str());
        else
            AaShellPrint("- %-30s = %s\r\n", name, value);
    };
    const MemoryConfigParams memory = getSharedConfig();
    if (!memory.valid())
        print.wrn("%s: AaSysInfo Memory: problems have been identified in downloadConfiguration()!\r\n",
                  __func__);
    AaShellPrint("AaSysInfo configuration:\r\n");
    line("AaSysInfoThreadsNice", getThreadNiceLevel());
    line("memoryStartupTime", memory.startupTime);
    line("memorySamplingTime", memory.samplingTime);
    line("memoryMinDayHistory", memory.minDayHistory);
    line("memoryMaxDayHistory", memory.maxDayHistory);
    line("memoryFilesQuota", memory.filesQuota);
    line("memoryRadControlMode", memory.radControlMode);
    line("memoryVerboseMode", memory.verboseMode);
    line("memoryListedDirs", memory.listedDirs);
    line("memoryProcessUssThreshold", memory.reviewThreshold());
    line("memoryProcessDiscoveryInterval", memory.processDiscoveryInterval);

    const CpuConfigParams cpu;
    if (!cpu.valid())
        print.wrn("%s: AaSysInfo CPU: problems have been identified in downloadConfiguration()!\r\n",
                  __func__);
    line("cpuStartupTime", cpu.startupTime);
    line("cpuSamplingTime", cpu.samplingTime);
    line("cpuMinDayHistory", cpu.minDayHistory);
    line("cpuMaxDayHistory", cpu.maxDayHistory);
    line("cpuThreadMonitoring", cpu.threadMonitoring);
    line("cpuFilesQuota", cpu.filesQuota);
    line("cpuRadControlMode", cpu.radControlMode);
    line("cpuVerboseMode", cpu.verboseMode);
    line("cpuProcessDiscoveryInterval", cpu.processDiscoveryInterval);
}

i32 AaSysInfoShellCommand(i32 argc, char** argv)
{
    if (argc == 1) {
        printHelp(argv[0]);
        return -1;
    }
    AaOptions options(argc, argv, ":hpscliarx");
    for (int option; (option = options.next()) != -1;)
        switch (option) {
        case 'a':
            printAllProcesses();
            break;
        case 'c':
            PrintConfigurationToShell();
            break;
        case 'h':
        case '?':
            printHelp(argv[0]);
            break;
        case 'i':
            printMonitoredProcesses();
            break;
        case 'l': // also reads the next option
            printCpuLoad();
            if (options.next() == 'p')
                printProcessesCpu();
            break;
        case 'p':
            show(memory::getProcessInfoHeader() + memory::getProcessInfoSnapshot(true).row + '\n');
            break;
        case 's':
            printSystemMemory();
            break;
        case 'x':
            AaShellPrint("Reload SysinfoQuota.xml\n");
            AaShellPrint("New configuration will take effect when next sample is collected\n");
            reloadMemoryConfigurationXml();
            reloadCPUConfigurationXml();
            break;
        }
    return 0;
}

} // namespace
} // namespace aaSysInfo

i32 AaSysInfoAddShellCommands()
{
    return AaShellAddCommand("sysinfo", "QOX AaSysInfo info", aaSysInfo::AaSysInfoShellCommand);
}
