// The shell command "error", which prints the configuration of crash handling.
#include "AaConfigRad.h"
#include "AaDescriptor.h"
#include "AaFileHelpers.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaTagValues.h"
#include "Configuration.h"
#include "CrashFiles.h"
#include "AaErrorPrint.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

static constexpr char patternFile[] = "/proc/sys/kernel/core_pattern";
static constexpr char ruler[] = "----------------------------------";

namespace {

// Prints the pattern that the kernel uses now, not the stored one. A difference between the two
// goes to the log only.
void printPattern(const SAaErrorParameters& p, const AaShellLines& line)
{
    const AaDescriptor file(open(patternFile, O_RDONLY | O_CLOEXEC));
    if (!file) {
        line("Problem with opening core_pattern file (%s)", strerrordesc_np(errno));
        return;
    }
    // The array starts as all zeros and at most 128 bytes are read into it, so the text is
    // terminated in any case.
    char pattern[129] = "";
    if (read(file.get(), pattern, sizeof pattern - 1) < 0) {
        line("Problem with reading core_pattern file (%s)", strerrordesc_np(errno));
        return;
    }
    // Cuts off the line end. Without one, strcspn gives the text's length and the terminator is
    // merely overwritten with itself.
    pattern[std::strcspn(pattern, "\n")] = 0;
    if (*pattern)
        line("Core pattern: %s", pattern);
    else
        line("Core pattern is empty!");
    int difference = std::strncmp(pattern, p.corePattern, sizeof p.corePattern - 1);
    if (difference != 0)
        print.inf("%s():strncmpRet =%d, Core pattern from %s = %s, but from EAaErrorsParameters = %s",
                  "AaErrorPrintConfiguration", difference, patternFile, pattern, p.corePattern);
}

// The switch has no default, so that a compiler can warn when a new enumerator is not handled. A
// value outside the enumeration reaches the error below.
const char* crashHandlerName(EAaErrorCrashHandler type)
{
    switch (type) {
    case EAaErrorCrashHandler::None:
        return "NOT INSTALLED";
    case EAaErrorCrashHandler::OptQoxCrashHandler:
        return "OptQoxCrashHandler";
    case EAaErrorCrashHandler::UsrBinCrashHandler:
        return "UsrBinCrashHandler";
    case EAaErrorCrashHandler::OptQoxCoreDispatcher:
        return "OptQoxCoreDispatcher";
    }
    print.err("%s: Problem with getting crash handler type(%d)", "AaErrorPrintConfiguration", int(type));
    return "ERROR";
}

// Prints the folder, its free space and the crash files in it. A folder that does not exist is
// passed over without a complaint, while other errors are shown. System calls get nativeCorePath,
// but the AaFile functions get corePath.
void printCores(const SAaErrorParameters& p, const AaShellLines& line)
{
    if (!*p.corePath) {
        line("Core path: NOT SET");
        return;
    }
    line("Core path: %s", p.corePath);
    struct statvfs space;
    // f_bavail counts blocks of f_frsize bytes that unprivileged users may still take. For
    // example, 2560 blocks of 4096 bytes are 10240 Kb.
    if (statvfs(p.nativeCorePath, &space) == 0)
        line("Free disk space in core path: %lu Kb", (unsigned long)(space.f_bavail * space.f_frsize / 1024));
    else if (errno != ENOENT)
        line("Could not check free disk space in \"%s\"! (errno = %d: %s)", p.nativeCorePath, errno,
             strerrordesc_np(errno));
    struct stat info;
    if (stat(p.nativeCorePath, &info) != 0) {
        if (errno != ENOENT)
            line("Could not access path \"%s\"! (errno = %d: %s)", p.nativeCorePath, errno,
                 strerrordesc_np(errno));
        return;
    }
    AaFileEntries list;
    if (const EAaFileRet result = AaFileListDir(&list.array, &list.count, p.corePath, true)) {
        line("Could not list core path \"%s\"! (listDirRet = %d)", p.corePath, result);
        return;
    }
    line("%s", ruler);
    bool any = false;
    // The recursive listing can also contain folders and other files, so only regular files with a
    // crash file's name are shown.
    for (const SAaFileDirNode* entry : list.all()) {
        if (!S_ISREG(entry->stat.mode) || !aaErrorIsCrashFile(entry->name))
            continue;
        // The heading waits for the first match, so that it does not appear above an empty list.
        if (!any) {
            line("%s", "");
            line("Available cores and crash info files:");
        }
        any = true;
        size_t base = std::strlen(p.corePath);
        // Shortens paths below the core path. With "/ram/cores", the entry "/ram/cores/a/b.xz" is
        // printed as "a/b.xz". The test for the slash keeps "/ram/cores2/b.xz" whole, and it reads
        // within the string because the first base characters have already matched.
        bool below = std::strncmp(entry->path, p.corePath, base) == 0 && entry->path[base] == '/';
        line("-> %s", below ? entry->path + base + 1 : entry->path);
    }
    if (!any)
        line("Currently no cores in core path");
}

// A tag that is missing and one without a value are both shown as not set. The value is used only
// if the result is Ok, so callers may pass a placeholder after a failure.
void printTag(const AaShellLines& line, const char* name, EAaConfigRet result, const std::string& value)
{
    if (result == EAaConfigRet_Ok)
        line("%s: %s", name, value.c_str());
    else if (result == EAaConfigRet_NoValue || result == EAaConfigRet_NotFound)
        line("%s: NOT SET", name);
    else
        line("Problem with getting \"%s\" tag", name);
}

void printTags(const AaShellLines& line)
{
    u32 size = 0;
    EAaConfigRet result = AaConfigTagGetU32(aaErrorTagCoreSize, &size);
    printTag(line, aaErrorTagCoreSize, result, std::to_string(size));
    // This has to be a statement of its own, before printTag: the call writes result, and the
    // order in which arguments of one call are evaluated is not fixed.
    const std::string path = aaTagText(aaErrorTagCorePath, &result).value_or("");
    printTag(line, aaErrorTagCorePath, result, path);
}

} // namespace

