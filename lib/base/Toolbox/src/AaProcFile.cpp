/*
 * Fetches a /proc file with a single read() into a fixed buffer and picks values out of the text
 * by label or by position. The functions for task state, core dumps and thread names build a path
 * and go through aaReadProcFile, which leaves a terminated text even after a failure.
 */
#include "AaDescriptor.h"
#include "AaProcFile.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <iterator>
#include <unistd.h>

ssize_t aaReadProcFile(const char* path, char* text, size_t size)
{
    text[0] = '\0';
    const AaCancelGuard whole; // if the thread were cancelled inside open(), the file would stay open
    const AaDescriptor file(open(path, O_RDONLY | O_CLOEXEC));
    if (!file)
        return -1;
    const ssize_t length = read(file.get(), text, size - 1);
    text[length > 0 ? length : 0] = '\0';
    return length;
}

u64 aaProcNumber(const char* text, const char* label)
{
    const size_t length = std::strlen(label);
    for (const char* line = text; line; line = std::strchr(line, '\n')) {
        // From the second round on, line is at the newline that ends the previous line; the label
        // must follow it directly.
        line += *line == '\n';
        if (std::strncmp(line, label, length) == 0)
            return std::strtoull(line + length, nullptr, 10);
    }
    return 0;
}

std::vector<i32> aaListTasks(i32 pid)
{
    const AaCancelGuard cancel;
    char path[32] = "/proc";
    if (pid)
        std::snprintf(path, sizeof path, "/proc/%d/task", pid);
    std::vector<i32> ids;
    DIR* folder = opendir(path);
    if (!folder)
        return ids;
    // Names that are not numbers, such as "." and "self", give 0 and are skipped.
    while (const dirent* entry = readdir(folder))
        if (const i32 id = std::atoi(entry->d_name); id > 0)
            ids.push_back(id);
    closedir(folder);
    return ids;
}

bool aaReadTaskStat(u32 pid, u32 tid, AaTaskStat& stat)
{
    char path[64], line[1024];
    if (tid != 0)
        std::snprintf(path, sizeof path, "/proc/%u/task/%u/stat", pid, tid);
    else
        std::snprintf(path, sizeof path, "/proc/%u/stat", pid);
    if (aaReadProcFile(path, line) < 0)
        return false;
    errno = ESRCH; // for an empty file: the thread or process has just ended
    return aaParseTaskStat(line, stat);
}

bool aaParseTaskStat(const char* line, AaTaskStat& stat)
{
    // The name may contain spaces and brackets, so it ends at the last ')': "7 (a) b) S 1" has the
    // name "a) b".
    const char *name = std::strchr(line, '('), *nameEnd = std::strrchr(line, ')');
    if (!name || nameEnd < name)
        return false;
    u64 fields[42] = {}; // indexed by their position in the line, from 1; negative ones wrap
    const char* at = nameEnd + 1;
    for (size_t field = 3; field < std::size(fields) && *at; ++field) {
        at += std::strspn(at, " ");
        // Field 3, the state, is a letter. A nice value of -5 is stored as 2^64 - 5, and the cast
        // to i64 below makes it -5 again.
        fields[field] = field == 3 ? u64(*at) : std::strtoull(at, nullptr, 10);
        at += std::strcspn(at, " ");
    }
    stat = {.id = std::atoi(line),
            .state = char(fields[3]),
            .parent = i32(fields[4]),
            .flags = u32(fields[9]),
            .utime = fields[14],
            .stime = fields[15],
            .nice = i64(fields[19]),
            .threads = u32(fields[20]),
            .start = fields[22],
            .realtimePriority = u32(fields[40]),
            .policy = u32(fields[41])};
    // Copies at most 63 bytes. The assignment above has zeroed the name, so it stays terminated.
    std::memcpy(stat.name, name + 1, std::min(size_t(nameEnd - name - 1), sizeof stat.name - 1));
    return true;
}

bool aaIsCoreWritten(u32 tid)
{
    char path[32], status[4096];
    std::snprintf(path, sizeof path, "/proc/%u/status", tid);
    // The newline in front makes the label match only at the start of a line.
    return aaReadProcFile(path, status) > 0 && std::strstr(status, "\nCoreDumping:\t1") != nullptr;
}

void aaReadThreadName(u32 id, char* name, size_t size)
{
    char path[32];
    std::snprintf(path, sizeof path, "/proc/%u/comm", id);
    aaReadProcFile(path, name, size);
    // The kernel ends the name with a newline. After a failed read the text is empty and stays so.
    name[std::strcspn(name, "\n")] = '\0';
}
