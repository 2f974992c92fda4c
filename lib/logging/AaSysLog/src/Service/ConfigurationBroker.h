// The master node tells all others, through the message broker, where they could send their prints straight
// by UDP: to its address on the board's internal network. It belongs to the service EU.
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
    bool initConfiguration(); // false: worth another try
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
