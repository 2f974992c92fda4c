// The socket operations that the links need. A failed call throws an exception, see SocketExceptions.h. A
// call that this kind of socket does not support ends the process.
#pragma once
#include "AaBase.h"
#include <memory>

namespace AaSysComLink {

enum class SocketMode { Blocking = 0, NonBlocking = 1 };
enum class SocketType { Uds = 0, SysCom = 1 };

class SocketInterface {
public:
    virtual ~SocketInterface() = default;
    virtual i32 create() = 0;
    virtual i32 createRaw() = 0;
    virtual void close() = 0;
    virtual i32 bind(const char* path) const = 0;
    virtual i32 bind(u16 nid, u16 cpid) const = 0;
    virtual i32 listen() const = 0;
    virtual std::shared_ptr<SocketInterface> accept() const = 0;
    virtual i64 send(const void* buffer, u64 length, i32 flags = 0) const = 0;
    virtual i64 sendto(const void* buffer, u64 length, u16 nid, u16 cpid) const = 0;
    virtual i64 receive(void* buffer, u64 length, i32 flags) const = 0;
    virtual i32 connect(const char* path) const = 0;
    virtual i32 getHandle() const = 0;
    virtual void setHandle(i32 handle) = 0;
    virtual i32 shutdown() const = 0; // -1 without a descriptor, never throws
    virtual i32 setsockopt(i32 level, i32 name, const void* value, u32 length) const = 0;
    virtual i32 getsockopt(i32 level, i32 name, void* value, u32* length) const = 0;
    virtual void getsockname(u16& nid, u16& cpid) const = 0;
    virtual SocketType getSocketType() const = 0;
};

} // namespace AaSysComLink