// Any output other than 1 goes to the log. The stored parameters, the kernel's pattern and the
// configuration values are printed together, so that differences between them can be seen.
void AaErrorPrintConfiguration(SAaErrorParameters* parameters, u32 output)
{
    const AaShellLines line(print, output != 1, 120);
    line("QOX AaError Configuration");
    line("%s", ruler);
    printPattern(*parameters, line);
    // One value serves both lines: a size of 0 means that core generation is shown as OFF.
    u32 size = AaErrorGetCoreSize();
    line("Core generation (for CE): %s", size ? "ON" : "OFF");
    line("CrashHandler type: %s", crashHandlerName(parameters->crashHandlerType));
    line("Core size (for CE): %u Kb", size);
    printCores(*parameters, line);
    line("%s", "");
    line("Config values:");
    line("%s", ruler);
    line("ERadQox_AaErrorCoreDump: %u", AaConfigRadGetValue(aaErrorRadCoreDump));
    line("ERadQox_AaErrorCoreDumpOamEnabled: %u", AaConfigRadGetValue(aaErrorRadCoreDumpOamEnabled));
    printTags(line);
    line("%s", "");
}

static i32 AaErrorShellCommand(i32 argc, char** argv)
{
    // Without an argument the option is empty, which leads to the help text, as does any unknown
    // option.
    const char* option = argc > 1 ? argv[1] : "";
    if (std::strcmp(option, "-s") == 0 || std::strcmp(option, "-c") == 0) {
        // The second letter selects the output: "-c" passes 1 for the shell, "-s" passes 0 for the
        // log.
        AaErrorPrintConfiguration(&aaerrorParameters, option[1] == 'c');
        return 0;
    }
    AaShellPrint("\r\nNAME\r\n    QOX AaErrorShellPrint Service Command\r\n\r\nUSAGE\r\n");
    AaShellPrint("    %s [option]\r\n\r\n", argv[0]);
    AaShellPrint("    -h     This help message\r\n");
    AaShellPrint("    -s     Print configuration information to syslog.\r\n");
    AaShellPrint("    -c     Print configuration information to shell.\r\n\r\n");
    return 0;
}

// With 0 the command is not registered at all.
void AaErrorAddShellCommands(u32 enable)
{
    if (enable)
        AaShellAddCommand("error", "QOX AaError info", AaErrorShellCommand);
}
