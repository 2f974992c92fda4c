// Identity, start-up moments, log files and memory of the board.
#include "PexoProcdump.h"
#include "PexoState.h"
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <grp.h>
#include <iterator>
#include <pwd.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace pexo;

// Answers queries about the board from the state folder, /proc and the shared registers, and sets
// up memory file systems. The log functions share the table logFiles: a caller gets the names,
// then passes paths whose last part must be one of them, which logFile checks. The start-up
// records are allocated here and go back through pexo_system_startup_time_free.
i32 pexo_sysinfo_get_string(u32, u32 item, u32, u32, char* buffer, size_t* size)
{
    if (!buffer || !size)
        return -EINVAL;
    if (item != 4)
        return -EOPNOTSUPP;
    Values board = readValues("board");
    std::string unit = board.contains("unit") ? board["unit"] : "QOXB";
    // *size is the capacity on entry and the text's length on return. A capacity of 4 cuts "QOXB"
    // to "QOX" and returns 3; 0 would wrap in the subtraction below.
    if (*size == 0)
        return -EMSGSIZE;
    *size = std::min(unit.size(), *size - 1);
    memcpy(buffer, unit.data(), *size);
    buffer[*size] = 0;
    return 0;
}

// Returns two records: the start of the kernel, and that of the first process, with the number of processors
// as its attribute.
i32 pexo_system_startup_time_get(void** records, size_t* count)
{
    if (!records || !count)
        return -EINVAL;
    std::string stat;
    u64 initMs = 0;
    if (readFile("/proc/1/stat", stat) == 0) {
        size_t at = stat.rfind(')'); // the process name before it may contain spaces
        // The ')' ends field 2. Each pass moves to the blank before the next field, so 20 passes
        // reach field 22, the start time in clock ticks: 250 ticks at 100 per second give 2500 ms.
        for (int field = 2; field < 22 && at != std::string::npos; ++field)
            at = stat.find(' ', at + 1);
        if (at != std::string::npos)
            initMs = strtoull(stat.c_str() + at, nullptr, 10) * 1000 / u64(sysconf(_SC_CLK_TCK));
    }
    struct Record {
        u64 n1;
        u32 n2, reserved;
        u64 cpuMs;
        u32 id, attributes;
    };
    static_assert(sizeof(Record) == 32);
    auto record = [](u64 ms, u32 id, u32 attributes) {
        // A frame lasts 10 ms, and the rest is counted in units of 1228800 per ms. 2507 ms give
        // 250 frames and 7 * 1228800 = 8601600.
        return Record{registers().frameBase + ms / 10, u32(ms % 10 * 1228800), 0, ms, id, attributes};
    };
    const Record first = record(0, 1, 0), second = record(initMs, 2, 1);
    const u32 processors = u32(sysconf(_SC_NPROCESSORS_CONF));
    // One block holds the records at 0 and 32 and the attribute at 64, so a single free releases
    // everything.
    auto* memory = static_cast<char*>(malloc(2 * sizeof(Record) + sizeof processors));
    if (!memory)
        return -ENOMEM;
    memcpy(memory, &first, sizeof first);
    memcpy(memory + sizeof first, &second, sizeof second);
    memcpy(memory + 2 * sizeof first, &processors, sizeof processors);
    *records = memory;
    *count = 2;
    return 0;
}

i32 pexo_system_startup_time_free(void* records, size_t)
{
    free(records);
    return 0;
}

struct LogFile {
    const char* name;
    const char* source; // a file in the state folder; NULL: the process dumps
};
static constexpr LogFile logFiles[] = {
    {"board_events.log", "events.log"},
    {"board_reboot.log", "reboot.log"},
    {"board_procdumps.tar", nullptr},
};

static const LogFile* logFile(const char* path)
{
    // Only the part after the last slash counts. A bare name without a slash matches nothing.
    const char* name = path ? strrchr(path, '/') : nullptr;
    for (const LogFile& file : logFiles)
        if (name && strcmp(name + 1, file.name) == 0)
            return &file;
    return nullptr;
}

i32 pexo_trbl_get_file_names(const char** names)
{
    if (!names)
        return -EFAULT;
    // The caller's array needs room for every entry of logFiles. The strings are static and must
    // not be freed.
    for (const LogFile& file : logFiles)
        *names++ = file.name;
    return i32(std::size(logFiles));
}

i32 pexo_trbl_prepare(const char* path, const void*)
{
    return logFile(path) ? 0 : -ENOENT;
}

i32 pexo_trbl_store(const char* path, const void*)
{
    const LogFile* file = logFile(path);
    if (!file)
        return -ENOENT;
    if (!file->source)
        return storeDumps(path);
    std::string text;
    i32 result = readFile(stateFile(file->source), text);
    // A source that does not exist is no error: the file at path is written all the same. Other
    // read errors leave path untouched.
    return result && result != -ENOENT ? result : writeFile(path, text);
}

i32 pexo_trbl_delete(const char* path, const void*)
{
    return !logFile(path) ? -ENOENT : unlink(path) ? -errno : 0;
}

i32 pexo_fs_mount_ramfs(const char* path, u32 size, const char* user, const char* group, const u32* mode)
{
    if (!path || !user || !group || !mode || size == 0)
        return -EINVAL;
    char buffer[4096];
    passwd account, *foundUser = nullptr;
    getpwnam_r(user, &account, buffer, sizeof buffer, &foundUser);
    uid_t uid = foundUser ? foundUser->pw_uid : 0;
    ::group entry, *foundGroup = nullptr;
    getgrnam_r(group, &entry, buffer, sizeof buffer, &foundGroup);
    if (!foundUser || !foundGroup)
        return -ENOENT;
    gid_t gid = foundGroup->gr_gid;
    if (mkdir(path, 0755) != 0 && errno != EEXIST)
        return -errno;
    char options[128];
    // The mask drops file type bits: a mode of 040755 is passed as 755.
    snprintf(options, sizeof options, "size=%u,mode=%o,uid=%u,gid=%u", size, *mode & 07777, uid, gid);
    // sealed() is asked first, so a node without its own /etc never tries to mount.
    if (sealed() && mount("tmpfs", path, "tmpfs", MS_NOSUID | MS_NODEV, options) == 0)
        return 0;
    // If nothing can be mounted, the plain folder is used.
    if (chown(path, uid, gid) != 0 || chmod(path, *mode & 07777) != 0)
        return -errno;
    return 0;
}

// Does nothing: it would empty the page cache of the whole machine.
i32 pexo_mem_drop_all_caches(u32)
{
    return 0;
}
