// Gives the calling thread an address for a scope, and a queue if it has none, to receive an answer.
#pragma once
#include "AaSysCom.h"

class AaSysComOwnAddress {
public:
    AaSysComOwnAddress();
    ~AaSysComOwnAddress();
    AaSysComOwnAddress(const AaSysComOwnAddress&) = delete;
    AaSysComOwnAddress& operator=(const AaSysComOwnAddress&) = delete;
    explicit operator bool() const { return valid_; }
    // With this node's id, or AASYSCOM_NODE_LOCAL while the id is not known.
    TAaSysComSicad sicad() const
    {
        const TAaSysComNid own = AaSysComGetOwnNid();
        return AaSysComSicadGet(cpid_, own ? own : TAaSysComNid(AASYSCOM_NODE_LOCAL));
    }

private:
    TAaSysComCpid cpid_ = 0;
    u32 queueCreated_ = 0;
    bool valid_;
};
