// A session as the calls see it: in this process (LocalSession), or standing for one in another node's proxy
// (RemoteSession). The calls have checked their arguments.
#pragma once
#include "Common.h"
#include <string>

namespace ftp {

constexpr u32 addressSize = 255; // of the server, and of server and path together
constexpr u32 credentialsSize = 128;

struct Login {
    const char* server; // as the caller has given it
    std::string host;   // as it stands in a URL
    u32 port;           // 0: the tag's, on the node that connects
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

// The process's sessions by their ids. Its lock is a leaf.
class SessionTable {
public:
    static constexpr u32 size = 100;

    // The lowest free id for as long as this lives, and beyond when a session is stored under it.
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

    // NULL, with prints, when there is none.
    static std::shared_ptr<Session> find(const char* function, u32 id);
    static void remove(u32 id);
};

} // namespace ftp
