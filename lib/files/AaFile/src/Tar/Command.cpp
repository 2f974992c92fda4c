#include "Command.h"
#include "AaDescriptor.h"
#include "AaFileVolumes.h"
#include "AaFormat.h"
#include "AaLinuxSysLog.h"
#include "AaReport.h"
#include "AaRunProgram.h"
#include <fcntl.h>
#include <filesystem>
#include <sys/wait.h>

static void logLines(const char* program, int output)
{
    static constexpr size_t maxLine = 512;
    std::string line;
    auto flush = [&] {
        if (!line.empty())
            aaLinuxSysLogWrite(LOG_NOTICE, program, false, line.data(), line.size());
        line.clear();
    };
    char block[256];
    for (ssize_t count; (count = TEMP_FAILURE_RETRY(read(output, block, sizeof block))) > 0;)
        for (const char c : std::string_view(block, size_t(count))) {
            if (c != '\n')
                line += c;
            if (c == '\n' || line.size() == maxLine)
                flush();
        }
    flush();
}

// Passes the output to takeLine, line by line. An archive may contain names of any length, so a line that is
// too long for two paths comes in pieces; only the last piece ends with a line feed.
static void passLines(const TarCommand& command, AaDescriptor output)
{
    static constexpr int longest = 65536; // two paths in which every byte is quoted as "\\377"
    FILE* const stream = fdopen(output.get(), "r");
    if (!stream)
        return;
    output.release();
    const std::unique_ptr<char[]> line(new char[longest]);
    while (fgets(line.get(), longest, stream))
        command.takeLine(line.get());
    fclose(stream);
}

// Returns the wait status, or -errno.
static int execute(const TarCommand& command)
{
    const AaCancelGuard leavesNoChild;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC))
        return -errno;
    AaDescriptor output(ends[0]), childEnd(ends[1]);
    const AaDescriptor nowhere(command.takeLine ? open("/dev/null", O_WRONLY | O_CLOEXEC) : -1);
    const pid_t child = aaProgramStart(command.words, {.input = command.input,
                                                       .output = ends[1],
                                                       .error = command.takeLine ? nowhere.get() : ends[1],
                                                       .kept = command.lock,
                                                       .endsWithCaller = true});
    childEnd.reset();
    if (child < 0)
        return child;
    if (command.takeLine)
        passLines(command, std::move(output));
    else
        logLines(command.words[0].c_str(), output.get());
    return aaProgramWait(child);
}

std::optional<int> TarCommand::status() const
{
    static constexpr u32 maxLength = 8192;
    static constexpr int bySignal = 128;
    size_t length = words.size() - 2; // the blanks between the arguments
    for (size_t i = 1; i < words.size(); ++i)
        length += words[i].size();
    if (length >= maxLength) {
        print.err("%s(): tar command exceeds maximum length! (%zu >= %u)", function, length, maxLength);
        return {};
    }
    const int result = execute(*this);
    if (result >= 0)
        return WIFEXITED(result) ? WEXITSTATUS(result) : bySignal + WTERMSIG(result);
    print.err("%s(): command execution failed! (cmdRetVal=%d)", function, result);
    return {};
}

bool TarCommand::run() const
{
    const auto result = status();
    return result && (*result == 0 || fail(*result));
}

bool TarCommand::fail(int status) const
{
    return print.fail(false, "%s(): command failed! (cmdRetCode=%d)", function, status);
}

std::string tarPath(const char* function, const char* what, const char* path)
{
    if (!path)
        return "/";
    const AaFileText native(AaFileGetAbsPath(path));
    std::error_code error;
    std::string absolute = native ? std::filesystem::absolute(native.get(), error).string() : "";
    if (absolute.empty())
        print.err("%s(): could not retrieve absolute path for %s\"%s\"!", function, what, path);
    return absolute;
}

bool refuseTarCall(const char* function, const char* what)
{
    const std::string text = aaFormat("%s(): %s", function, what);
    print.err("%s", text.c_str());
    aaReport(aaCodeFileCompression, text.c_str(), "AaFileUtilities/src/AaFileTar");
    return false;
}
