/*
 * Wraps the socket calls so that arguments are checked first, results are printed and callers get
 * a status instead of errno. Success is 0, so a status used as a condition means failure. The
 * setter and getter objects serve any numeric option from its description, while the buffer
 * functions share checkBuffer() and optionName2string(). setBuffSizeMaxAllowed() builds on
 * getBuffSize() and setBuffSize().
 */
#include "SocketOptions.h"
#include "Print.h"
#include <cerrno>
#include <fcntl.h>
#include <sys/resource.h>

namespace AaSysComGw::Common {

namespace {

// Shared by the functions that set a buffer. The caller passes its own name, so that the print
// about a bad option shows where it came from.
ESocketOptionStatus checkBuffer(const char* function, int sd, int optionName, int size)
{
    if (!SocketOptions::isSocketValid(sd))
        return ESocketOptionStatus_InvalidSocket;
    if (!SocketOptions::isSizeValid(size))
        return ESocketOptionStatus_InvalidSize;
    // An empty name means that this is no buffer option. Without this test, the size could be
    // written into an unrelated SOL_SOCKET option.
    if (*SocketOptions::optionName2string(optionName))
        return ESocketOptionStatus_Success;
    print.wrn("%s(): Invalid socket option, sd=%d, optionName=%d, size=%d.", function, sd, optionName, size);
    return ESocketOptionStatus_OptionError;
}

} // namespace

ESocketOptionStatus SocketOptionSetter::operator()(int sd, unsigned value) const
{
    if (!SocketOptions::isSocketValid(sd))
        return ESocketOptionStatus_InvalidSocket;
    if (setsockopt(sd, option.level, option.name, &value, sizeof value) != 0) {
        print.wrn("%s(): Failed to set %s, sd=%d, %s=%u, errno=%d (%s).", function, option.text, sd,
                  option.valueText, value, errno, strerror(errno));
        return ESocketOptionStatus_SetFailed;
    }
    print.in(function).dbg("Successfully set %s, sd=%d, %s=%u.", option.text, sd, option.valueText, value);
    return ESocketOptionStatus_Success;
}

// The caller should initialise value, since a failed TCP query prints it. The template overload
// does so by passing a copy of its own value.
ESocketOptionStatus SocketOptionGetter::operator()(int sd, unsigned& value) const
{
    if (!SocketOptions::isSocketValid(sd))
        return ESocketOptionStatus_InvalidSocket;
    // Changes only the wording of the prints, not the query.
    const bool isTcp = option.level == IPPROTO_TCP;
    socklen_t length = sizeof value;
    if (getsockopt(sd, option.level, option.name, &value, &length) != 0) {
        if (isTcp)
            print.wrn("%s(): Failed to get %s, sd=%d, %s=%u, errno=%d (%s).", function, option.text, sd,
                      option.valueText, value, errno, strerror(errno));
        else
            print.wrn("%s(): Failed to get %s, sd=%d, errno=%d (%s).", function, option.text, sd, errno,
                      strerror(errno));
        return ESocketOptionStatus_GetFailed;
    }
    print.in(function).dbg("Successfully %s %s, sd=%d, %s=%u.", isTcp ? "get" : "got", option.text, sd,
                           option.valueText, value);
    return ESocketOptionStatus_Success;
}

size_t mostConnections()
{
    constexpr rlim_t most = 1024;
    // Presets the soft limit, so that a failed getrlimit() still gives a defined result: 1024 / 4
    // = 256.
    rlimit descriptors{most};
    getrlimit(RLIMIT_NOFILE, &descriptors);
    // Takes a quarter of the descriptors, but no more than 1024: a limit of 2048 gives 512, and
    // 65536 gives 1024 instead of 16384.
    return std::min(most, descriptors.rlim_cur / 4);
}

// Looks only at the number. A closed descriptor passes, and the system call that follows reports
// it.
bool SocketOptions::isSocketValid(int sd)
{
    if (sd < firstSocket)
        print.wrn("%s(): Invalid socket descriptor %d passed.", __func__, sd);
    return sd >= firstSocket;
}

bool SocketOptions::isSizeValid(int size)
{
    // The bound itself is allowed: 65408 passes, 65407 does not.
    if (size < leastBuffSize)
        print.wrn("%s(): Invalid size %d passed. No less than %u.", __func__, size, unsigned(leastBuffSize));
    return size >= leastBuffSize;
}

// Also serves as the test for a buffer option, so a new case here makes the buffer functions
// accept that option.
const char* SocketOptions::optionName2string(int optionName)
{
    switch (optionName) {
    case SO_SNDBUF:
        return "sender";
    case SO_RCVBUF:
        return "receiver";
    case SO_SNDBUFFORCE:
        return "sender (force)";
    case SO_RCVBUFFORCE:
        return "receiver (force)";
    default:
        return "";
    }
}

ESocketOptionStatus SocketOptions::setNonBlocking(int sd)
{
    if (!isSocketValid(sd))
        return ESocketOptionStatus_InvalidSocket;
    // F_SETFL replaces the status flags as a whole, so the present ones are read first and kept.
    const int flags = fcntl(sd, F_GETFL);
    if (flags < 0) {
        print.wrn("%s(): Getting %d socket flags failed, errno=%d (%s).", __func__, sd, errno,
                  strerror(errno));
        return ESocketOptionStatus_OptionError;
    }
    if (fcntl(sd, F_SETFL, flags | O_NONBLOCK) != 0) {
        print.wrn("%s(): Failed to set %d socket as non-blocking, errno=%d (%s), flags=%d.", __func__, sd,
                  errno, strerror(errno), flags);
        return ESocketOptionStatus_OptionError;
    }
    print.in(__func__).dbg("Successfully set socket %d as non-blocking.", sd);
    return ESocketOptionStatus_Success;
}

ESocketOptionStatus SocketOptions::setBuffSize(int sd, int optionName, int size)
{
    if (const ESocketOptionStatus status = checkBuffer(__func__, sd, optionName, size))
        return status;
    const char* name = optionName2string(optionName);
    // For the plain options Linux silently cuts the size to the system's maximum, so success does
    // not prove that all of it was granted. The FORCE options may exceed this maximum but need
    // CAP_NET_ADMIN.
    if (setsockopt(sd, SOL_SOCKET, optionName, &size, sizeof size) != 0) {
        print.wrn("%s(): Failed to set %s buffer size, sd=%d, size=%d, errno=%d (%s).", __func__, name, sd,
                  size, errno, strerror(errno));
        return ESocketOptionStatus_SetFailed;
    }
    print.in(__func__).dbg("Successfully set %s buffer size, sd=%d, size=%d.", name, sd, size);
    return ESocketOptionStatus_Success;
}

ESocketOptionStatus SocketOptions::getBuffSize(int sd, int& size, int optionName, bool kernel)
{
    if (!isSocketValid(sd))
        return ESocketOptionStatus_InvalidSocket;
    const char* name = optionName2string(optionName);
    if (!*name) {
        print.wrn("%s(): Invalid socket option, sd=%d, optionName=%d.", __func__, sd, optionName);
        return ESocketOptionStatus_OptionError;
    }
    const char* suffix = kernel ? " (kernel)" : "";
    socklen_t length = sizeof size;
    if (getsockopt(sd, SOL_SOCKET, optionName, &size, &length) != 0) {
        print.wrn("%s(): Failed to get %s buffer size%s, sd=%d, errno=%d (%s).", __func__, name, suffix, sd,
                  errno, strerror(errno));
        return ESocketOptionStatus_GetFailed;
    }
    // Undoes the kernel's doubling: after setting 100000 the kernel reports 200000, and the caller
    // gets 100000 again.
    if (!kernel)
        size /= 2;
    print.in(__func__).dbg("Successfully got %s buffer size%s, sd=%d, size=%d.", name, suffix, sd, size);
    return ESocketOptionStatus_Success;
}

ESocketOptionStatus SocketOptions::setBuffSizeMaxAllowed(int sd, int optionName, int size)
{
    constexpr int step = 1024;
    if (const ESocketOptionStatus status = checkBuffer(__func__, sd, optionName, size))
        return status;
    const char* name = optionName2string(optionName);
    // The FORCE options can only be set, so the present size is read through the plain option of
    // the same direction.
    const bool sends = optionName == SO_SNDBUF || optionName == SO_SNDBUFFORCE;
    int current = 0;
    // Asks for the halved size, because current is compared with sizes in the unit that
    // setBuffSize() takes.
    if (const ESocketOptionStatus status = getBuffSize(sd, current, sends ? SO_SNDBUF : SO_RCVBUF, false))
        return status;
    // An equal size is refused as well, with InvalidSize, and the socket stays as it is.
    if (current >= size) {
        print.wrn("%s(): Attempt to set lower %s buffer was stopped, sd=%d, from=%d, to=%d.", __func__, name,
                  sd, current, size);
        return ESocketOptionStatus_InvalidSize;
    }
    // Goes down in steps of 1024 until a size is accepted. With current = 100000 and size = 102500
    // it tries 102500, 101476 and 100452.
    for (int next = size, tries = 1;; ++tries) {
        const ESocketOptionStatus status = setBuffSize(sd, optionName, next);
        if (!status) {
            print.in(__func__).dbg(
                "Successfully set %s buffer size, sd=%d, from=%d, to=%d, requested=%d, tries=%d.", name, sd,
                current, next, size, tries);
            return status;
        }
        // The next size would be 99428, below the current 100000, so the loop ends with the status
        // of the last try. This also guarantees that the loop ends and never shrinks the buffer.
        if ((next -= step) <= current) {
            print.in(__func__).wrn(
                "Failed to set %s buffer size, sd=%d, from=%d, to=%d, requested=%d, tries=%d.", name, sd,
                current, next, size, tries);
            return status;
        }
    }
}

} // namespace AaSysComGw::Common
