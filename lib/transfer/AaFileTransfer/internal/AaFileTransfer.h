// What TFTP, SicFtp and FTP have in common: local files that a peer has named, and settings from tags.
#pragma once
#include "AaConfigTag.h"
#include "AaResultPrint.h"
#include "AaFileHelpers.h"
#include "AaFileWriteLock.h"
#include "AaNativePath.h"
#include "AaSem.h"
#include "AaWire.h"
#include <memory>
#include <span>
#include <string>

// The owner of a stream on a volume. A FIFO, socket or device is never opened, because that might wait for
// ever: for reading it is missing, for writing it is refused.
class AaTransferFile {
public:
    AaTransferFile() = default;
    // *error, if asked for, gets the errno of a failed open.
    AaTransferFile(const char* path, const char* mode, int* error = nullptr);

    explicit operator bool() const { return bool(stream_); }
    SAaFileStream* get() const { return stream_.get(); }

    // Less than was asked for at the end of the file, and after an error, which hasFailed() tells.
    size_t read(std::span<u8> room) const;
    bool hasFailed() const { return aaFileHasFailed(get()); }
    // All of it; errno tells why not.
    bool write(std::span<const u8> bytes) const;
    // The result of AaFileClose, 0 when nothing is open.
    int close() { return stream_ ? AaFileClose(stream_.release()) : 0; }

private:
    AaFileStream stream_;
};

// Empty while another process or thread writes the file: a transfer is refused then, and does not wait.
inline AaFileWriteLock aaTransferLock(const char* path)
{
    return AaFileWriteLock(aaNativePath(path), false);
}

// Whether a component of the path is "..".
bool aaTransferPathClimbs(std::string_view path);
// The native path in one spelling. Empty for an unknown volume, and for a path that climbs.
std::string aaTransferResolve(const char* path);

inline u32 aaTransferSetting(const char* tag, u32 fallback)
{
    AaConfigTagGetU32(tag, &fallback);
    return fallback;
}

// Blocks until the tag holds a T other than 0. For one waiting thread per tag.
template <class T, const char* tag>
void aaTransferAwaitTag(AaFeaturePrint log, const char* listenerName)
{
    static struct {
        AaFeaturePrint print;
        const char* name;
        SAaSem* isSet;
    } listener;
    listener = {log, listenerName};
    AaSemCreateC(&listener.isSet, 0);
    const TAaConfigTagObserver observer = [](const char* name, const void* value, u32 length) {
        if (!name || !value)
            listener.print.err("%s(): name or value pointer is NULL!", listener.name);
        else if (length != sizeof(T))
            listener.print.err("%s(): wrong value length %u, but %lu is expected!", listener.name, length,
                               static_cast<unsigned long>(sizeof(T)));
        else if (aaLoad<T>(value))
            AaSemPost(listener.isSet);
    };
    AaConfigTagRegister(tag, observer);
    AaSemWait(listener.isSet);
    AaConfigTagUnregister(tag, observer);
    AaSemDestroy(listener.isSet);
}
