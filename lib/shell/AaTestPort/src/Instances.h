// The servers and clients of this process as the shell commands show them.
#pragma once
#include "Connection.h"

namespace testPort {
struct InstanceView {
    u32 row;
    SAaTestPortInstanceReq identity; // a server's port is in localPort
    TAaSysComCpid cpid;
    TAaProEuId daemon;
    bool started;
    Connection::Figures figures; // zeros while not connected
};

std::vector<InstanceView> viewServers();
std::vector<InstanceView> viewClients();

// The connection of an instance. The daemon EU changes it, and the shell reads it.
class ConnectionSlot {
public:
    std::shared_ptr<Connection> get() const
    {
        const AaMutexLock lock(mutex_);
        return connection_;
    }
    Connection::Figures figures() const
    {
        const auto connection = get();
        return connection ? connection->figures() : Connection::Figures{};
    }
    bool open(Connection::Setup setup, AaDescriptor socket)
    {
        set(std::make_shared<Connection>(std::move(setup), std::move(socket)));
        if (get()->start())
            return true;
        close();
        return false;
    }
    void close()
    {
        if (const auto connection = get())
            connection->close();
        set(nullptr);
    }

private:
    void set(std::shared_ptr<Connection> connection)
    {
        const AaMutexLock lock(mutex_);
        connection_.swap(connection);
    }

    mutable std::mutex mutex_;
    std::shared_ptr<Connection> connection_;
};
} // namespace testPort
