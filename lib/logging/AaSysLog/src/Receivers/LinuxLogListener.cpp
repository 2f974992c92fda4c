// Receives prints of Linux programs that run without the library. Each family of programs sends its lines to
// its own UDP port, with the severity as a letter in brackets. One EU receives them all.
#include "Receivers.h"
#include "AaDescriptor.h"
#include "AaConfigRad.h"
#include "AaPro.h"
#include "AaRarely.h"
#include "AaStartupMode.h"
#include "Node/Config.h"
#include "Node/SharedState.h"
#include "SelfPrint.h"
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>
#include <netinet/in.h>
#include <poll.h>
#include <string_view>
#include <sys/eventfd.h>
#include <unistd.h>

namespace {

// One row for each port. The index of a row is also the index of its socket and its domain in
// LinuxLogListener.
struct Family {
    u32 logDomain;
    const char* name;
    u16 port;
    u32 featureId;
    const char* startupSizeTag;
    const char* runtimeSizeTag;
};
// Builds both tag names from literals at compile time: "vyr" gives "vyr.startuplog.size" and
// "vyr.runtimelog.size". The argument must therefore be a string literal.
#define SIZE_TAGS(family) SYSLOG_TAG(family ".startuplog.size"), SYSLOG_TAG(family ".runtimelog.size")
constexpr Family families[] = {
    {20, "VYR", 15010, aaRadKey("LinuxSyslog"), SIZE_TAGS("vyr")},
    {4, "SYLK", 15009, aaRadKey("SYLKSyslog"), SIZE_TAGS("sylk")},
    {15, "JUB_fm", 15015, aaRadKey("JUBSyslog"), SIZE_TAGS("jub_fm")},
    {16, "JUB_pm", 15016, aaRadKey("JUBSyslog"), SIZE_TAGS("jub_pm")},
    {17, "JUB_dorvak", 15017, aaRadKey("JUBSyslog"), SIZE_TAGS("jub_dorvak")},
    {18, "JUB_qenu", 15018, aaRadKey("JUBSyslog"), SIZE_TAGS("jub_qenu")},
    {19, "JUB_provider", 15019, aaRadKey("JUBSyslog"), SIZE_TAGS("jub_provider")},
};
constexpr u32 familyCount = std::size(families);

// A letter that is not known gives Inf, so the line is still printed.
EAaSysLogSeverityLevel severityOf(char letter)
{
    switch (letter) {
    case 'd':
        return Dbg;
    case 'w':
        return Wrn;
    case 'a':
    case 'c':
    case 'e':
        return Err;
    case 'n':
        return Vip;
    default:
        return Inf;
    }
}

// failure is the severity for reporting a port that can't be had: Err at the start, Dbg at the
// repeated tries, which would otherwise fill the log.
AaDescriptor openSocket(u16 port, EAaSysLogSeverityLevel failure)
{
    constexpr char name[] = "openSocket";
    // Non-blocking, because recv may find nothing even after poll has reported a datagram. A
    // thread that hangs there would serve no other port and miss the stop event.
    AaDescriptor fd(socket(AF_INET6, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!fd) {
        selfPrint(failure, "%s: Could not create a socket: %s", name, strerror(errno));
        return {};
    }
    // Lets the IPv6 socket take IPv4 packets too, so that one socket per port is enough. If this
    // fails, the socket is still used.
    int off = 0;
    if (setsockopt(fd.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off) != 0)
        selfPrint(Err, "%s: FAILED in setsockopt udpPortNumber=%d errno:%s", name, port, strerror(errno));
    sockaddr_in6 any{};
    any.sin6_family = AF_INET6;
    any.sin6_port = htons(port);
    if (bind(fd.get(), reinterpret_cast<sockaddr*>(&any), sizeof any) == 0)
        return fd;
    selfPrint(failure, "%s: Could not bind to address: %s", name, strerror(errno));
    return {};
}

class LinuxLogListener {
public:
    // A port that can't be opened is no failure here, because run tries it again later. After
    // false, no thread is running and the object can be destroyed.
    bool start()
    {
        constexpr char name[] = "start";
        selfPrint(Inf, "%s: Starting Linux Log Listener", name);
        if (AaStartupRatModeEnabled() || AaConfigRadGetValue(radLinuxListener) == 0) {
            selfPrint(Inf, "%s: Linux Log Listener is off", name);
            return false;
        }
        stop_.reset(eventfd(0, EFD_CLOEXEC));
        if (!stop_) {
            selfPrint(Err, "%s: Could not create eventfd: %s", name, strerror(errno));
            return false;
        }
        // Done before the thread exists. From then on only the thread touches the sockets and
        // domains, which is why they need no lock.
        for (u32 i = 0; i < familyCount; ++i)
            openFamily(i, Err);
        auto body = [](void* listener) -> u32 { return static_cast<LinuxLogListener*>(listener)->run(); };
        if (AaProEuCreateAndStartExternalJoin(&eu_, "LogListener", body, 1024,
                                              EAaProEuSchedulingPolicy_RealTime, 15, 0, this,
                                              0) != EAaProEuRetVal_NoError) {
            selfPrint(Err, "%s: Could not start thread", name);
            return false;
        }
        return true;
    }

    // run ends only when it sees the event, so the wait has to come after it. The thread works on
    // this object, which must not be destroyed before the wait is over.
    void stop()
    {
        selfPrint(Inf, "%s: Stopping Linux Log Listener", "stop");
        if (eventfd_write(stop_.get(), 1) != 0)
            selfPrint(Err, "%s: Could not stop thread: %s", "stop", strerror(errno));
        else
            AaProEuWaitForEu(eu_, 0);
    }

private:
    // Opens the missing ports: another process of the machine may have had them when the node started.
    bool hasAllPorts()
    {
        // Asked once per round and not per port, so that a round tries either all missing ports or
        // none.
        const bool triesAgain = tries_.count(pauseMs * aaMillisecond);
        bool hasAll = true;
        for (u32 i = 0; i < familyCount; ++i) {
            if (!sockets_[i] && triesAgain)
                openFamily(i, Dbg);
            hasAll = hasAll && sockets_[i];
        }
        return hasAll;
    }

    void openFamily(u32 i, EAaSysLogSeverityLevel failure)
    {
        constexpr char name[] = "initEntity";
        const Family& family = families[i];
        sockets_[i] = openSocket(family.port, failure);
        if (!sockets_[i]) {
            selfPrint(failure, "%s: Could not open port %u socket: %s", name, family.port, strerror(errno));
            return;
        }
        // If the domain can't be registered, the port stays open and its lines go to the default
        // domain.
        domains_[i] = AaSysLogRegisterDomainForLinuxLister(family.logDomain, family.name,
                                                           family.startupSizeTag, family.runtimeSizeTag)
                          ? family.logDomain
                          : AASYSLOG_DOMAIN_DEFAULT;
    }

    u32 run()
    {
        for (;;) {
            usleep(5000); // limits the processor time that a flood of lines can take
            // While a port is missing, poll has to return by itself after 2 seconds, so that
            // hasAllPorts gets another chance. With all ports open it can wait without limit.
            const int patienceMs = hasAllPorts() ? -1 : pauseMs;
            pollfd inputs[familyCount + 1] = {};
            for (u32 i = 0; i < familyCount; ++i)
                inputs[i] = {sockets_[i].get(), POLLIN, 0};
            pollfd& stop = inputs[familyCount] = {stop_.get(), POLLIN, 0};
            // A timeout and an interrupted wait both just start the next round.
            if (poll(inputs, std::size(inputs), patienceMs) <= 0)
                continue;
            // Looked at before the ports, so that waiting lines don't delay the end.
            if (stop.revents)
                return 0;
            // Takes one datagram from each ready port, so a busy port can't keep the others
            // waiting. With the pause of 5 ms, this allows at most 200 lines a second per port.
            for (u32 i = 0; i < familyCount; ++i)
                if (inputs[i].revents)
                    processPrint(i);
        }
    }

    void processPrint(u32 i)
    {
        // A longer datagram is cut to 511 bytes, and its rest is lost. The received bytes need not
        // contain a NUL, so every search below is bounded by the size.
        char buffer[511];
        ssize_t size = recv(sockets_[i].get(), buffer, sizeof buffer, 0);
        if (size < 0) {
            selfPrint(Dbg, "%s: Could not receive message: %s", "processPrint", strerror(errno));
            return;
        }
        std::string_view text(buffer, strnlen(buffer, size_t(size)));
        // Without a '[', open is npos and the second search finds nothing either, so one test
        // afterwards is enough. If both are found, text[open + 1] exists and is at worst the ']'
        // itself. The line "[e]disk full" gives Err and the text "disk full"; whatever stands
        // before the bracket is dropped.
        const size_t open = text.find('['), close = text.find(']', open);
        if (open == text.npos || close == text.npos)
            return;
        const auto severity = severityOf(text[open + 1]);
        text.remove_prefix(close + 1);
        AaSysLogPrintLinuxListener(severity, domains_[i], families[i].featureId, families[i].name,
                                   text.data(), u32(text.size()));
    }

    static constexpr int pauseMs = 2000; // between two tries to open a port

    AaDescriptor stop_;
    AaRarely tries_;
    std::array<AaDescriptor, familyCount> sockets_;
    std::array<u32, familyCount> domains_{};
    TAaProEuId eu_ = 0;
};

// Allocated and not freed, so that no static destructor takes the listener away from its running
// thread when the process exits.
std::unique_ptr<LinuxLogListener>& listener = *new std::unique_ptr<LinuxLogListener>;

} // namespace

bool startLinuxLogListener()
{
    if (listener) {
        selfPrint(Wrn, "%s: Linux Log Listener thread already started!", "start");
        return true;
    }
    auto created = std::make_unique<LinuxLogListener>();
    if (!created->start())
        return false;
    // Stored only after a successful start. A failed start can thus be repeated, and
    // stopLinuxLogListener finds either a started listener or none.
    listener = std::move(created);
    return true;
}

void stopLinuxLogListener()
{
    if (!listener)
        return;
    listener->stop();
    listener.reset();
}
