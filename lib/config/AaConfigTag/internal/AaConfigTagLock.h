// The tag lock. It is held while a tag of the process is set, an observer registered or an observer called.
// Reading a tag does not need it.
//
// Order of the configuration service's locks, outermost first: tag lock, R&D change lock, R&D domain lock
// (released before the next), R&D subscriber lock, R&D callback lock. Take the tag lock before R&D values are
// changed, because callbacks set tags and observers set R&D values.
#pragma once
#include "AaSem.h"

AA_API SAaSemReMutex* AaConfigTagDBMutex;

class AaConfigTagLock {
public:
    AaConfigTagLock();
    ~AaConfigTagLock();
    AaConfigTagLock(const AaConfigTagLock&) = delete;
    AaConfigTagLock& operator=(const AaConfigTagLock&) = delete;
};
