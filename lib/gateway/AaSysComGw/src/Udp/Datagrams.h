// Socket functions for UDP and UDPCP.
#pragma once
#include "AaBase.h"
#include <memory>
#include <optional>
#include <span>
#include <sys/socket.h>

namespace AaSysComGw {

// Sets SO_RCVBUF or SO_SNDBUF, lowering a refused size by steps. False: size has fallen below least.
inline bool setLargestBuffer(int socket, int option, int& size, int step, int least)
{
    while (setsockopt(socket, SOL_SOCKET, option, &size, sizeof size) != 0)
        if ((size -= step) < least)
            return false;
    return true;
}

// Reads several datagrams with one call.
class DatagramReader {
public:
    struct Datagram {
        std::span<u8> data() { return {bytes, size}; }

        sockaddr_storage sender;
        size_t size;
        u8 bytes[UINT16_MAX];
    };

    // Returns some of the waiting datagrams, valid until the next call, or nothing and errno.
    std::optional<std::span<Datagram>> read(int socket)
    {
        iovec places[batch];
        mmsghdr headers[batch];
        for (u32 i = 0; i < batch; ++i) {
            places[i] = {datagrams_[i].bytes, sizeof Datagram::bytes};
            headers[i] = {};
            headers[i].msg_hdr.msg_name = &datagrams_[i].sender;
            headers[i].msg_hdr.msg_namelen = sizeof Datagram::sender;
            headers[i].msg_hdr.msg_iov = &places[i];
            headers[i].msg_hdr.msg_iovlen = 1;
        }
        const int count = recvmmsg(socket, headers, batch, MSG_DONTWAIT, nullptr);
        if (count < 0 && errno != EAGAIN && errno != EINTR)
            return std::nullopt;
        for (int i = 0; i < count; ++i)
            datagrams_[i].size = headers[i].msg_len;
        return std::span(datagrams_.get(), size_t(std::max(count, 0)));
    }

private:
    static constexpr u32 batch = 8; // then the thread does its other work

    const std::unique_ptr<Datagram[]> datagrams_ = std::make_unique_for_overwrite<Datagram[]>(batch);
};

} // namespace AaSysComGw
