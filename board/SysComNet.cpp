// Socket files: a bound file outlives its process. Nobody listens behind it then (ECONNREFUSED), and the next
// bind replaces it.
#include "SysComNet.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <set>
#include <string>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

constexpr size_t headerSize = 16;
constexpr int sendBuffer = 4 << 20;

std::atomic<u16> localNode{0};
std::mutex ownLock;                           // on the next
std::set<u16>& ownCpids = *new std::set<u16>; // that this process has bound at the own node

i32 fail(int error)
{
    errno = error;
    return -1;
}

const std::string& folder()
{
    // Never destroyed: threads still send while the process runs its exit handlers.
    static const std::string& path = *[] {
        const char* told = getenv("QOX_SYSCOM_NET");
        return new std::string(told && *told ? told : "/dev/shm/qox-syscom-" + std::to_string(getuid()));
    }();
    return path;
}

// The file of an address.
class File {
public:
    File(u16 node, u16 cpid) : File(node)
    {
        for (int shift = 12; shift >= 0; shift -= 4)
            add(digit(cpid >> shift));
    }
    static File gatewayOf(u16 node)
    {
        File file(node);
        file.add('g');
        file.add('w');
        return file;
    }
    const sockaddr* address() const { return reinterpret_cast<const sockaddr*>(&address_); }
    socklen_t length() const { return socklen_t(offsetof(sockaddr_un, sun_path) + end_ + 1); }
    const char* path() const { return address_.sun_path; }
    bool fits() const { return end_ < sizeof address_.sun_path; }

private:
    explicit File(u16 node)
    {
        const std::string& path = folder();
        address_.sun_family = AF_UNIX;
        end_ = std::min(path.size(), sizeof address_.sun_path - 1);
        memcpy(address_.sun_path, path.data(), end_);
        add('/');
        for (int shift = 12; shift >= 0; shift -= 4)
            add(digit(node >> shift));
        add('.');
    }
    static char digit(int value) { return "0123456789abcdef"[value & 15]; }
    void add(char c)
    {
        if (end_ < sizeof address_.sun_path - 1)
            address_.sun_path[end_++] = c;
        else
            end_ = sizeof address_.sun_path;
    }

    sockaddr_un address_{};
    size_t end_;
};

bool isAbsent(int error)
{
    return error == ENOENT || error == ECONNREFUSED;
}

// -1 with errno ENOENT or ECONNREFUSED: nobody is there.
ssize_t sendToFile(i32 socket, const void* data, size_t length, i32 flags, const File& file)
{
    if (!file.fits())
        return fail(ENAMETOOLONG);
    const ssize_t sent = sendto(socket, data, length, flags | MSG_NOSIGNAL, file.address(), file.length());
    if (sent < 0 && (errno == EAGAIN || errno == ENOMEM))
        errno = ENOBUFS;
    return sent;
}

bool readAddress(const sockaddr* address, socklen_t length, u16& node, u16& cpid)
{
    u16 fields[3];
    if (!address || length < sizeof fields)
        return false;
    memcpy(fields, address, sizeof fields);
    node = fields[1] == 0 || fields[1] == SYSCOMNET_ORPHANS ? localNode.load() : fields[1];
    cpid = fields[2];
    return fields[0] == SYSCOMNET_FAMILY;
}

u16 bigEndian(const u8* bytes)
{
    return u16(bytes[0] << 8 | bytes[1]);
}

bool removeStale(const File& file)
{
    const int probe = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isStale =
        probe >= 0 && connect(probe, file.address(), file.length()) < 0 && errno == ECONNREFUSED;
    if (probe >= 0)
        close(probe);
    return isStale && unlink(file.path()) == 0;
}

} // namespace

// Sockets of the own node follow its id.
void SysComNetSetLocalNode(u16 nodeId)
{
    const u16 before = localNode.exchange(nodeId);
    if (before == nodeId || !before || !nodeId)
        return;
    std::lock_guard held(ownLock);
    for (const u16 cpid : ownCpids) {
        const File file(nodeId, cpid);
        removeStale(file);
        renameat2(AT_FDCWD, File(before, cpid).path(), AT_FDCWD, file.path(), RENAME_NOREPLACE);
    }
}

