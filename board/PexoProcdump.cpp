// Process dumps: archives of the kernel's information about all processes, as far as the calling process may
// read it. Dumps for which the caller names no path are kept in the state folder, and go into every snapshot.
// If they are larger than the budget, the oldest ones are removed.
#include "PexoProcdump.h"
#include "PexoState.h"
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

using namespace pexo;
namespace fs = std::filesystem;

static constexpr char settings[] = "procdump";
static const Values& defaults =
    *new Values{{"mem_budget", "1024"}, {"first_dump_delay", "600"}, {"dump_period", "3600"},
                {"shutdown_dump", "0"}, {"snapshot_dump", "1"},      {"smaps", "0"}};

static Values load()
{
    Values values = readValues(settings);
    values.insert(defaults.begin(), defaults.end());
    return values;
}

static u64 number(const Values& values, const char* key)
{
    return strtoull(values.at(key).c_str(), nullptr, 10);
}

static Values* configuration(u64 conf)
{
    return reinterpret_cast<Values*>(conf);
}

i32 pexo_procdump_conf_open(u64* conf)
{
    if (!conf)
        return -EINVAL;
    *conf = u64(new Values(load()));
    return 0;
}

// Takes the periodic dumps, in a thread of the process that set the configuration.
class Schedule {
public:
    void set(const Values& values)
    {
        std::lock_guard<std::mutex> held(lock_);
        delay_ = std::chrono::seconds(u32(number(values, "first_dump_delay")));
        period_ = std::chrono::seconds(u32(number(values, "dump_period")));
        changed_.notify_one();
        if (!std::exchange(running_, true))
            std::thread([this] { run(); }).detach();
    }

private:
    using Clock = std::chrono::steady_clock;

    void run()
    {
        pthread_setname_np(pthread_self(), "procdump");
        const Clock::time_point started = Clock::now();
        Clock::time_point last{};
        std::unique_lock<std::mutex> held(lock_);
        for (;;) {
            const Clock::time_point due = last == Clock::time_point{} ? started + delay_ : last + period_;
            if (period_ == Clock::duration::zero()) {
                changed_.wait(held);
            } else if (Clock::now() < due) {
                changed_.wait_until(held, due);
            } else {
                last = Clock::now();
                held.unlock();
                pexo_procdump_start(nullptr, nullptr, 0);
                held.lock();
            }
        }
    }

    std::mutex lock_;
    std::condition_variable changed_;
    Clock::duration delay_{}, period_{};
    bool running_ = false;
};

i32 pexo_procdump_conf_set_and_close(u64* conf)
{
    static Schedule& schedule = *new Schedule; // its thread runs until the process is gone
    if (!conf || !*conf)
        return -EINVAL;
    Lock lock;
    i32 result = writeValues(settings, *configuration(*conf));
    if (result == 0)
        schedule.set(*configuration(*conf));
    delete configuration(*conf);
    *conf = 0;
    return result;
}

static i32 set(u64 conf, const char* key, u64 value)
{
    if (!conf)
        return -EINVAL;
    (*configuration(conf))[key] = std::to_string(value);
    return 0;
}

template <class T>
static i32 get(u64 conf, const char* key, T* value)
{
    if (!conf || !value)
        return -EINVAL;
    *value = T(strtoull((*configuration(conf))[key].c_str(), nullptr, 10));
    return 0;
}

