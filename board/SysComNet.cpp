// A bound socket file outlives its process. Sending to it then fails with ECONNREFUSED, and the next bind
// replaces it.
//
// A node with gateways has more files: the socket "%04x.gw" (the outbox), which receives messages for the
// gateways; "%04x.reach", one byte for each node id, which all senders map, so that sending fails at once if
// there is no route; and the tables as text.
#include "SysComNet.h"
#include "AaOwnName.h"
#include "PexoState.h"
#include "gateways/Network.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <set>
#include <string>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

using namespace pexo;

namespace {

// Carries SysCom messages as datagrams between Unix sockets whose file names hold node id and
// CPID. SysComNetSend tries the receiver's socket files first and turns to the outbox of the
// gateways only if nobody listens there, while SysComNetSendTo uses just the address it is given.
// The process with the gateways calls openOutbox first, which binds the outbox and maps the reach
// table; publishReach relies on that mapping. Helpers report an absent receiver as ENOENT or
// ECONNREFUSED, and the two send functions turn both into EHOSTUNREACH.
constexpr char outboxFile[] = "gw", reachFile[] = "reach";
// The receiver's node id lies here and its CPID two bytes later, both big-endian.
constexpr size_t receiverAt = 4;
constexpr int patienceMs = 10;
// The largest possible size: a receiver's unread messages fill only its own queue, never the sender's buffer,
// which would cut the sender off from all other receivers.
constexpr int sendBuffer = INT_MAX / 2;

// While it is 0, SysComNetSetLocalNode has no earlier name from which to rename files.
std::atomic<u16> localNode{0};
std::mutex ownLock;                           // guards ownCpids
std::set<u16>& ownCpids = *new std::set<u16>; // bound by this process on this node
std::atomic<bool> hasGateways{false};         // in this process
std::atomic<Reach*> mappedReach{nullptr};

i32 fail(int error)
{
    errno = error;
    return -1;
}

// Stands for a folder that could not be taken. Sends into it find no file and so report an absent
// receiver, while bindFile fails with EPERM.
constexpr char refusedFolder[] = "/nonexistent";

// Returns the folder of this user's sockets. Creates it, because another user who had created it could read
// all messages.
std::string ownFolder()
{
    const std::string path = "/dev/shm/qox-syscom-" + std::to_string(getuid());
    const auto make = [&] { return mkdir(path.c_str(), 0770) == 0; };
    return aaTakeName(
               path.c_str(), [] { return true; }, make)
               ? path
               : refusedFolder;
}

const std::string& folder()
{
    // Never destroyed, because threads still send while the exit handlers run.
    static const std::string& path = *[] {
        // An empty variable counts as unset. The first call decides for the life of the process,
        // so later changes of the environment have no effect.
        const char* configured = getenv("QOX_SYSCOM_NET");
        return new std::string(configured && *configured ? configured : ownFolder());
    }();
    return path;
}

// The socket file of an address.
class File {
public:
    // Node 0x12 and CPID 0x345 give "0012.0345" in the folder.
    File(u16 node, u16 cpid) : File(node)
    {
        for (int shift = 12; shift >= 0; shift -= 4)
            add(digit(cpid >> shift));
    }
    File(u16 node, std::string_view name) : File(node)
    {
        for (const char c : name)
            add(c);
    }
    const sockaddr* address() const { return reinterpret_cast<const sockaddr*>(&address_); }
    socklen_t length() const { return socklen_t(offsetof(sockaddr_un, sun_path) + end_ + 1); }
    const char* path() const { return address_.sun_path; }
    // A path that is too long is cut and could name a wrong file, so sendToFile and bindFile ask
    // this before they use it.
    bool fits() const { return end_ < sizeof address_.sun_path; }

private:
    explicit File(u16 node)
    {
        const std::string& path = folder();
        address_.sun_family = AF_UNIX;
        // A folder that fills the array leaves no room for the slash, so the next add() marks the
        // path as too long.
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
        // The last byte is never written and stays 0, so the path is terminated even when cut.
        // Once end_ has the full size, later calls keep it there.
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
    // Other errors, such as ENOBUFS, mean that a receiver exists, so the senders then stop looking
    // for another one.
    return error == ENOENT || error == ECONNREFUSED;
}

// Returns -1 with errno ENOENT or ECONNREFUSED if no process listens.
ssize_t sendToFile(i32 socket, const void* data, size_t length, i32 flags, const File& file)
{
    if (!file.fits())
        return fail(ENAMETOOLONG);
    const ssize_t sent = sendto(socket, data, length, flags | MSG_NOSIGNAL, file.address(), file.length());
    // EAGAIN means that the receiver's queue stayed full. With one code for all shortages,
    // deliverToNode needs to test only ENOBUFS.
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
    // Node 0 and SYSCOMNET_ORPHANS both stand for this node. The outputs are set even if the
    // family is wrong, so they count only if the result is true.
    node = fields[1] == 0 || fields[1] == SYSCOMNET_ORPHANS ? localNode.load() : fields[1];
    cpid = fields[2];
    return fields[0] == SYSCOMNET_FAMILY;
}

// Returns 0 if a process listens there, otherwise errno.
int probe(const File& file)
{
    const int socket = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // Connecting a datagram socket sends nothing, so the listener notices nothing. errno is taken
    // before close() can change it.
    const int error = socket < 0 || connect(socket, file.address(), file.length()) < 0 ? errno : 0;
    if (socket >= 0)
        close(socket);
    return error;
}

bool removeStale(const File& file)
{
    // ECONNREFUSED means a file without a living socket. A socket in use and a missing file both
    // give false.
    return probe(file) == ECONNREFUSED && unlink(file.path()) == 0;
}

i32 bindFile(i32 socket, const File& file)
{
    if (!file.fits())
        return fail(ENAMETOOLONG);
    if (folder() == refusedFolder) {
        pexo::log(1, "/dev/shm/qox-syscom-" + std::to_string(getuid()) + " belongs to another user");
        return fail(EPERM);
    }
    if (mkdir(folder().c_str(), 0770) && errno != EEXIST)
        return -1;
    if (bind(socket, file.address(), file.length()) == 0)
        return 0;
    if (errno != EADDRINUSE)
        return -1;
    // bind() gives EADDRINUSE for a stale file as well as for a living socket. Only the stale one
    // is removed and bind() tried once more; otherwise errno is set again, because the probe
    // changed it.
    return removeStale(file) ? bind(socket, file.address(), file.length()) : fail(EADDRINUSE);
}

// Maps the file once, because it is never replaced. Returns NULL if the node has never had a gateway.
Reach* mapReach(bool create)
{
    if (Reach* known = mappedReach)
        return known;
    const int file = open(File(localNode, reachFile).path(),
                          O_RDWR | O_CLOEXEC | O_NOFOLLOW | (create ? O_CREAT : 0), 0660);
    if (file < 0)
        return nullptr;
    // posix_fallocate returns its error instead of setting errno, which openOutbox reports. A
    // sender accepts only the full size, because touching a mapped page beyond the end of the file
    // would raise SIGBUS.
    const bool isWhole =
        create ? (errno = posix_fallocate(file, 0, nodeIds)) == 0 : lseek(file, 0, SEEK_END) == nodeIds;
    void* place = isWhole ? mmap(nullptr, nodeIds, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
    close(file);
    Reach* none = nullptr;
    // Two threads may get here together. The first one's mapping stays for good, the other unmaps
    // its own and returns the first.
    if (place != MAP_FAILED && !mappedReach.compare_exchange_strong(none, static_cast<Reach*>(place)))
        munmap(place, nodeIds);
    return mappedReach;
}

// Sends to a socket of the node that the header names.
ssize_t sendToNode(i32 socket, const u8* message, size_t length, i32 flags)
{
    const u16 node = bigEndian(message + receiverAt);
    // The exact CPID comes first, then the socket for any CPID, then the one for orphans.
    for (const u16 cpid : {bigEndian(message + receiverAt + 2), u16(SYSCOMNET_ANY), u16(SYSCOMNET_ORPHANS)}) {
        const File file(node, cpid);
        // These files rarely exist. access() costs less than a failed send, which copies the data first.
        if (cpid == SYSCOMNET_EVENTS || (cpid != SYSCOMNET_ORPHANS && access(file.path(), F_OK)))
            continue;
        const ssize_t sent = sendToFile(socket, message, length, flags, file);
        // Only an absent receiver leads to the next file. A full queue ends the search, so its
        // message does not go to a catch-all socket.
        if (sent >= 0 || !isAbsent(errno))
            return sent;
    }
    return fail(ENOENT);
}

ssize_t sendToGateway(i32 socket, const u8* message, size_t length, i32 flags)
{
    Reach* table = mapReach(false);
    if (!table)
        return fail(ENOENT);
    // Other processes change this byte, so it is read anew in each round of the loop.
    const std::atomic_ref reach(table[bigEndian(message + receiverAt)]);
    // Sleeps at most 10 times for 1 ms while the route is full, and not at all with MSG_DONTWAIT.
    for (int waitedMs = 0; reach == Reach::Full; ++waitedMs) {
        // A killed gateway process leaves Full in the table for good. The probe tells this case,
        // which counts as no route, from a route that is merely busy.
        if (flags & MSG_DONTWAIT || waitedMs == patienceMs)
            return fail(isAbsent(probe(File(localNode, outboxFile))) ? ENOENT : ENOBUFS);
        usleep(1000);
    }
    return reach == Reach::None ? fail(ENOENT)
                                : sendToFile(socket, message, length, flags, File(localNode, outboxFile));
}

std::string socketTable()
{
    std::set<std::string> names;
    std::error_code error;
    for (std::filesystem::directory_iterator each(folder(), error), end; !error && each != end;
         each.increment(error)) {
        const std::string name = each->path().filename();
        unsigned node, cpid;
        // "0012.gw" and "0012.reach" yield only one number and drop out here, as do sockets whose
        // process has ended.
        if (sscanf(name.c_str(), "%4x.%4x", &node, &cpid) == 2 && node == localNode &&
            !probe(File(u16(node), u16(cpid))))
            names.insert(name);
    }
    std::string text;
    for (const std::string& name : names)
        text += name + '\n';
    return text;
}

bool writeWhole(int file, const std::string& text)
{
    // pwrite leaves the file offset at 0, so whoever gets the descriptor reads from the start.
    return pwrite(file, text.data(), text.size(), 0) == ssize_t(text.size());
}

} // namespace

int pexo::openOutbox()
{
    const int outbox = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // Binding comes first: if another process holds the outbox, it fails and that process's reach
    // table is not touched.
    if (outbox < 0 || bindFile(outbox, File(localNode, outboxFile)) || !mapReach(true)) {
        const int error = errno;
        if (outbox >= 0)
            close(outbox);
        return -error;
    }
    hasGateways = true;
    static constinit Reach none[nodeIds]{};
    publishReach(none); // clears the routes that a killed CE left
    return outbox;
}

void pexo::publishReach(std::span<const Reach, nodeIds> reach)
{
    Reach* table = mappedReach;
    // Stores only what differs. Entries change one by one, so a sender may see old and new ones
    // side by side.
    for (size_t node = 0; node < nodeIds; ++node)
        if (table[node] != reach[node])
            std::atomic_ref(table[node]).store(reach[node]);
}

void pexo::publishTable(const char* name, const std::string& text)
{
    const File fresh(localNode, "new");
    const int file = open(fresh.path(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0660);
    if (file < 0)
        return;
    // The rename swaps in the finished text, so a reader sees the old or the new table but no half
    // of one. After a failed write the old table stays. All tables go through the same "new" file,
    // so calls must not overlap.
    if (writeWhole(file, text))
        rename(fresh.path(), File(localNode, name).path());
    close(file);
}

bool pexo::deliverToNode(int socket, Bytes message)
{
    const bool isForHere = message.size() >= headerSize && bigEndian(&message[receiverAt]) == localNode;
    // The node's own admission refuses other messages, or its router forwards them.
    const ssize_t sent =
        isForHere ? sendToNode(socket, message.data(), message.size(), 0)
                  : sendToFile(socket, message.data(), message.size(), 0, File(localNode, SYSCOMNET_ORPHANS));
    // False means that the receiver is full and the message was not delivered. Other errors also
    // give true, so the caller cannot tell them from success.
    return sent >= 0 || errno != ENOBUFS;
}

i32 SysComNetOpenTable(const char* name)
{
    const std::string_view table = name ? name : "";
    // The name becomes part of a path, so only the known tables are let through. NULL counts as an
    // empty name and fails too.
    if (table != "syscom" && table != gatewayTable && table != routeTable)
        return fail(ENOENT);
    // The files of gateways whose process has ended are not shown. The caller then gets an empty
    // file in memory instead.
    if (table != "syscom" && !probe(File(localNode, outboxFile)))
        return open(File(localNode, table).path(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
    const int file = memfd_create(name, MFD_CLOEXEC);
    if (file >= 0 && table == "syscom")
        writeWhole(file, socketTable());
    return file;
}

// Renames this node's socket files when its id changes.
void SysComNetSetLocalNode(u16 nodeId)
{
    const u16 before = localNode.exchange(nodeId);
    // Without an old or a new id there is nothing to rename.
    if (before == nodeId || !before || !nodeId)
        return;
    std::lock_guard held(ownLock);
    for (const u16 cpid : ownCpids) {
        const File file(nodeId, cpid);
        // A stale file would block the rename, which does not replace anything. A living socket of
        // another process keeps its name.
        removeStale(file);
        renameat2(AT_FDCWD, File(before, cpid).path(), AT_FDCWD, file.path(), RENAME_NOREPLACE);
    }
    // These files belong to the gateways of this process, so here a leftover of the new id may be
    // replaced.
    if (hasGateways)
        for (const char* name : {outboxFile, reachFile, gatewayTable, routeTable})
            rename(File(before, name).path(), File(nodeId, name).path());
}

i32 SysComNetSocket(i32 type)
{
    const i32 result = socket(AF_UNIX, type, 0);
    if (result < 0)
        return result;
    // The timeout is a short wait for a slow receiver.
    if (setsockopt(result, SOL_SOCKET, SO_SNDBUFFORCE, &sendBuffer, sizeof sendBuffer))
        setsockopt(result, SOL_SOCKET, SO_SNDBUF, &sendBuffer, sizeof sendBuffer);
    // Gives 10 ms. When they run out, the send fails with EAGAIN, which sendToFile reports as
    // ENOBUFS.
    constexpr timeval patience{0, patienceMs * 1000};
    setsockopt(result, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    return result;
}

i32 SysComNetBind(i32 socket, const sockaddr* address, socklen_t length)
{
    u16 node, cpid;
    if (!readAddress(address, length, node, cpid))
        return fail(EINVAL);
    if (bindFile(socket, File(node, cpid)))
        return -1;
    // Sockets bound for another node id are not noted, so they keep their names when this node's
    // id changes.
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
    // The file name is read back: "/0012.0345" gives node 0x12 and CPID 0x345. An unbound socket
    // has no slash in its path and reports 0 for both.
    if (name && sscanf(name, "/%4x.%4x", &node, &cpid) == 2) {
        result.nodeId = u16(node);
        result.cpid = u16(cpid);
    }
    // Copies no more than the caller has room for, but *length then tells the full size, as with
    // getsockname.
    memcpy(address, &result, std::min<size_t>(*length, sizeof result));
    *length = sizeof result;
    return 0;
}

// Accepts both header options without effect: they are always on.
i32 SysComNetSetSockOpt(i32 socket, i32 level, i32 name, const void* value, socklen_t length)
{
    if (level != SYSCOMNET_FAMILY)
        return setsockopt(socket, level, name, value, length);
    if (name != SYSCOMNET_RECV_FULLHDR && name != SYSCOMNET_SEND_FULLHDR)
        return fail(ENOPROTOOPT);
    // The value itself is not looked at, only that it has the size of an int.
    return value && length >= sizeof(int) ? 0 : fail(EINVAL);
}

i32 SysComNetGetSockOpt(i32 socket, i32 level, i32 name, void* value, socklen_t* length)
{
    if (level != SYSCOMNET_FAMILY)
        return getsockopt(socket, level, name, value, length);
    if (name != SYSCOMNET_STATS)
        return fail(ENOPROTOOPT);
    // Unlike the socket name, the statistics are not cut: a buffer that is too small is refused.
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
    // A shorter message has no complete header from which to read the receiver.
    if (!data || length < headerSize)
        return fail(EINVAL);
    const u8* message = static_cast<const u8*>(data);
    ssize_t sent = sendToNode(socket, message, length, flags);
    // The gateways get the message only if no socket took it and none was full.
    if (sent < 0 && isAbsent(errno))
        sent = sendToGateway(socket, message, length, flags);
    return sent < 0 && isAbsent(errno) ? fail(EHOSTUNREACH) : sent;
}

ssize_t SysComNetSendTo(i32 socket, const void* data, size_t length, i32 flags, const sockaddr* address,
                        socklen_t addressLength)
{
    u16 node, cpid;
    if (!readAddress(address, addressLength, node, cpid))
        return fail(EINVAL);
    // The address alone decides. The header is not read, and neither the catch-all sockets nor the
    // gateways are tried.
    const ssize_t sent = sendToFile(socket, data, length, flags, File(node, cpid));
    return sent < 0 && isAbsent(errno) ? fail(EHOSTUNREACH) : sent;
}
