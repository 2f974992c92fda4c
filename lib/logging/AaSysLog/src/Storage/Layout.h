// Layouts that several processes share: the node's logging state AASYSLOG_SHM, and the runtime files. Each
// runtime file holds the prints of one log domain and survives a reset of the node. All fields are in host
// byte order; no struct holds a pointer.
//
// A runtime file is an SAaSysLogBuffer: a magic number, the domain's line formatter and its storage. The
// storage ends in a ring of records (CBipoBuffer). The ring's data begins at file offset 232 (on ARM 240) and
// ends 208 bytes before the end of the file. A record holds one SSyslogStorageObject_5. A killed process
// leaves at most one unfinished record; the next thread that locks the domain repairs the ring.
#pragma once
#include "AaRadParameters.h"
#include "AaSysLog.h"
#include <pthread.h>

// A u32 that processes read and write without a lock.
class SharedU32 {
public:
    SharedU32() = default;
    constexpr SharedU32(u32 value) : value_(value) {}
    SharedU32(const SharedU32& other) : value_(u32(other)) {}
    SharedU32& operator=(const SharedU32& other)
    {
        *this = u32(other);
        return *this;
    }
    operator u32() const { return __atomic_load_n(&value_, __ATOMIC_ACQUIRE); }
    u32 operator=(u32 value)
    {
        __atomic_store_n(&value_, value, __ATOMIC_RELEASE);
        return value;
    }
    u32 operator+=(u32 value) { return __atomic_add_fetch(&value_, value, __ATOMIC_ACQ_REL); }

private:
    u32 value_;
};

struct SAaSysLogTime { // UTC
    u16 year;
    u8 month, day, hour, minute;
    u16 second;
    u32 microsecond;
};

// One stored print: this head, the text and its NUL. If thread names are switched on, a name and its NUL
// follow.
struct SSyslogStorageObject_5 {
    SAaSysLogTime time; // year 0: the time is not known
    u32 domainId;
    char eeName[8];
    u32 threadId;
    u16 severity;
    u16 length; // of the text
    u32 featureId;
    u32 printNumber; // 1 to 255
};
static_assert(sizeof(SAaSysLogTime) == 12 && sizeof(SSyslogStorageObject_5) == 40);

// The severities that a storage still takes.
enum LoadLevel : u32 { loadTakesAll = 1, loadTakesInfo = 2, loadTakesErrors = 3, loadTakesNothing = 4 };

// The watermark that a put into a ring, or a removal from it, has crossed.
enum RingResult : u32 {
    ringCrossedNone = 0,
    ringCrossedMiddle = 1,
    ringCrossedLow = 2,
    ringDamaged = 3,
    ringCrossedHigh = 4,
    ringHasNoRoom = 5
};

struct CSyslogFilter;
struct CSyslogPrint;
struct CSyslogStorage;
struct SAaSysLogBuffer;
struct SAaSysLogShared;
struct CSyslogService;
class CSyslogOutput;

constexpr u32 defaultPrintLength = 512; // of a line, unless configured
constexpr u32 printLengthMin = 64;      // configured lengths outside count as damage
constexpr u32 printLengthMax = 65000;
constexpr u32 aaSyslogUsableLength(u32 configured)
{
    return configured >= printLengthMin && configured <= printLengthMax ? configured : defaultPrintLength;
}
constexpr u32 ownFeature = aaRadKey("AaSysLog"); // of the logging service's own prints
