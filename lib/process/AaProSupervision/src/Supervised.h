// The EUs under supervision. Only the service's own EU touches the list.
#pragma once
#include "AaSysTimer.h"
#include "Messages.h"
#include <map>
#include <string>

struct SupervisedEu {
    std::string name;
    u32 process;
    u64 startTime; // distinguishes the thread from a later one with the same id
    u32 intervalUs;
    u32 criticality;
    bool abort;
    TAaSysTimerId timer = 0;
    u64 periodEnd = 0; // monotonic nanoseconds
    u32 missed = 0;
    bool silent = true; // no ping since the period began
};

class SupervisedEus {
public:
    bool add(u32 euId, const SAaProSupervisionRegReq& request, const std::string& name);
    void pinged(u32 euId);
    void periodElapsed(u32 euId);
    void remove(u32 euId);

private:
    using Eus = std::map<u32, SupervisedEu>;
    Eus::iterator find(u32 euId, const char* step);
    bool startTimer(u32 euId, SupervisedEu& eu);

    Eus eus_;
};
