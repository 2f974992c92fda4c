// A session in this process (LocalSession) or in another node's proxy (RemoteSession). The public calls have
// already checked the arguments.
#pragma once
#include "Common.h"
#include <string>

namespace ftp {

constexpr u32 addressSize = 255; // the limit for the server, and for server and path together
constexpr u32 credentialsSize = 128;

struct Login {
    const char* server; // as the caller wrote it
    std::string host;   // as a URL needs it
    u32 port;           // 0: the port in the tag of the node that connects
    const char *user, *password;
    u32 mode;
};

class Session {
public:
    explicit Session(u32 id) : id_(int(id)) {}
    virtual ~Session() = default;

    virtual Result open(const Login& login) = 0;
    virtual Result close() = 0;
    virtual Result setDirectory(const char* directory) = 0;
    virtual Result setOption(u32 option, const SAaFileFtpClientOptValues& values) = 0;
    virtual Result put(const char* source, const char* destination, u32 type) = 0;
    virtual Result get(const char* source, const char* destination, u32 failIfExists, u32 attributes,
                       u32 type) = 0;
    virtual Result lastError(i32& error) = 0;
    virtual EAaFileFtpClientSessionType type() const = 0;

    u32 timeout() const { return timeout_; }

protected:
    const int id_;
    u32 timeout_ = aaTransferSetting("qox.service.aafile.ftpclient.timeout", 120); // seconds
};

std::shared_ptr<Session> makeLocalSession(u32 id);
std::shared_ptr<Session> makeRemoteSession(u32 id, TAaSysComNid node);

// The process's sessions by their ids. No other lock is taken while its lock is held.
class SessionTable {
public:
    static constexpr u32 size = 100;

    // Reserves the lowest free id. The id becomes free again with this object, unless a session was stored.
    class Slot {
    public:
        Slot();
        ~Slot();
        Slot(const Slot&) = delete;
        Slot& operator=(const Slot&) = delete;
        explicit operator bool() const { return id_ < size; }
        u32 id() const { return id_; }
        void store(std::shared_ptr<Session> session);

    private:
        u32 id_;
        bool isStored_ = false;
    };

    // Prints errors and returns NULL if there is no such session.
    static std::shared_ptr<Session> find(const char* function, u32 id);
    static void remove(u32 id);
};

} // namespace ftp
