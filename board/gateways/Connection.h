// A child with a socket of its own that loses nothing: while the node has no room the socket is not read, and
// while the peer has none its messages wait here and the node's senders are told so (isFull).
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
    // Each of these answers false when the connection is over.
    virtual bool receive() = 0;                      // into room(), then filled_ is raised
    virtual bool cut(Bytes input, size_t& size) = 0; // the first unit's size; 0: not yet whole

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
