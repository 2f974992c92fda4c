// Opens a file with a lock. The lock is an empty file next to the locked one, created exclusively. It stays
// if its process dies.
#include "AaFileHelpers.h"
#include "AaFilePrint.h"
#include "AaFileStreams.h"
#include <string>

namespace {

// Turns "logs/run.1_a" into "logs/run_1__a.lock". Returns an empty text if that is too long.
std::string aaFileDeriveLockFileName(const char* function, std::string_view relative)
{
    static constexpr size_t maxStem = 233, maxPath = 240;
    const size_t slash = relative.rfind('/');
    const std::string_view base = relative.substr(slash == relative.npos ? 0 : slash);
    std::string name(relative.substr(0, relative.size() - base.size()));
    for (const char c : base)
        name.append(c == '_' ? 2 : 1, c == '.' ? '_' : c);
    if (name.size() <= maxStem)
        return name + ".lock";
    print.err("%s(): Derived lock file name of %s exceedes maximum supported length of %d", function,
              base.data(), int(maxPath));
    return "";
}

struct LockFile {
    const char* function;
    const char* path; // of the locked file
    AaFilePlace place;
    std::string name; // within the volume
    AaFileText native;

    bool hasValidPath()
    {
        const bool valid = aaFileCheckPathPortable(function, path, place) == EAaFileRet_Ok;
        if (!valid)
            print.err("%s(): Cannot generate derived lock file name from invalid path", function);
        return valid;
    }
    bool findName()
    {
        name = aaFileDeriveLockFileName(function, place.relative);
        if (name.empty())
            print.err("%s(): Failed to create lock file name with barePath \"%s\"!", function,
                      place.relative);
        else
            native = own().nativePath(function);
        return native != nullptr;
    }
    AaFilePlace own() const
    {
        AaFilePlace beside = place;
        beside.relative = name.c_str();
        return beside;
    }
    bool create(int& isLocked) const;
    bool remove() const { return place.operations().remove(native.get()) == EAaFileRet_Ok; }
};

bool LockFile::create(int& isLocked) const
{
    int error = 0;
    if (SAaFileStream* stream = aaFileOpen(function, nullptr, "wx", AAFILE_ATTR_WRITE, &error, own())) {
        if (aaFileClose(stream, false) == 0)
            return true;
        print.err("%s(): Closing lock file %s related to file %s failed!", function, native.get(), path);
        remove(); // this process does not hold the lock, and no other would remove it
    } else if (error == EEXIST) {
        print.wrn("%s(): Failed to open file %s exclusivley! (Reason: file is locked with lock file %s)!",
                  function, path, native.get());
        isLocked = 1;
    } else {
        print.err("%s(): Could not create lock file %s related to file %s! Reason:%s (errno = %d)", function,
                  native.get(), path, strerror(error), error);
    }
    return false;
}

SAaFileStream* openLocked(LockFile& lock, const char* mode, int* isLocked)
{
    const char* function = lock.function;
    if (!lock.findName())
        return nullptr;
    const u32 attributes = aaFileCheckAndConvertMode(function, mode);
    if (!attributes)
        return print.fail(nullptr, "%s(): Provided mode \"%s\" is invalid!", function, shown(mode));
    if (!isLocked)
        return print.fail(nullptr, "%s(): pointer to locked flag is NULL!", function);
    *isLocked = 0;
    print.dbg("%s() [ENTRY]: path = \"%s\", mode = \"%s\"", function, lock.path, mode);
    if (aaFileIsSpecial(lock.path)) { // opening it could block forever, and all other locks with it
        return print.fail(nullptr, "%s(): \"%s\" is not a regular file!", function, lock.path);
    }
    const AaFileLockFileGuard guard;
    if (!lock.create(*isLocked))
        return nullptr;
    SAaFileStream* stream = aaFileOpen(function, nullptr, mode, attributes, nullptr, lock.place);
    if (!stream) {
        lock.remove();
        return nullptr;
    }
    stream->lockFileName = lock.native.release();
    stream->volume = lock.place.volume;
    return stream;
}

} // namespace

SAaFileStream* AaFileOpenWithLock(const char* path, const char* mode, int* isLocked)
{
    const AaCancelGuard whole;
    LockFile lock{__func__, path};
    if (!lock.hasValidPath())
        return nullptr;
    SAaFileStream* stream = openLocked(lock, mode, isLocked);
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(stream));
    return stream;
}

int AaFileForceUnlock(const char* path)
{
    LockFile lock{__func__, path};
    if (!lock.hasValidPath())
        return -1;
    const bool hasName = lock.findName();
    if (hasName) {
        print.dbg("%s() [ENTRY]: path = \"%s\", lockFileName = \"%s\"", __func__, path, lock.name.c_str());
        const AaFileLockFileGuard guard;
        if (!lock.remove())
            print.dbg("%s(): could not remove lock file %s related to file %s!", __func__, lock.native.get(),
                      path);
    }
    traceCallstack(__func__);
    print.dbg("%s() [EXIT]: %s", __func__, outcome(hasName));
    return hasName ? 0 : -1;
}
