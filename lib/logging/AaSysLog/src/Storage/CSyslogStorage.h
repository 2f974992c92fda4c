// The prints of one log domain, in memory that all processes of the node map. Printing threads put objects
// in, the consumer takes them out in order, and readers walk over them. Objects that were taken out stay
// readable until new ones need their space: the runtime log and the log after a crash are made from them.
//
// Each domain has one process-shared mutex. While it is locked, don't print, read a tag or an R&D value, or
// wait for another thread; report failures after the unlock. logInternalUnsafe() puts the storage's own
// messages in directly. When locking two domains, first lock the one that was printed into so far.
#pragma once
#include "CBipBuffer.h"
#include <array>
#include "AaGuards.h"
#include "CSyslogFilter.h"
#include "Lines/CSyslogPrint.h"

enum ESyslogFullness : u32 { // zone between the ring's watermarks
    fullnessEmpty = 0,
    fullnessLow = 1,
    fullnessMiddle = 2,
    fullnessHigh = 3
};

// The part of a CBipoBuffer's header that is used here.
struct [[gnu::may_alias]] RingHead {
    u32 records;
    u32 kind[2];
    std::array<u32, 3> watermarks;
    u32 state[7];
    CBipBuffer bytes;

    static const RingHead& of(const void* ring) { return *static_cast<const RingHead*>(ring); }
};
static_assert(offsetof(RingHead, bytes) == 52 && sizeof(RingHead) == 80);

struct NewPrint;

struct CSyslogStorage {
    static constexpr u32 currentMagic = 0x0DDC0DE5; // 0x0DDC0DE3 and ..4: older versions, still readable
    static constexpr u32 markerValue = 0x01CB2AD0;
    static constexpr u32 ringOffset = 80 + sizeof(pthread_mutex_t); // 120; on ARM 128
    // Cleared at construction; the last 8 bytes belong to the ring's data.
    static constexpr u32 headerSize = ringOffset + 88;
    static constexpr u32 currentObjectSize = 44;

    u32 magic;
    u32 objectSize;
    SharedU32 isFull_; // a put found no room; later prints are counted as skipped
    u32 inputLevelReduced;
    u32 savedInputLevel;
    SharedU32 skippedPrints;
    u32 hundred;
    SharedU32 fullness;   // ESyslogFullness
    SharedU32 putCounter; // raised under the lock; waiting threads watch it
    u32 domainId;
    char domainName[AASYSLOG_MAX_DOMAIN_NAME_LENGTH];
    u8 padding[2];
    pthread_mutex_t domainMutex; // robust, recursive, process-shared
    SharedU32 loadLevel;         // LoadLevel
    u32 ringMarker;
    u32 ring[20]; // a CBipoBuffer; its data follows

    // size: the bytes from this header to the end. The percentages refer to the ring's size.
    void construct(u32 size, u32 lowPercent, u32 middlePercent, u32 highPercent);
    void initialize(u32 id, const char* name); // after construct: mutex, domain id and name

    // Stores one print. euId 0 means the calling thread. With a timeout of 100000000 ms or more, it waits
    // without limit.
    void put(u32 severity, u32 length, const char* text, u32 euId, u32 featureId, u32 timeoutMs);
    // For limited mode: waits only briefly for the lock, and stores neither time nor thread.
    void putLimited(u32 severity, u32 length, const char* text);
    // Stores a message of the storage itself. Call with the lock held.
    void logInternalUnsafe(u32 severity, const char* format, ...) AA_PRINTF(3, 4);
    void tellLevel(u32 severity, const char* what); // the same, about the severities that are accepted

    // Stores a copy of another ring's object under the next print number. Call with the lock held.
    bool putCopy(const void* object, u32 size);

    bool isFull(); // also counts a skipped print if it is full
    u32 fullnessPercent();
    u32 capacity() const; // of the ring, in bytes
    u32 count();          // objects not yet taken out

    // Locks the storage when no thread of this process is inside a put; waits at most 1 s for that.
    void lock();
    void unlock();

    // These walk over all readable objects, even those that were taken out. Hold the lock, or own the memory.
    const void* lastLog(u32* size); // the newest
    const void* previousLog(u32* size);
    static bool objectsEqual(const void* a, u32 aSize, const void* b, u32 bSize);

    // For files of an earlier run. size: the bytes from the storage header to the end.
    bool isSoftwareCompatible(u32 size);
    // Takes over the storage of an older version and converts its header; false if that is not possible.
    bool convertFrom(const void* old, u32 oldSize, u32 size);
    // Returns an object of this storage in the present form. An object of an older version is converted in
    // buffer. NULL if that is not possible.
    const void* convertObject(const void* object, u32* size, void* buffer, u32 bufferSize) const;

private:
    friend class SyslogTaker;
    friend class StorageLock;
    u32 putLocked(const NewPrint& print); // RingResult
    u32 nextPrintNumber();
    u32 commitPut(void* payload); // RingResult; notes the fullness
    u32 levelAfterPut(u32 commitResult);
    u32 levelAfterRemove(u32 releaseResult);
    bool lowerLevel();
    bool reduceInput();
    u32 restoreInput();
    void reportSkipped();
    void repair();
    u32 held() const; // bytes in the ring
};
static_assert(sizeof(CSyslogStorage) == CSyslogStorage::ringOffset + 80 &&
              offsetof(CSyslogStorage, domainMutex) == 72 &&
              offsetof(CSyslogStorage, ring) == CSyslogStorage::ringOffset);

struct SAaSysLogBuffer { // the head of a runtime file
    static constexpr u32 currentMagic = 0x01BC5DAE;
    static constexpr u32 storageShorter = 240; // the storage is this much smaller than the file

    u32 magic;
    CSyslogPrint print;
    CSyslogStorage storage;
};
static_assert(offsetof(SAaSysLogBuffer, print) == 4 && offsetof(SAaSysLogBuffer, storage) == 32);

// Takes prints out, oldest first. The domain is locked while this object exists, so only copy what you need,
// and format it afterwards:
//
//     SyslogTaker taker(storage);
//     for (SyslogObjectView print; taker.peek(print); taker.remove()) { ... break when enough ... }
class SyslogTaker {
public:
    explicit SyslogTaker(CSyslogStorage* storage);
    ~SyslogTaker();
    SyslogTaker(const SyslogTaker&) = delete;
    SyslogTaker& operator=(const SyslogTaker&) = delete;

    const void* peek(u32* size);       // the oldest object, NULL when there is none
    bool peek(SyslogObjectView& view); // its parts; removes damaged objects, and returns false at the end
    void remove();                     // removes the object that peek returned

private:
    CSyslogStorage* storage_;
    const void* object_ = nullptr;
    u32 reports_ = 0;
    AaSharedLock lock_;
};
