// Common to TFTP, SicFtp and FTP: local files whose names come from a peer, and settings from tags.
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

// A file on a volume that is closed automatically. It never opens a FIFO, socket or device, because that
// could block forever. Such a file counts as missing for reading, and is refused for writing.
class AaTransferFile {
public:
    AaTransferFile() = default;
    // If the open fails and error is not NULL, *error is its errno. In a thread that serves peers, no file is
    // opened outside its volume through a link from an archive. This is checked again here, because the
    // archive may have been unpacked after the request.
    AaTransferFile(const char* path, const char* mode, int* error = nullptr);

    explicit operator bool() const { return bool(stream_); }
    SAaFileStream* get() const { return stream_.get(); }

    // Returns less than the room at the end of the file and after an error; then ask hasFailed().
    size_t read(std::span<u8> room) const;
    bool hasFailed() const { return aaFileHasFailed(get()); }
    // Writes all bytes. Returns false on failure, with an errno.
    bool write(std::span<const u8> bytes) const;
    // Returns the result of AaFileClose, or 0 if no file is open.
    int close() { return stream_ ? AaFileClose(stream_.release()) : 0; }

    inline static constinit thread_local bool servesPeers = false;

private:
    AaFileStream stream_;
};

// Returns an empty lock if another process or thread writes the file. The transfer is then refused and does
// not wait.
inline AaFileWriteLock aaTransferLock(const char* path)
{
    return AaFileWriteLock(aaNativePath(path), false);
}

// Returns whether the path contains "..", or a link from an archive leads it out of its volume.
bool aaTransferLeavesVolume(const std::string& path);
// Returns the normalised native path. Returns an empty text for an unknown volume, and for a path that leaves
// its volume.
std::string aaTransferResolve(const char* path);

inline u32 aaTransferSetting(const char* tag, u32 fallback)
{
    AaConfigTagGetU32(tag, &fallback);
    return fallback;
}

// Waits until the tag has the type T and a value other than 0. Only one thread may wait for a tag.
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