// The functions of a setting are named after its key.
#define PEXO_PROCDUMP_SETTING(key, Given, Returned)                                                          \
    i32 pexo_procdump_conf_set_##key(u64 conf, Given value)                                                  \
    {                                                                                                        \
        return set(conf, #key, value);                                                                       \
    }                                                                                                        \
    i32 pexo_procdump_conf_get_##key(u64 conf, Returned* value)                                              \
    {                                                                                                        \
        return get(conf, #key, value);                                                                       \
    }

PEXO_PROCDUMP_SETTING(mem_budget, u32, u64)
PEXO_PROCDUMP_SETTING(first_dump_delay, u32, u32)
PEXO_PROCDUMP_SETTING(dump_period, u32, u32)
PEXO_PROCDUMP_SETTING(shutdown_dump, bool, u32)
PEXO_PROCDUMP_SETTING(snapshot_dump, bool, u32)
PEXO_PROCDUMP_SETTING(smaps, bool, u32)

static std::vector<fs::path> entries(const fs::path& folder)
{
    std::vector<fs::path> found;
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
        found.push_back(at->path());
    return found;
}

// Creates the archive at path. tar chooses the compression by the path's extension.
static i32 archive(const std::string& folder, const std::string& path)
{
    std::string words[] = {"tar", "-caf", path, "-C", folder, "."};
    char* arguments[std::size(words) + 1] = {};
    for (size_t i = 0; i < std::size(words); ++i)
        arguments[i] = words[i].data();
    pid_t tar;
    if (int error = posix_spawnp(&tar, "tar", nullptr, nullptr, arguments, environ))
        return -error;
    int status;
    while (waitpid(tar, &status, 0) < 0)
        if (errno != EINTR)
            return -errno;
    if (status == 0)
        return 0;
    unlink(path.c_str()); // the archive is incomplete
    return -EIO;
}

static std::string textOf(const fs::path& process, bool withSizes)
{
    std::string all, part;
    for (const char* file : {"/cmdline", "/status", withSizes ? "/smaps" : "/maps"})
        if (readFile(process.string() + file, part) == 0)
            all += file + 1 + std::string(":\n") + part + "\n";
    return all;
}

// Writes one file for each process until the budget is used up.
static i32 describeProcesses(const std::string& folder, const Values& values)
{
    u64 room = number(values, "mem_budget") * 1024;
    int leftOut = 0;
    for (const fs::path& process : entries("/proc")) {
        const std::string pid = process.filename();
        if (pid.find_first_not_of("0123456789") != std::string::npos)
            continue;
        const std::string text = textOf(process, number(values, "smaps"));
        if (text.size() > room) {
            ++leftOut;
            continue;
        }
        room -= text.size();
        if (!(std::ofstream(folder + "/" + pid) << text << std::flush))
            return -EIO;
    }
    if (leftOut)
        log(2, "process dump: the memory budget leaves out " + std::to_string(leftOut) + " processes");
    return 0;
}

static std::mutex& oneAtATime = *new std::mutex; // held while a dump or the archive of all dumps is made

static std::string keptDumps()
{
    return fs::path(stateFile("procdumps/.")).parent_path();
}

// Removes the oldest dumps until the rest fit into the budget. The newest one always stays.
static void dropOldDumps(u64 budget)
{
    std::vector<fs::path> dumps = entries(keptDumps());
    std::ranges::sort(dumps, std::greater()); // their names are their times
    std::error_code ignored;
    u64 size = 0;
    for (const fs::path& dump : dumps)
        if ((size += fs::file_size(dump, ignored)) > budget && dump != dumps.front())
            fs::remove(dump, ignored);
}

static std::string nameByTime()
{
    char name[40];
    const time_t now = time(nullptr);
    tm utc;
    strftime(name, sizeof name, "%Y%m%dT%H%M%SZ.tar.xz", gmtime_r(&now, &utc));
    return name;
}

i32 pexo_procdump_start(const char* path, char* usedPath, size_t size)
{
    std::lock_guard<std::mutex> held(oneAtATime);
    const Values values = load();
    std::string folder = stateFile("procdump.XXXXXX");
    if (!mkdtemp(folder.data()))
        return -errno;
    const std::string target = path ? path : keptDumps() + "/" + nameByTime();
    i32 result = describeProcesses(folder, values);
    if (result == 0)
        result = archive(folder, target);
    std::error_code ignored;
    fs::remove_all(folder, ignored);
    if (!path)
        dropOldDumps(number(values, "mem_budget") * 1024);
    if (result)
        log(2, "process dump " + target + " failed: " + strerror(-result));
    if (usedPath && size)
        snprintf(usedPath, size, "%s", target.c_str());
    return result;
}

void pexo::dumpBeforeReboot()
{
    if (number(load(), "shutdown_dump"))
        pexo_procdump_start(nullptr, nullptr, 0);
}

int pexo::storeDumps(const std::string& path)
{
    if (number(load(), "snapshot_dump"))
        pexo_procdump_start(nullptr, nullptr, 0);
    std::lock_guard<std::mutex> held(oneAtATime);
    return archive(keptDumps(), path);
}
