#include "Files/CommandDump.h"
#include "AaDescriptor.h"
#include "AaFile.h"
#include "AaRunProgram.h"
#include "Common.h"
#include <cstring>
#include <fcntl.h>
#include <poll.h>

namespace aaSysInfo {
namespace {

constexpr char opening[] = "PopenAndWriteToAaFileXzWrapper", running[] = "theActualWrapper";
constexpr size_t longestCommand = 249;
constexpr u64 commandMilliseconds = 120'000; // a command that never ends must not block later snapshots

int millisecondsLeft(const Stopwatch& timer)
{
    return int(excess(commandMilliseconds, timer.milliseconds()));
}

void copy(int from, TAaXzFile* to, const Stopwatch& timer)
{
    char buffer[4096];
    for (pollfd input{from, POLLIN}; const int left = millisecondsLeft(timer);) {
        if (poll(&input, 1, left) <= 0)
            continue;
        const ssize_t length = read(from, buffer, sizeof buffer);
        if (length < 0 && errno == EINTR)
            continue;
        if (length <= 0 || !AaFileXzWrite(buffer, u32(length), to))
            return;
    }
}

} // namespace

std::vector<std::string> pieces(std::string_view text, char delimiter)
{
    std::vector<std::string> all;
    while (!text.empty()) {
        const std::string_view piece = text.substr(0, text.find(delimiter));
        if (!piece.empty())
            all.emplace_back(piece);
        text.remove_prefix(std::min(piece.size() + 1, text.size()));
    }
    return all;
}

CommandDump::CommandDump(const char* fileName)
{
    constexpr u32 bufferSize = 1024 * kiB, fastestPreset = 0;
    print.dbg("%s: fileName OK: %s", opening, fileName);
    if (AaFileExists(fileName))
        print.inf("%s: already exists: %s", opening, fileName);
    stream_ = AaFileXzOpenExt(fileName, "w", bufferSize, fastestPreset);
    if (!stream_)
        print.err("%s: failed in AaFileXzOpenExt( %s, \"w\") ", opening, fileName);
}

CommandDump::~CommandDump()
{
    const AaCancelGuard cancel;
    print.inf("~%s: %s", opening,
              stream_ && AaFileXzClose(stream_) == 0 ? "full success" : "failed in AaFileXzClose");
}

void CommandDump::run(const std::string& command)
{
    if (!stream_)
        return print.err("%s: stream is NULL!", running);
    if (command.find_first_of("\\&") != command.npos)
        print.wrn("%s: potential abuse, command: %s", running, command.c_str());
    const std::vector<std::string> words = pieces(command, ' ');
    if (command.size() > longestCommand || words.empty())
        return print.err("%s: failed to prepare the command to be run", running);
    const std::string title = command + " 2>&1\n";
    AaFileXzWrite(title.data(), u32(title.size()), stream_);

    int ends[2] = {-1, -1};
    pid_t child = pipe2(ends, O_CLOEXEC) ? -errno : 0;
    AaDescriptor output(ends[0]);
    if (const AaDescriptor childEnd(ends[1]); childEnd)
        child = aaProgramStart(words, {.output = childEnd.get(), .error = childEnd.get()});
    if (child < 0)
        return print.err("%s: failed in popen( %s, \"r\") errno %i:%s", running, title.c_str(), -child,
                         strerror(-child));
    const Stopwatch timer;
    copy(output.get(), stream_, timer);
    output.reset();
    if (const int status = aaProgramWait(child, millisecondsLeft(timer)); status < 0)
        print.err("%s: failed in pclose, errno %i:%s", running, -status, strerror(-status));
}

} // namespace aaSysInfo