i32 SysComNetSocket(i32 type)
{
    const i32 result = socket(AF_UNIX, type, 0);
    if (result < 0)
        return result;
    // Room for some of the largest messages on their way, and a short wait for a receiver that is slow.
    if (setsockopt(result, SOL_SOCKET, SO_SNDBUFFORCE, &sendBuffer, sizeof sendBuffer))
        setsockopt(result, SOL_SOCKET, SO_SNDBUF, &sendBuffer, sizeof sendBuffer);
    constexpr timeval patience{0, 10000};
    setsockopt(result, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    return result;
}

i32 SysComNetBind(i32 socket, const sockaddr* address, socklen_t length)
{
    u16 node, cpid;
    if (!readAddress(address, length, node, cpid))
        return fail(EINVAL);
    const File file(node, cpid);
    if (!file.fits())
        return fail(ENAMETOOLONG);
    if (mkdir(folder().c_str(), 0770) && errno != EEXIST)
        return -1;
    if (bind(socket, file.address(), file.length())) {
        if (errno != EADDRINUSE || !removeStale(file))
            return fail(errno == ECONNREFUSED ? EADDRINUSE : errno);
        if (bind(socket, file.address(), file.length()))
            return -1;
    }
    if (node == localNode) {
        std::lock_guard held(ownLock);
        ownCpids.insert(cpid);
    }
    return 0;
}

i32 SysComNetGetSockName(i32 socket, sockaddr* address, socklen_t* length)
{
    sockaddr_un bound{};
    socklen_t size = sizeof bound;
    if (!address || !length)
        return fail(EFAULT);
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&bound), &size))
        return -1;
    SSysComNetAddress result{SYSCOMNET_FAMILY, 0, 0, {}};
    const char* name = strrchr(bound.sun_path, '/');
    unsigned node, cpid;
    if (name && sscanf(name, "/%4x.%4x", &node, &cpid) == 2) {
        result.nodeId = u16(node);
        result.cpid = u16(cpid);
    }
    memcpy(address, &result, std::min<size_t>(*length, sizeof result));
    *length = sizeof result;
    return 0;
}

// The two header options are always on: nothing here adds or removes a header.
i32 SysComNetSetSockOpt(i32 socket, i32 level, i32 name, const void* value, socklen_t length)
{
    if (level != SYSCOMNET_FAMILY)
        return setsockopt(socket, level, name, value, length);
    if (name != SYSCOMNET_RECV_FULLHDR && name != SYSCOMNET_SEND_FULLHDR)
        return fail(ENOPROTOOPT);
    return value && length >= sizeof(int) ? 0 : fail(EINVAL);
}

i32 SysComNetGetSockOpt(i32 socket, i32 level, i32 name, void* value, socklen_t* length)
{
    if (level != SYSCOMNET_FAMILY)
        return getsockopt(socket, level, name, value, length);
    if (name != SYSCOMNET_STATS)
        return fail(ENOPROTOOPT);
    if (!value || !length || *length < sizeof(SSysComNetStats))
        return fail(EINVAL);
    SSysComNetStats stats{};
    int queued = 0;
    socklen_t size = sizeof(u32);
    if (ioctl(socket, FIONREAD, &queued) ||
        getsockopt(socket, SOL_SOCKET, SO_RCVBUF, &stats.receiveBuffer, &size) ||
        getsockopt(socket, SOL_SOCKET, SO_SNDBUF, &stats.sendBuffer, &size))
        return -1;
    stats.queuedBytes = u32(queued);
    memcpy(value, &stats, sizeof stats);
    *length = sizeof stats;
    return 0;
}

ssize_t SysComNetSend(i32 socket, const void* data, size_t length, i32 flags)
{
    if (!data || length < headerSize)
        return fail(EINVAL);
    const u8* header = static_cast<const u8*>(data);
    const u16 node = bigEndian(header + 4);
    for (const u16 cpid : {bigEndian(header + 6), u16(SYSCOMNET_ANY), u16(SYSCOMNET_ORPHANS)}) {
        const File file(node, cpid);
        // Where there seldom is a file, a look costs less than a send in vain, which copies the data first.
        if (cpid != SYSCOMNET_ORPHANS && access(file.path(), F_OK))
            continue;
        const ssize_t sent = sendToFile(socket, data, length, flags, file);
        if (sent >= 0 || !isAbsent(errno))
            return sent;
    }
    const ssize_t sent = sendToFile(socket, data, length, flags, File::gatewayOf(localNode));
    return sent < 0 && isAbsent(errno) ? fail(EHOSTUNREACH) : sent;
}

ssize_t SysComNetSendTo(i32 socket, const void* data, size_t length, i32 flags, const sockaddr* address,
                        socklen_t addressLength)
{
    u16 node, cpid;
    if (!readAddress(address, addressLength, node, cpid))
        return fail(EINVAL);
    const ssize_t sent = sendToFile(socket, data, length, flags, File(node, cpid));
    return sent < 0 && isAbsent(errno) ? fail(EHOSTUNREACH) : sent;
}
