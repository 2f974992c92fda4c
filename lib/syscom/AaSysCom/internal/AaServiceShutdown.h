// Ends a service's EU with a message. Any process, also on another node, can send this message and write any
// sender into it. So the message only wakes the EU, and the order itself is stored in the process's memory.
//
//     stopOrder.give();                          {AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, [&](AaMessage&) {
//     AaMessage::create(...).send(address);           if (stopOrder.take()) server.stop(); }}
#pragma once
#include "AaSysComTypes.h"
#include <atomic>

constexpr TAaSysComMsgId AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG = 0x108F;
constexpr TAaSysComMsgId AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG = 0x10AF;

class AaStopOrder {
public:
    void give() { isGiven_ = true; }
    bool take() { return isGiven_.exchange(false); } // true once for each order

private:
    std::atomic<bool> isGiven_ = false;
};
