// A child with its own socket. It loses no messages: the socket is not read while the node has no room. While
// the peer has none, its messages are queued here, and isFull() makes the node's senders wait.
#pragma once
#include "Gateway.h"
#include <deque>
#include <optional>
#include <vector>

namespace pexo {

class Connection : public Child {
public:
    using Child::Child;

    void adopt(int socket) { socket_ = socket; }
    void onReady(u32 events) override;
    bool isFull() const override { return isFull_; }

protected:
    // Both return false when the connection has ended.
    virtual bool receive() = 0;                      // reads into room() and increases filled_
    virtual bool cut(Bytes input, size_t& size) = 0; // size of the first message; 0: it is incomplete

    std::span<u8> room() { return std::span(input_).subspan(filled_); }

    size_t filled_ = 0;
    bool isStalled_ = false; // the node has no room for its input

private:
    void onFirstRoute() override;
    void transmit(Bytes data) override;
    std::optional<size_t> write(Bytes data);
    bool flush();
    bool deliverInput();
    void goOn(bool isAlive);

    std::vector<u8> input_;
    std::deque<std::vector<u8>> output_;
    size_t waiting_ = 0; // bytes of output_
    bool isFull_ = false, isBroken_ = false;
};

} // namespace pexo
