// The daemon's end of the socket. Reads one event from each connection. All connections are read in parallel,
// so that a silent client does not delay the others. After a second, a silent connection is closed.
#pragma once
#include "AaDescriptor.h"
#include "EeEvent.h"
#include <chrono>
#include <functional>
#include <sys/types.h>
#include <vector>

class EventServer {
public:
    ~EventServer();
    bool open(const char* path);
    // Calls handle for each event until handle returns false. Ignores events with another process's id.
    void serve(const std::function<bool(const EE_InfoEvent&)>& handle);

private:
    using Clock = std::chrono::steady_clock;
    struct Client {
        AaDescriptor fd;
        pid_t pid;
        Clock::time_point deadline;
        EE_InfoEvent event{};
        size_t filled = 0;
    };
    enum class Progress { Waiting, Complete, Refused };

    void accept();
    static Progress read(Client& client, bool isReadable);

    AaDescriptor server_;
    const char* path_ = nullptr;
    std::vector<Client> clients_; // in the order of their connection
};
