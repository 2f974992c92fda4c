#include "AaDescriptor.h"
#include "PlainDevices.h"
#include "SelfPrint.h"
#include "Lines/SyslogLines.h"
#include <cstdio>
#include <unistd.h>

namespace aaSysLog::devices {

namespace {

constexpr int longestWaitMs = 500;

// A writable pipe takes this many bytes without blocking.
constexpr size_t piece = 4096;

bool writeWithin(std::string_view text, int patienceMs)
{
    while (!text.empty()) {
        pollfd output{STDOUT_FILENO, POLLOUT, 0};
        if (aaPoll(&output, 1, patienceMs) <= 0)
            return false;
        ssize_t written = ::write(STDOUT_FILENO, text.data(), std::min(text.size(), piece));
        if (written < 0 && errno != EINTR && errno != EAGAIN)
            return false;
        text.remove_prefix(size_t(std::max<ssize_t>(written, 0)));
    }
    return true;
}

} // namespace

DeviceSim::DeviceSim() : Device(everyDomain)
{
    setlinebuf(stdout);
    setName("DeviceSim", "name=Sim variant=%u type=%u domain=%u", EVariant_Sim, 1, getLogDomain());
}

EWriteResult DeviceSim::write(const char* data, u32 length)
{
    AaCancelGuard cancel;
    std::string text;
    text.reserve(length);
    u32 count = 0;
    SyslogLines lines(data, length);
    for (std::string_view line; lines.next(line);)
        if (line.size() > 2) { // more than its line end
            text += line;
            ++count;
        }
    fflush(stdout); // first the process's own output
    if (!writeWithin(text, missing_ == 0 ? longestWaitMs : 0)) {
        missing_ += count;
    } else if (missing_ != 0) {
        selfPrint(Wrn, "%s: standard output was blocked, about %u lines are missing", "DeviceSim", missing_);
        missing_ = 0;
    }
    return EWriteResult_Ok;
}

} // namespace aaSysLog::devices
