// Ties a monitor's thread to the quota file. Without a usable file there are no limits. A reload forgets the
// overloads that are open, and tells no end of them.
#pragma once
#include "AaMessage.h"
#include "AaSysComOwnAddress.h"
#include "Limits/Publisher.h"
#include "Limits/QuotaFile.h"

namespace aaSysInfo {

Publisher brokerPublisher(const AaSysComOwnAddress& address);

// Handlers is built from the quota and a publisher.
template <class Handlers>
class ConsumptionMonitor {
public:
    ConsumptionMonitor() { initialize(); }
    // Before each sample. Anybody may write to the publisher's address; nobody needs to.
    void dropMessages() const
    {
        while (address_ && AaMessage::receive(0)) {
        }
    }
    void reloadConfiguration()
    {
        print.inf("%s: apply new configuration", __func__);
        initialize();
    }
    std::optional<Handlers> handlers;

private:
    void initialize()
    {
        handlers.reset();
        if (const auto quota = parseSysInfoXml(memoryQuotaFile))
            handlers.emplace(*quota, brokerPublisher(address_));
    }
    AaSysComOwnAddress address_;
};

} // namespace aaSysInfo
