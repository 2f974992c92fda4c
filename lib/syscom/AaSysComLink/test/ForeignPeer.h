// A node with other software. It uses plain datagrams and the socket files of the station's network.
#pragma once
#include "AaSysComMsg.h"
#include <cstdlib>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <vector>

class ForeignPeer {
public:
    explicit ForeignPeer(const std::string& address)
        : socket_(::socket(AF_UNIX, SOCK_DGRAM, 0)), own_(file(address)),
          isBound_(bind(socket_, reinterpret_cast<const sockaddr*>(&own_), sizeof own_) == 0)
    {
    }
    ~ForeignPeer()
    {
        close(socket_);
        unlink(own_.sun_path);
    }
    ForeignPeer(const ForeignPeer&) = delete;
    ForeignPeer& operator=(const ForeignPeer&) = delete;

    bool isBound() const { return isBound_; }
    std::vector<u8> receive(u32 timeoutMs = 5000) const
    {
        setTimeout(SO_RCVTIMEO, timeoutMs);
        std::vector<u8> bytes(70000);
        bytes.resize(size_t(std::max<ssize_t>(recv(socket_, bytes.data(), bytes.size(), 0), 0)));
        return bytes;
    }
    bool send(const std::string& address, const std::vector<u8>& bytes, u32 timeoutMs = 5000) const
    {
        setTimeout(SO_SNDTIMEO, timeoutMs);
        const sockaddr_un to = file(address);
        return sendto(socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to),
                      sizeof to) == ssize_t(bytes.size());
    }
    static std::vector<u8> message(u16 id, u32 receiver, u32 sender, const std::vector<u8>& payload = {})
    {
        std::vector<u8> bytes(aaSysComHeaderSize + payload.size());
        aaMsg::fill(bytes.data(), id, u32(payload.size()), receiver, sender);
        std::copy(payload.begin(), payload.end(), bytes.begin() + aaSysComHeaderSize);
        return bytes;
    }

private:
    void setTimeout(int option, u32 ms) const
    {
        const timeval time{ms / 1000, ms % 1000 * 1000};
        setsockopt(socket_, SOL_SOCKET, option, &time, sizeof time);
    }
    static sockaddr_un file(const std::string& address)
    {
        sockaddr_un result{};
        result.sun_family = AF_UNIX;
        (std::string(getenv("QOX_SYSCOM_NET")) + "/" + address)
            .copy(result.sun_path, sizeof result.sun_path - 1);
        return result;
    }

    const int socket_;
    const sockaddr_un own_;
    const bool isBound_;
};
