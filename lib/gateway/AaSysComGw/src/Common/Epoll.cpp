#include "Epoll.h"
#include "Print.h"
#include "SocketOptions.h"

namespace AaSysComGw::Common {

EEpollStatus Epoll::create()
{
    epoll_.reset(epoll_create1(EPOLL_CLOEXEC));
    if (!epoll_) {
        print.err("%s(): Failed to create epoll descriptor, errno=%d (%s)!", __func__, errno,
                  strerror(errno));
        return EEpollStatus_SystemError;
    }
    print.in(__func__).dbg("Epoll %d created.", epoll_.get());
    return EEpollStatus_Success;
}

EEpollStatus Epoll::check(const char* function, int sd) const
{
    if (epoll_.get() < firstSocket) {
        print.wrn("%s(): Epoll not created.", function);
        return EEpollStatus_NotCreated;
    }
    if (sd < firstSocket) {
        print.wrn("%s(): Socket invalid, sd=%d.", function, sd);
        return EEpollStatus_InvalidParam;
    }
    return EEpollStatus_Success;
}

bool Epoll::control(int operation, int sd, unsigned events)
{
    const auto stored = metaData_.find(sd);
    epoll_event event{events, {.ptr = stored == metaData_.end() ? nullptr : stored->second.get()}};
    return epoll_ctl(epoll_.get(), operation, sd, &event) == 0;
}

EEpollStatus Epoll::wait(epoll_event* events, unsigned short maxEvents, int& count, int timeoutMs)
{
    count = 0;
    if (const EEpollStatus status = check(__func__, firstSocket))
        return status;
    const int result = epoll_wait(epoll_.get(), events, maxEvents, timeoutMs);
    if (result < 0 && errno != EINTR) {
        print.wrn(
            "%s(): Failure while waiting for events on the %d epoll, maxEvents=%u, timeoutMs=%d, errno=%d "
            "(%s).",
            __func__, epoll_.get(), maxEvents, timeoutMs, errno, strerror(errno));
        return EEpollStatus_SystemError;
    }
    count = std::max(result, 0);
    return EEpollStatus_Success;
}

EEpollStatus Epoll::add(int sd, unsigned events, std::unique_ptr<EpollMetaData> metaData)
{
    if (const EEpollStatus status = check(__func__, sd))
        return status;
    const bool stored = metaData && metaData_.try_emplace(sd, std::move(metaData)).second;
    if (control(EPOLL_CTL_ADD, sd, events)) {
        print.in(__func__).dbg("Socket %d added to epoll %d, events=0x%X.%s", sd, epoll_.get(), events,
                               stored ? " Metadata added." : "");
        return EEpollStatus_Success;
    }
    if (errno == EEXIST) {
        print.inf("%s(): Socket %d already existing in %d epoll.", __func__, sd, epoll_.get());
        return EEpollStatus_AlreadyExists;
    }
    print.wrn("%s(): Failed to add %d socket to %d epoll, errno=%d (%s).", __func__, sd, epoll_.get(), errno,
              strerror(errno));
    return EEpollStatus_SystemError;
}

EEpollStatus Epoll::modify(int sd, unsigned events)
{
    if (const EEpollStatus status = check(__func__, sd))
        return status;
    if (!control(EPOLL_CTL_MOD, sd, events)) {
        print.wrn("%s(): Failed to modify %d socket in %d epoll, errno=%d (%s).", __func__, sd, epoll_.get(),
                  errno, strerror(errno));
        return EEpollStatus_SystemError;
    }
    print.in(__func__).dbg("Socket %d modified in epoll %d, events=0x%X.", sd, epoll_.get(), events);
    return EEpollStatus_Success;
}

EEpollStatus Epoll::unwatch(const char* function, int sd)
{
    if (const EEpollStatus status = check(function, sd))
        return status;
    if (control(EPOLL_CTL_DEL, sd, 0) || errno == ENOENT)
        return EEpollStatus_Success;
    print.wrn("%s(): Failed to delete %d socket from %d epoll, errno=%d (%s).", function, sd, epoll_.get(),
              errno, strerror(errno));
    return EEpollStatus_SystemError;
}

EEpollStatus Epoll::remove(int sd, bool deleteMetaData)
{
    if (const EEpollStatus status = unwatch(__func__, sd))
        return status;
    const bool erased = deleteMetaData && metaData_.erase(sd);
    print.in(__func__).dbg("Socket %d removed from epoll %d.%s", sd, epoll_.get(),
                           erased ? " Metadata erased." : "");
    return EEpollStatus_Success;
}

EEpollStatus Epoll::removeWithoutDelete(int sd, std::unique_ptr<EpollMetaData>& metaData)
{
    metaData.reset();
    if (const EEpollStatus status = unwatch(__func__, sd))
        return status;
    if (auto stored = metaData_.extract(sd))
        metaData = std::move(stored.mapped());
    print.in(__func__).dbg("Socket %d removed from epoll %d.%s", sd, epoll_.get(),
                           metaData ? " Metadata returned." : "");
    return EEpollStatus_Success;
}

void Epoll::cleanup()
{
    metaData_.clear();
    epoll_.reset();
}

} // namespace AaSysComGw::Common
