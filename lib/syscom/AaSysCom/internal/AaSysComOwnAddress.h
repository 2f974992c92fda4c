// An address of the calling thread for the time of a scope, with a queue if it had none: to ask somebody.
#pragma once
#include "AaSysCom.h"

class AaSysComOwnAddress {
public:
    AaSysComOwnAddress();
    ~AaSysComOwnAddress();
    AaSysComOwnAddress(const AaSysComOwnAddress&) = delete;
    AaSysComOwnAddress& operator=(const AaSysComOwnAddress&) = delete;
    explicit operator bool() const { return valid_; }
    // Of this node by its id, or as "local" while it has none.
    TAaSysComSicad sicad() const
    {
        const TAaSysComNid own = AaSysComGetOwnNid();
        return AaSysComSicadGet(cpid_, own ? own : TAaSysComNid(AASYSCOM_NODE_LOCAL));
    }
    // Something may still come for it that nobody waits for: for a minute the node gives it out last.
    void expectLateAnswer() const;

private:
    TAaSysComCpid cpid_ = 0;
    u32 queueCreated_ = 0;
    bool valid_;
};
