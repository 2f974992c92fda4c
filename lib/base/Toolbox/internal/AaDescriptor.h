// The owner of a file descriptor: it is closed on every way out of the scope, also when the thread ends.
//
//     AaDescriptor file(open(path, O_RDONLY | O_CLOEXEC));
//     if (!file) return errno;
#pragma once
#include "AaClock.h"
#include "AaGuards.h"
#include <algorithm>
#include <poll.h>
#include <string_view>
#include <unistd.h>

class AaDescriptor {
public:
    AaDescriptor() = default;
    explicit AaDescriptor(int descriptor) : descriptor_(descriptor) {}
    AaDescriptor(AaDescriptor&& other) noexcept : descriptor_(other.release()) {}
    AaDescriptor& operator=(AaDescriptor&& other) noexcept
    {
        reset(other.release());
        return *this;
    }
    ~AaDescriptor() { reset(); }

    explicit operator bool() const { return descriptor_ >= 0; }
    int get() const { return descriptor_; }
    int release() { return std::exchange(descriptor_, -1); }

    // For a file that was written: false when the close failed, and errno tells why.
    bool close()
    {
        const AaCancelGuard cancel;
        return descriptor_ < 0 || ::close(release()) == 0;
    }
    // Leaves errno as it is.
    void reset(int descriptor = -1)
    {
        if (descriptor_ >= 0) {
            const int before = errno;
            close();
            errno = before;
        }
        descriptor_ = descriptor;
    }

private:
    int descriptor_ = -1;
};

// As poll, through signals, which do not make the wait longer.
inline int aaPoll(pollfd* polled, nfds_t count, int milliseconds)
{
    const u64 begun = aaNow();
    for (int left = milliseconds;;) {
        const int ready = poll(polled, count, left);
        if (ready >= 0 || errno != EINTR)
            return ready;
        if (milliseconds > 0)
            left = milliseconds - int(std::min(u64(milliseconds), (aaNow() - begun) / aaMillisecond));
    }
}

// Writes all of it, through signals and short writes. False when that failed, and errno tells why.
inline bool aaWriteAll(int descriptor, const void* data, size_t size)
{
    for (auto* next = static_cast<const char*>(data); size;) {
        const ssize_t written = write(descriptor, next, size);
        if (written < 0 && errno != EINTR)
            return false;
        if (written > 0)
            next += written, size -= size_t(written);
    }
    return true;
}
inline bool aaWriteAll(int descriptor, std::string_view text)
{
    return aaWriteAll(descriptor, text.data(), text.size());
}
