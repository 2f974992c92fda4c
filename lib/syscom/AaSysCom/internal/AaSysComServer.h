// The loop of an EU that serves requests: a table of id, least payload and handler. It lives on that EU's
// stack.
//
//     AaServer server(print, "ExampleThread", {
//         {EXAMPLE_GET_REQ_MSG, sizeof(SExampleGetReq), [&](AaMessage& request) { ... }},
//         {EXAMPLE_STOP_MSG, 0, [&](AaMessage&) { server.stop(); }},
//     });
//     server.run();
//
// Anybody can send any id: a row for a timer's tick or an inner record checks its own state before it acts.
#pragma once
#include "AaFeaturePrint.h"
#include "AaMessage.h"
#include <functional>
#include <vector>

class AaServer {
public:
    using Handler = std::function<void(AaMessage&)>; // may keep or send the message; else it is destroyed
    struct Row {
        TAaSysComMsgId id;
        u32 leastPayload;
        Handler handle;
    };

    AaServer(AaFeaturePrint print, const char* name, std::vector<Row> rows);
    // For an EU that does not tell its messages apart by id alone: all but the shutdown message go there.
    explicit AaServer(Handler everything);

    // In place of a warning: for an id without a row, and for a payload that is shorter than its row asks.
    Handler onUnknown, onShort;

    // Until stop(), the shutdown message (after its row, if it has one) or the end of the transport.
    void run();
    // One message, or none within the time; false when it is over.
    bool serve(u32 microseconds);
    void dispatch(AaMessage& message);
    void stop() { isOver_ = true; }
    bool isOver() const { return isOver_; }

private:
    AaFeaturePrint print_;
    const char* name_;
    std::vector<Row> rows_;
    bool isOver_ = false;
};
