#include "Connection.h"
#include "Carrier.h"
#include <cerrno>
#include <cstring>
#include <sys/epoll.h>

namespace pexo {

void Connection::onFirstRoute()
{
    input_.resize(2 * longestMessage);
    carrier_.callAgain(*this);
}

void Connection::onReady(u32 events)
{
    if (!hasHadRoute)
        return;
    isBroken_ = isBroken_ || !flush();
    // Data that the peer sent before it closed the connection is still delivered.
    bool isAlive = !isStalled_ || deliverInput();
    if (isAlive && !isStalled_) {
        const size_t before = filled_;
        isAlive = receive() && (filled_ != before || !isBroken_) && deliverInput();
    }
    goOn(isAlive);
}

void Connection::transmit(Bytes data)
{
    if (data.empty()) // neither TCP nor SCTP can send an empty message
        return;
    const std::optional<size_t> written = isBroken_ ? std::nullopt : output_.empty() ? write(data) : 0;
    ++(written ? sent_ : dropped_);
    if (written == data.size())
        return;
    if (written) {
        output_.emplace_back(data.begin() + ssize_t(*written), data.end());
        waiting_ += output_.back().size();
    }
    isBroken_ = !written;
    goOn(true);
}

std::optional<size_t> Connection::write(Bytes data)
{
    const ssize_t written = ::send(socket_, data.data(), data.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (written >= 0)
        return size_t(written);
    return errno == EAGAIN || errno == ENOBUFS || errno == ENOMEM ? std::optional<size_t>(0) : std::nullopt;
}

bool Connection::flush()
{
    for (; !output_.empty(); output_.pop_front()) {
        std::vector<u8>& first = output_.front();
        const std::optional<size_t> written = write(first);
        if (!written)
            return false;
        waiting_ -= *written;
        first.erase(first.begin(), first.begin() + ssize_t(*written));
        if (!first.empty())
            break;
    }
    return true;
}

bool Connection::deliverInput()
{
    Bytes left(input_.data(), filled_);
    isStalled_ = false;
    for (size_t size = 0; !left.empty(); left = left.subspan(size)) {
        if (!cut(left, size))
            return false;
        isStalled_ = size && !deliver(left.first(size));
        if (!size || isStalled_)
            break;
    }
    memmove(input_.data(), left.data(), left.size());
    filled_ = left.size();
    return true;
}

void Connection::goOn(bool isAlive)
{
    constexpr size_t mostWaiting = 1 << 20;
    const u32 events = (isStalled_ ? 0 : u32(EPOLLIN)) | (output_.empty() || isBroken_ ? 0 : u32(EPOLLOUT));
    if (!isAlive || !watch(events))
        return carrier_.lost(*this);
    if (isStalled_ || isBroken_)
        carrier_.callAgain(*this);
    if (const bool isFull = waiting_ > (isFull_ ? mostWaiting / 2 : mostWaiting); isFull != isFull_) {
        isFull_ = isFull;
        carrier_.updateReach();
    }
}

} // namespace pexo
