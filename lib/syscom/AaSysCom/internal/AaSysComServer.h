// The loop of an EU that serves requests. Each row has a message id, the least payload size and a handler.
// Create the server on the EU's stack.
//
//     AaServer server(print, "ExampleThread", {
//         {EXAMPLE_GET_REQ_MSG, sizeof(SExampleGetReq), [&](AaMessage& request) { ... }},
//         {EXAMPLE_STOP_MSG, 0, [&](AaMessage&) { server.stop(); }},
//     });
//     server.run();
//
// Any process can send any id, so handlers of timer ticks and internal records must check their own state.
#pragma once
#include "AaFeaturePrint.h"
#include "AaMessage.h"
#include <functional>
#include <vector>

class AaServer {
public:
    using Handler = std::function<void(AaMessage&)>; // may keep or send the message, else it is destroyed
    struct Row {
        TAaSysComMsgId id;
        u32 leastPayload;
        Handler handle;
    };

    AaServer(AaFeaturePrint print, const char* name, std::vector<Row> rows);
    // Sends all messages except the shutdown message to one handler, if their ids don't distinguish them.
    explicit AaServer(Handler everything);

    // Called instead of logging a warning: for an id without a row, and for a payload that is too short.
    Handler onUnknown, onShort;

    // Serves until stop(), the shutdown message (after its row, if it has one) or the end of the transport.
    void run();
    // Serves one message, or none if the time is up first. Returns false when the loop must end.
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
