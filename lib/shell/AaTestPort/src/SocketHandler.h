// The EU that reads from and writes to a connection's TCP socket.
#pragma once
#include "AaTcpSilence.h"
#include "Connection.h"
#include "ShownBytes.h"

namespace testPort {
class Connection::SocketHandler {
public:
    explicit SocketHandler(Connection& connection);
    void run();

private:
    enum class Output { Empty, More, Blocked, Failed };

    void setOptions() const;
    void greet() const;
    bool receive();
    Output send();
    AaTcpSilence::Peer look();
    void countRefusals(u64 since);
    void tellRefusals();
    void tellError(const char* side, const char* what) const;
    void sample(StatisticsBlock& block, Extremes& lifetime, const char* direction, size_t bytes, u64 since);
    void printLoad() const;

    Connection& connection_;
    const Setup& setup_;
    const AaFeaturePrint print_;
    const char* const label_;
    const int socket_;
    const u32 dumpLevel_, blockSize_; // blockSize_ is 0 without statistics
    u32 sendSize_ = 8192, loadPeriod_ = 0, inputSize_;
    u64 blockedFor_ = 0, lookAt_ = 0;
    AaTcpSilence silence_;
    std::unique_ptr<u8[]> input_;
    StatisticsBlock sends_, receives_;
    ShownBytes shownSent_, shownReceived_; // used only when a dump level is set
};
} // namespace testPort
