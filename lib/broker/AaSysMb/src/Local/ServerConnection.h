// The local broker's connection to the broker server on the master node.
//
// Tag observers learn the master node and then send the local broker a command. The broker asks the server
// for a connection every 2 s until it gets one. Until then, the global zone is limited to this node. After
// each connection, the broker hands over all global items of its node to the server, with a list that shows
// the server whether all have arrived.
//
// A new connection is also the only repair. The broker connects and hands over again when the server has
// restarted or has removed this node, when the server's node is gone, and when the counts show that commands
// were lost in either direction. In the last case, the server keeps its records and the connection stays in
// use, so the other nodes notice nothing.
#pragma once
#include "AaSysMbCommand.h"
#include "SentOn.h"
#include "ServerWatch.h"
#include "Storage.h"
#include <optional>

class AaMbServerConnection {
public:
    AaMbServerConnection(AaMbStore<SAaSysMbLocalPublication>& publications,
                         AaMbStore<SAaSysMbLocalSubscription>& subscriptions)
        : publications_(publications), subscriptions_(subscriptions)
    {
    }

    TAaSysComSicad localAddress() const { return localAddress_; }
    TAaSysComSicad serverAddress() const { return serverAddress_; }
    bool isOnline() const;
    bool isOnThisNode() const; // whether the server is; commands to it can't get lost then

    void masterChanged(TAaSysComNid master); // 0: there is no master
    void acknowledged(void* message);
    u32 watch(); // returns the microseconds until the next call
    void answered(void* message);
    void undelivered(const SAaSysComCommErrorNotif& notification);
    // Sends a client's global command on to the server. Returns false if this broker must handle it.
    bool redirect(const AaMbCommand& command);
    void arrived() { watch_.noteArrived(); } // counts a command of the server
    // Returns the clients' commands that the server will not answer any more: those sent before the last
    // question that it has answered or, without a connection, all.
    AaMbSentOn::Items takeLost()
    {
        return sentOn_.takeBefore(isOnline() ? watch_.answeredQuestion() : ~u64(0));
    }
    // Returns the command that this one answers, and before it the older commands, which are lost.
    AaMbSentOn::Items takeUpTo(const AaMbCommand& answer) { return sentOn_.takeUpTo(answer); }
    void noteLoss() { watch_.noteLoss(); }
    // Sends a command to the server.
    bool sendCommand(TAaSysComMsgId command, SAaSysMbHeader header, const void* data = nullptr);

private:
    void connect(u32 timeoutUs); // prints an error after this time without an answer; 0: never
    u32 awaitServer();
    void missServer();
    void reconnect();
    void resume();
    AaMessage indication(u32 ch) const;
    void handOver(bool listWanted);
    u32 toServerTime(u64 moment) const;

    AaMbStore<SAaSysMbLocalPublication>& publications_;
    AaMbStore<SAaSysMbLocalSubscription>& subscriptions_;
    TAaSysComSicad localAddress_ = 0x0F010000u | AASYSMB_LOCAL_CPID;
    TAaSysComSicad serverAddress_ = 0;
    u64 startTicks_ = 0;
    u32 timeoutUs_ = 0;
    bool isResuming_ = false;
    std::optional<u32> serverAhead_; // how far its clock is ahead in ms; older servers don't send it
    AaMbServerWatch watch_;
    AaMbSentOn sentOn_;
};

// Stops asking the server for a connection.
void AaSysMbDeleteServerConnectionTimers();

// Observes the tags with the node ids and the local broker's readiness.
void AaSysMbLocalConfigListener(const char* name, const void* value, u32 length);
std::optional<TAaSysComNid> aaMbNextMaster(); // takes the next change of the master node; 0: no master
void aaMbForgetNodes();                       // call after unregistering the observer
