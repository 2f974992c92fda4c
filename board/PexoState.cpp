#include "PexoState.h"
#include "AaOwnName.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sstream>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pexo {

static std::string folder()
{
    const char* set = getenv("PEXO_STATE");
    return set && *set ? set : "/tmp/pexo";
}

std::string stateFile(const std::string& name)
{
    std::string path = folder() + "/" + name;
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    // Use the folder only if it is our own: in /tmp, another user may have created it.
    struct stat info;
    if (lstat(folder().c_str(), &info) == 0 && S_ISDIR(info.st_mode) && aaIsOwnFile(info))
        return path;
    log(1, folder() + " is no folder of ours: the board has no state");
    return "/nonexistent/" + name;
}

int readFile(const std::string& path, std::string& text)
{
    text.clear();
    int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK); // opening a FIFO would block the start
    if (fd < 0)
        return -errno;
    char block[4096];
    ssize_t n;
    while ((n = read(fd, block, sizeof block)) > 0)
        text.append(block, size_t(n));
    int result = n < 0 ? -errno : 0;
    close(fd);
    return result;
}

static int writeAll(int fd, const std::string& text)
{
    for (size_t done = 0; done < text.size();) {
        ssize_t n = write(fd, text.data() + done, text.size() - done);
        if (n < 0 && errno != EINTR)
            return -errno;
        done += n > 0 ? size_t(n) : 0;
    }
    return 0;
}

int writeFile(const std::string& path, const std::string& text, mode_t newFile)
{
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    std::string beside = path + ".XXXXXX";
    int fd = mkostemp(beside.data(), O_CLOEXEC);
    if (fd < 0)
        return -errno;
    struct stat old;
    int result;
    if (stat(path.c_str(), &old) == 0)
        result = fchown(fd, old.st_uid, old.st_gid) == 0 && fchmod(fd, old.st_mode & 07777) == 0 ? 0 : -errno;
    else
        result = fchmod(fd, newFile) == 0 ? 0 : -errno;
    if (result == 0)
        result = writeAll(fd, text);
    if (result == 0 && fsync(fd) != 0)
        result = -errno;
    if (close(fd) != 0 && result == 0)
        result = -errno;
    if (result == 0 && rename(beside.c_str(), path.c_str()) != 0)
        result = -errno;
    if (result != 0) {
        unlink(beside.c_str());
        return result;
    }
    // Sync the folder, too. Otherwise, a power failure could bring the old file back.
    const int folder =
        open(std::filesystem::path(path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder >= 0) {
        fsync(folder);
        close(folder);
    }
    return 0;
}

// Limits the size of a log: removes the older half when it is full.
static void removeOldLines(const std::string& path)
{
    constexpr off_t most = 1 << 20;
    struct stat info;
    std::string text;
    if (stat(path.c_str(), &info) == 0 && info.st_size > most && readFile(path, text) == 0)
        writeFile(path, text.substr(text.find('\n', text.size() / 2) + 1));
}

int appendLine(const std::string& path, const std::string& line)
{
    removeOldLines(path);
    int fd = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
    if (fd < 0)
        return -errno;
    char now[32];
    time_t seconds = time(nullptr);
    tm utc;
    strftime(now, sizeof now, "%FT%TZ ", gmtime_r(&seconds, &utc));
    int result = writeAll(fd, now + line + "\n");
    close(fd);
    return result;
}

Values readValues(const std::string& name)
{
    Values values;
    std::string text;
    const int result = readFile(stateFile(name), text);
    values.error = result == -ENOENT ? 0 : result;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        if (size_t equals = line.find('='); equals != std::string::npos)
            values[line.substr(0, equals)] = line.substr(equals + 1);
    return values;
}

int writeValues(const std::string& name, const Values& values)
{
    if (values.error)
        return values.error;
    std::string text;
    for (auto& [key, value] : values)
        text += key + "=" + value + "\n";
    return writeFile(stateFile(name), text, 0600);
}

int setValue(const std::string& name, const std::string& key, const std::string& value)
{
    Lock lock;
    Values values = readValues(name);
    values[key] = value;
    return writeValues(name, values);
}

// The lock file has mode 0660, because anyone who can read a file can lock it forever.
Lock::Lock() : fd_(open(stateFile("lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0660))
{
    while (fd_ >= 0 && flock(fd_, LOCK_EX) != 0 && errno == EINTR) {
    }
}

Lock::~Lock()
{
    if (fd_ < 0)
        return;
    flock(fd_, LOCK_UN); // closing alone would leave the lock to a child forked meanwhile
    close(fd_);
}

bool sealed()
{
    static const bool own = [] {
        // The program that runs sealed nodes gives this name to its mount. Any other mount on /etc belongs to
        // the machine.
        std::string mounts;
        return readFile("/proc/self/mounts", mounts) == 0 &&
               mounts.find("\nqox-etc /etc tmpfs ") != std::string::npos;
    }();
    return own;
}

std::string etc(const std::string& name)
{
    return sealed() ? "/etc/" + name : stateFile("etc/" + name);
}

static bool registersWritable = true;

static Registers* mapRegisters()
{
    Lock lock;
    std::string path = stateFile("registers");
    int fd = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    if (fd < 0) { // it belongs to another user
        fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        registersWritable = false;
    }
    struct stat info;
    void* memory = MAP_FAILED;
    bool fresh = fd >= 0 && fstat(fd, &info) == 0 && info.st_size < off_t(sizeof(Registers));
    if (fd >= 0 && (!fresh || (registersWritable && ftruncate(fd, sizeof(Registers)) == 0)))
        memory = mmap(nullptr, sizeof(Registers), PROT_READ | (registersWritable ? PROT_WRITE : 0),
                      MAP_SHARED, fd, 0);
    if (fd >= 0)
        close(fd);
    static Registers own{}; // used without a state folder, by this process alone
    if (memory == MAP_FAILED) {
        registersWritable = fresh = true;
        memory = &own;
    }
    auto* registers = static_cast<Registers*>(memory);
    if (fresh)
        registers->watchdogPeriod = 60;
    return registers;
}

const Registers& registers()
{
    static const Registers* const mapped = mapRegisters();
    return *mapped;
}

Registers* writableRegisters()
{
    const Registers& mapped = registers();
    return registersWritable ? const_cast<Registers*>(&mapped) : nullptr;
}

u64 monotonicNs()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return u64(now.tv_sec) * 1000000000 + u64(now.tv_nsec);
}

static std::atomic<TPexoLogHandler> handler{nullptr};

void log(u32 level, const std::string& text)
{
    if (TPexoLogHandler print = handler) {
        SPexoLogRecord record{level, text.c_str()};
        print(&record);
    }
}

} // namespace pexo

i32 pexo_log_set_handler(TPexoLogHandler handler, u32)
{
    pexo::handler = handler;
    return 0;
}
