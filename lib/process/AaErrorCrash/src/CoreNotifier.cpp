// The local socket on which the crash handler script reports cores. A record consists of a u16 message id,
// two unused bytes and the core dump information, all in host order.
#include "CrashFiles.h"
#include "AaDescriptor.h"
#include "AaErrorPrint.h"
#include "AaMessage.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <utility>

namespace {

struct Record {
    u16 id;
    u16 unused;
    SAaErrorCoreDumpInfo info;
};
static_assert(sizeof(Record) == 536);

constexpr u32 retrySeconds = 2;

bool trusted(int connection)
{
    ucred peer{};
    socklen_t length = sizeof peer;
    return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0 &&
           (peer.uid == 0 || peer.uid == getuid());
}

// Reads a whole record, which a stream may deliver in pieces.
bool readRecord(int connection, Record& record)
{
    return recv(connection, &record, sizeof record, MSG_WAITALL) == sizeof record;
}

bool forward(Record& record)
{
    static constexpr u16 known[] = {AAERROR_CORE_DUMP_STARTED_IND_MSG, AAERROR_CORE_DUMP_COMPLETED_IND_MSG,
                                    AAERROR_DIAGN_LOG_DETECTED_IND_MSG};
    if (std::ranges::find(known, record.id) == std::end(known))
        return true;
    record.info.name[sizeof record.info.name - 1] = 0;
    record.info.path[sizeof record.info.path - 1] = 0;
    const bool sent = AaMessage::with(record.id, record.info, aaErrorAddress).send(aaErrorAddress);
    if (!sent)
        print.err("%s(): Failed create message", "AaErrorCoreNotifierListener");
    return sent;
}

void serve(int connection)
{
    timeval patience{5, 0}; // a silent client must not block the others
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    Record record;
    while (trusted(connection) && readRecord(connection, record) && forward(record)) {
    }
}

u32 AaErrorCoreNotifierListener(void*)
{
    const AaDescriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!listener) {
        print.err("%s(): Socket error, errno: %d, %s", __func__, errno, strerrordesc_np(errno));
        return 1;
    }
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // An abstract address. The NULs in the rest of the field are part of the name.
    std::strcpy(address.sun_path + 1, "core_notifier_aaerror");
    // Try until the address is free: another daemon or program of the machine may use it.
    for (bool isTold = false;
         bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0;
         sleep(retrySeconds)) {
        const int error = errno;
        if (!std::exchange(isTold, true))
            print.err("%s(): Bind error, errno: %d, %s", __func__, error, strerrordesc_np(error));
        if (error != EADDRINUSE)
            return 1;
    }
    if (listen(listener.get(), 128) != 0) {
        print.err("%s(): Listen error, errno: %d, %s", __func__, errno, strerrordesc_np(errno));
        return 1;
    }
    for (;;) {
        const AaDescriptor connection(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (connection) {
            serve(connection.get());
            continue;
        }
        if (errno == EINTR)
            continue;
        print.err("%s(): Accept error - Core Notifier tried send a message, errno: %d, %s", __func__, errno,
                  strerrordesc_np(errno));
        usleep(100000); // out of descriptors, for example
    }
}

} // namespace

u32 AaErrorCoreNotifierListenerStart()
{
    TAaProEuId euId = 0;
    // The EU needs a queue, because it sends messages.
    u32 result = AaSysComEuCreateAndStart(&euId, "AaErrorCoreNotifierListener", AaErrorCoreNotifierListener,
                                          2048, 8, nullptr, 0);
    if (result == 0)
        return 0;
    print.err("%s(), AaProEuCreateAndStart failed, aaProRetVal=%d", __func__, result);
    return 1;
}
