// Sends the requests of one client function to the master.
#pragma once
#include "Slave.h"

namespace AaConfig::Rad {

class MasterCall {
public:
    static constexpr u32 patienceMs = 10'000;

    explicit MasterCall(const char* function) : function_(function), master_(masterSicad)
    {
        if (!master_)
            callPrint.inf("%s: RadMaster address is not set", function);
        else if (!asker_.emplace())
            callPrint.err("%s: Syscom could not be initilized", function);
    }
    explicit operator bool() const { return asker_ && *asker_; }
    TAaSysComSicad master() const { return master_; }

    // Returns the answer, or an empty message after a print.
    AaMessage ask(AaMessage request) const
    {
        if (!request) {
            callPrint.err("%s: SendSysComMessage failed", function_);
            return {};
        }
        AaMessage answer = exchange(*asker_, std::move(request), patienceMs * 1000);
        if (!answer) {
            callPrint.err("%s: Timeout, no message received", function_);
            callPrint.err("%s: NULL message received", function_);
        }
        return answer;
    }

private:
    const char* function_;
    TAaSysComSicad master_;
    std::optional<AaAsker> asker_;
};

} // namespace AaConfig::Rad
