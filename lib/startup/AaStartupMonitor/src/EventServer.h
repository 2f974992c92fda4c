// The daemon's end of the socket: one event from each connection. Clients are served side by side, so that a
// silent one, which is given up after a second, delays nobody.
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
    // Calls handle for every event that tells the process that sent it, until handle returns false.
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
    std::vector<Client> clients_; // in the order they came
};
