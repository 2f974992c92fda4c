// Shared by servers, clients and the controller.
#pragma once
#include "AaConfigRad.h"
#include "AaDescriptor.h"
#include "AaFeaturePrint.h"
#include "AaMessage.h"
#include "AaSysComMsg.h"
#include "AaTestPort.h"
#include "AaTestPortMsg.h"
#include <functional>
#include <string>
#include <sys/eventfd.h>

static_assert(sizeof(SAaTestPortInstanceReq) == 140 && sizeof(SAaTestPortInstanceInd) == 36 &&
                  sizeof(SAaTestPortClientStatusInd) == 88,
              "other processes read them");

namespace testPort {
constexpr AaFeaturePrint print{aaRadKey("AaTestPort")};
constexpr AaFeaturePrint serverPrint{aaRadKey("AaTestPortServer")};
constexpr AaFeaturePrint clientPrint{aaRadKey("AaTestPortClient")};

constexpr u32 mostServers = 20, mostClients = 40;
constexpr TAaProEuPriority daemonPriority = 20, phantomPriority = 4;

constexpr bool isPort(u32 port)
{
    return port >= 1 && port <= 65534;
}

// Reserve and free the name of an instance at the controller.
bool aaTestPortValidateInstanceRequest(const SAaTestPortInstanceReq& request);
bool aaTestPortSendInstIndMsg(const SAaTestPortInstanceInd& instance);

// startEu returns 0 when the EU can't be created. Wait for a joined EU with AaProEuWaitForEu.
struct EuKind {
    bool withQueue = false, joined = false;
};
TAaProEuId startEu(const std::string& name, TAaProEuPriority priority, EuKind kind,
                   std::function<void()> body);

// An event that wakes poll(). It stays set until it is cleared.
class Event {
public:
    explicit operator bool() const { return bool(event_); }
    int get() const { return event_.get(); }
    void set() const
    {
        const AaCancelGuard cancel;
        eventfd_write(get(), 1);
    }
    void clear() const
    {
        eventfd_t count;
        eventfd_read(get(), &count);
    }

private:
    AaDescriptor event_{eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};
};

// Waits until one of the descriptors can be read; negative ones are ignored. Returns its index, or -1 after
// the time.
constexpr int forever = -1;
int awaitAny(std::initializer_list<int> descriptors, int milliseconds);

// Makes the socket give up a silent peer after about a minute, even if data is unacknowledged
// (AaTcpSilence.h). Returns NULL, or the name of the option that failed.
const char* keepAlive(int socket);
bool setOption(int socket, int level, int option, int value);
} // namespace testPort
