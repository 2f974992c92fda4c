// The tag lock: serialises sets, registrations and observer calls of the process. Reading a tag does not take
// it.
//
// Order of the configuration service's locks, outermost first: tag lock, R&D change lock, R&D domain lock
// (released before the next), R&D subscriber lock, R&D callback lock. Whoever changes R&D values takes the
// tag lock first, because callbacks set tags and observers set R&D values.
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
