/*
 * Holds the descriptor and the error check that the concrete sockets share. Derived classes create
 * a descriptor, hand it to adopt() and pass the results of their own calls through checked().
 */
#pragma once
#include "SocketExceptions.h"
#include "SocketInterface.h"
#include <cerrno>

namespace AaSysComLink {

// Owns one descriptor. Used by one thread at a time.
class BaseSocket : public SocketInterface {
public:
    // There is no descriptor until create() or setHandle().
    explicit BaseSocket(SocketMode mode) : mode_(mode) {}
    // Takes over an open descriptor and closes it in the end. The mode matters only for a later
    // create().
    explicit BaseSocket(i32 handle) : handle_(handle), mode_(SocketMode::Blocking) {}
    ~BaseSocket() override { BaseSocket::close(); }
    // A copy would close the same descriptor a second time.
    BaseSocket(const BaseSocket&) = delete;
    BaseSocket& operator=(const BaseSocket&) = delete;

    i32 create() override;
    i32 create(i32 domain, i32 type);
    void close() override;
    i32 listen() const override;
    i64 send(const void* buffer, u64 length, i32 flags = 0) const override;
    i64 receive(void* buffer, u64 length, i32 flags) const override;
    i32 connect(const char* path) const override;
    i32 getHandle() const override { return handle_; }
    // Unlike adopt(), this does not close the descriptor held before.
    void setHandle(i32 handle) override { handle_ = handle; }
    i32 shutdown() const override;
    i32 setsockopt(i32 level, i32 name, const void* value, u32 length) const override;
    i32 getsockopt(i32 level, i32 name, void* value, u32* length) const override;

protected:
    [[noreturn]] static void notSupported();
    i32 typeWithMode(i32 type) const;
    // Takes ownership of a new descriptor, or throws if it is -1.
    i32 adopt(i32 handle);
    template <class Exception, class Result>
    Result checked(Result result) const
    {
        // Must directly follow the system call, as any call in between may change errno.
        if (result == -1)
            throw Exception(errno, handle_);
        return result;
    }

private:
    i32 handle_ = -1;
    const SocketMode mode_;
    const i32 backlog_ = 1;
};

} // namespace AaSysComLink
