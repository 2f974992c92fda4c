// The command "checkpoints".
#include "AaFile.h"
#include "AaFormat.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "Service.h"

namespace AaStartupTime {
namespace {

using Lines = std::vector<std::string>;

// The words after the option, read as numbers.
struct Parameters {
    std::span<char*> words;
    u64 operator[](size_t index) const
    {
        // Text without leading digits also gives 0, so "-c abc" lists from index 0.
        return index < words.size() ? strtoull(words[index], nullptr, 10) : 0;
    }
};

// Reports a failed fetch in the shell itself, so callers need no message of their own and only
// decide how to go on.
std::optional<std::vector<Checkpoint>> download()
{
    auto checkpoints = fetchCheckpoints();
    if (!checkpoints)
        aaShellLine("ERR: Problem with download checkpoints. Please check SysLog.");
    return checkpoints;
}

// The index is the position in the fetched list, not the checkpoint's ID. The casts to unsigned
// long long make the 64-bit values match %llu on platforms where u64 is another type.
std::string lineOf(u32 index, const Checkpoint& checkpoint)
{
    std::string line = aaFormat(
        "Index: %u; ID: %u; NodeId: 0x%x; Timestamp[ms]: %llu; Timestamp[bcn]: %llu; Attributes: ", index,
        checkpoint.id, checkpoint.nodeId, (unsigned long long)checkpoint.timestamp.cpuMs,
        (unsigned long long)checkpoint.timestamp.bcn);
    for (u32 i = 0; i < checkpoint.attributesCount; ++i)
        line += aaFormat("[%u]=%u ", i, checkpoint.attributes[i]);
    return line;
}

// If maxCount is 0, there is no limit.
Lines getCheckpoints(u64 startIndex, u64 maxCount, u64 fromMillisecond)
{
    // A failed download becomes an empty list here, so the shell shows the error and then a count
    // of 0.
    const auto checkpoints = download().value_or(std::vector<Checkpoint>());
    Lines lines;
    // The limit counts the lines accepted, not the checkpoints visited. With startIndex 5 and
    // maxCount 2, and no time filter, this gives indexes 5 and 6. With fromMillisecond 1000,
    // earlier checkpoints are skipped without using up the limit. A start index past the end gives
    // no lines.
    for (u64 i = startIndex; i < checkpoints.size() && (maxCount == 0 || lines.size() < maxCount); ++i)
        if (checkpoints[i].timestamp.cpuMs >= fromMillisecond)
            lines.push_back(lineOf(u32(i), checkpoints[i]));
    return lines;
}

void toShell(const Lines& lines)
{
    aaShellLine("Checkpoints count: %zu", lines.size());
    for (const std::string& line : lines)
        aaShellLine("%s", line.c_str());
}

// The lines go to syslog, while the shell gets just their number.
void toLog(const Lines& lines)
{
    aaShellLine("%zu checkpoints printed to syslog", lines.size());
    print.inf("%s: Checkpoints count: %zu", __func__, lines.size());
    for (const std::string& line : lines)
        print.inf("%s: %s", __func__, line.c_str());
}

void printWriteFailure(size_t expected, size_t actual)
{
    aaShellLine("Writing checkpoint data to file failed ( expected: %zu, actual: %zu, errno: %d, %s ):",
                expected, actual, errno, strerror(errno));
}

// Returns false on a short write and shows the line in the shell, below the failure message that
// ends with a colon. The newline is part of the expected size: a line of 20 characters must write
// 21 bytes.
bool writeLine(SAaFileStream* file, const std::string& line)
{
    const std::string text = line + '\n';
    const size_t written = AaFileWrite(text.data(), 1, text.size(), file);
    if (written == text.size())
        return true;
    printWriteFailure(text.size(), written);
    aaShellLine("%s", line.c_str());
    return false;
}

void toFile(Parameters parameters)
{
    // This word exists because the entry for "-l" in optionsMap demands exactly one parameter.
    const char* path = parameters.words[0];
    // Before the file is opened, so that a failure does not leave an empty list.
    const auto checkpoints = download();
    if (!checkpoints)
        return;
    const AaCancelGuard cancel;
    int error = 0;
    SAaFileStream* file = AaFileOpenErrno(path, "w", &error);
    // The error starts at 0, so a positive value means that the open gave a reason that strerror
    // can put into words.
    if (!file && error > 0)
        return aaShellLine("File open failed ('%s'). Please check SysLog for more info.", strerror(error));
    if (!file)
        return aaShellLine("File open failed. Please check SysLog for more info.");
    bool isWhole = writeLine(file, aaFormat("Checkpoints count: %zu", checkpoints->size()));
    // The first failed write ends the loop, so at most one line is reported as unwritten.
    for (u32 i = 0; isWhole && i < checkpoints->size(); ++i)
        isWhole = writeLine(file, lineOf(i, (*checkpoints)[i]));
    // The close stands first in the condition, so that the file is closed even after a failed
    // write and before it is removed. A failed close also counts as partial data.
    if (AaFileClose(file) == 0 && isWhole)
        return aaShellLine("Checkpoints written to file successfuly.");
    AaFileRemove(path);
    aaShellLine("File with partial data removed.");
}

void count(Parameters)
{
    if (const auto checkpoints = download())
        aaShellLine("Checkpoints count: %u", u32(checkpoints->size()));
}

// One option with the range of parameters it accepts. CheckpointsCommand checks the range before
// it calls the handler, so handlers may rely on it.
struct OptionParams {
    std::string_view option;
    u32 least, most;
    void (*handle)(Parameters);
};
// "-c" and "-s" read index and count, while "-cm" and "-sm" read millisecond and count and search
// from index 0. For example, "-cm 1000 3" calls getCheckpoints(0, 3, 1000). A new option also
// needs a line in printHelp.
constexpr OptionParams optionsMap[] = {
    {"-c", 0, 2, [](Parameters p) { toShell(getCheckpoints(p[0], p[1], 0)); }},
    {"-s", 0, 2, [](Parameters p) { toLog(getCheckpoints(p[0], p[1], 0)); }},
    {"-cm", 1, 2, [](Parameters p) { toShell(getCheckpoints(0, p[1], p[0])); }},
    {"-sm", 1, 2, [](Parameters p) { toLog(getCheckpoints(0, p[1], p[0])); }},
    {"-l", 1, 1, toFile},
    {"-n", 0, 0, count},
};

void printHelp(const char* command)
{
    constexpr char byDefault[] =
        "                          (by default all checkpoints are printed from index 0).";
    aaShellUsage(
        command, "QOX AaStartupTime Shell Checkpoints Command",
        {"    %s [option]...", "", "    -h                    Print this help message.",
         "    -c [index] [count]    Print given number of checkpoints from index to shell", byDefault,
         "    -s [index] [count]    Print given number of checkpoints from index to syslog", byDefault,
         "    -l <path>             Print all checkpoints to file specific by path.",
         "    -n                    Print checkpoints count.", "",
         "    -cm <nr> [count]      Print given number of checkpoints from specific millisecond to shell.",
         "    -sm <nr> [count]      Print given number of checkpoints from specific millisecond to syslog.",
         ""});
}

i32 CheckpointsCommand(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "-h";
    const auto* found = std::ranges::find(optionsMap, option, &OptionParams::option);
    // Without an option argc is 1 and this wraps around, but the option is then "-h", which is not
    // in the table, so the number is not used.
    const u32 given = u32(argc - 2);
    // "-h" takes this branch too: it prints the help without the complaint about an unknown
    // option.
    if (found == std::end(optionsMap)) {
        if (option != "-h")
            aaShellLine("Unknown '%s' option", argv[1]);
        printHelp(argv[0]);
    } else if (given < found->least || given > found->most)
        aaShellLine("Invalid number of parameters, min=%u, max=%u, actual=%u", found->least, found->most,
                    given);
    else
        found->handle({{argv + 2, given}});
    return 0;
}

} // namespace
} // namespace AaStartupTime

// Looks at isAvailable just once, so it must run after the init function of this process has set
// the flag; otherwise the command is not added.
void AaStartupTimeAddShellCommands(void)
{
    if (AaStartupTime::isAvailable)
        AaShellAddCommand("checkpoints", "QOX AaStartupTime checkpoints", AaStartupTime::CheckpointsCommand);
}
