// The master node publishes, through the message broker, an address on the board's internal network. Other
// nodes can send their prints there directly by UDP. Use this object only in the service EU.
#pragma once
#include "AaMessage.h"
#include "Output/OutputMode.h"

namespace aaSysLog {

class ConfigurationBroker {
public:
    void init(bool isMaster); // once the node's id and R&D values are known
    void stop();
    void handleConfigurationInd(const AaMessage& indication) const;
    void handleConfigTimer();

private:
    bool initConfiguration(); // false if a later try may succeed
    void readConfiguration();
    void publishConfiguration();
    void setConfigTimer();

    bool isMaster_ = false, isPublished_ = false;
    u32 ownAddress_ = 0; // 0 before init
    u32 timer_ = 0, triesLeft_ = 30;
    u32 changeIndication_ = 0;
    devices::SAaSysLogDirectUdpOutputConfiguration configuration_{};
};
inline constinit ConfigurationBroker configurationBroker;

} // namespace aaSysLog
