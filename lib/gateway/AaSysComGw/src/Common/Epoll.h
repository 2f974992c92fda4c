// An epoll set that owns a record for each of its sockets. Only one thread uses it.
#pragma once
#include "AaDescriptor.h"
#include <map>
#include <memory>
#include <sys/epoll.h>

namespace AaSysComGw::Common {

// The data.ptr of an event points to this.
struct EpollMetaData {
    virtual ~EpollMetaData() = default;
};

enum EEpollStatus {
    EEpollStatus_Success = 0,
    EEpollStatus_NotCreated = 1,
    EEpollStatus_InvalidParam = 2,
    EEpollStatus_SystemError = 4,
    EEpollStatus_AlreadyExists = 5
};

class Epoll {
public:
    EEpollStatus create();
    int descriptor() const { return epoll_.get(); }
    // A signal ends the wait with no events.
    EEpollStatus wait(epoll_event* events, unsigned short maxEvents, int& count, int timeoutMs);
    // If the socket already has a record, it keeps this one.
    EEpollStatus add(int sd, unsigned events, std::unique_ptr<EpollMetaData> metaData);
    EEpollStatus modify(int sd, unsigned events);
    EEpollStatus remove(int sd, bool deleteMetaData);
    EEpollStatus removeWithoutDelete(int sd, std::unique_ptr<EpollMetaData>& metaData);
    void cleanup();

private:
    EEpollStatus check(const char* function, int sd) const;
    EEpollStatus unwatch(const char* function, int sd);
    bool control(int operation, int sd, unsigned events);

    AaDescriptor epoll_;
    std::map<int, std::unique_ptr<EpollMetaData>> metaData_;
};

} // namespace AaSysComGw::Common
