// Owns a file descriptor and closes it at the end of the scope, also when the thread is cancelled.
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

    // Closes a file that was written. Returns false, with the reason in errno, if that fails.
    bool close()
    {
        const AaCancelGuard cancel;
        return descriptor_ < 0 || ::close(release()) == 0;
    }
    // Keeps errno.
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

// Like poll, but goes on after signals, without waiting longer in total.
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

// Writes all of the data, also after signals and short writes. Returns false, with the reason in errno, on
// failure.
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
