// Process dumps: an archive of what the kernel tells about each process that this one may look at.
#include "PexoState.h"
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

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

i32 pexo_procdump_conf_set_and_close(u64* conf)
{
    if (!conf || !*conf)
        return -EINVAL;
    Lock lock;
    i32 result = writeValues(settings, *configuration(*conf));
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

i32 pexo_procdump_conf_set_mem_budget(u64 conf, u32 budget)
{
    return set(conf, "mem_budget", budget);
}
i32 pexo_procdump_conf_get_mem_budget(u64 conf, u64* budget)
{
    return get(conf, "mem_budget", budget);
}
i32 pexo_procdump_conf_set_first_dump_delay(u64 conf, u32 delay)
{
    return set(conf, "first_dump_delay", delay);
}
i32 pexo_procdump_conf_get_first_dump_delay(u64 conf, u32* delay)
{
    return get(conf, "first_dump_delay", delay);
}
i32 pexo_procdump_conf_set_dump_period(u64 conf, u32 period)
{
    return set(conf, "dump_period", period);
}
i32 pexo_procdump_conf_get_dump_period(u64 conf, u32* period)
{
    return get(conf, "dump_period", period);
}
i32 pexo_procdump_conf_set_shutdown_dump(u64 conf, bool on)
{
    return set(conf, "shutdown_dump", on);
}
i32 pexo_procdump_conf_get_shutdown_dump(u64 conf, u32* on)
{
    return get(conf, "shutdown_dump", on);
}
i32 pexo_procdump_conf_set_snapshot_dump(u64 conf, bool on)
{
    return set(conf, "snapshot_dump", on);
}
i32 pexo_procdump_conf_get_snapshot_dump(u64 conf, u32* on)
{
    return get(conf, "snapshot_dump", on);
}
i32 pexo_procdump_conf_set_smaps(u64 conf, bool on)
{
    return set(conf, "smaps", on);
}
i32 pexo_procdump_conf_get_smaps(u64 conf, u32* on)
{
    return get(conf, "smaps", on);
}

static i32 archive(const std::string& folder, const std::string& path)
{
    std::string words[] = {"tar", "-cJf", path, "-C", folder, "."};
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
    return status == 0 ? 0 : -EIO;
}

i32 pexo_procdump_start(const char* path, char* usedPath, size_t size)
{
    Values values = load();
    u64 budget = strtoull(values["mem_budget"].c_str(), nullptr, 10) * 1024;
    std::string folder = stateFile("procdump.XXXXXX");
    if (!mkdtemp(folder.data()))
        return -errno;
    std::error_code ignored;
    for (auto& process : fs::directory_iterator("/proc", ignored)) {
        std::string pid = process.path().filename();
        if (pid.find_first_not_of("0123456789") != std::string::npos)
            continue;
        std::string all, part;
        for (const char* file : {"/cmdline", "/status", values["smaps"] == "1" ? "/smaps" : "/maps"})
            if (readFile(process.path().string() + file, part) == 0)
                all += file + 1 + std::string(":\n") + part + "\n";
        if (all.size() > budget)
            break;
        budget -= all.size();
        writeFile(folder + "/" + pid, all);
    }
    std::string target = path ? path : stateFile("procdump-" + std::to_string(time(nullptr)) + ".tar.xz");
    i32 result = archive(folder, target);
    fs::remove_all(folder, ignored);
    if (usedPath && size)
        snprintf(usedPath, size, "%s", target.c_str());
    return result;
}
