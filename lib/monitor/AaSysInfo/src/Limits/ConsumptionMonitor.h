// Connects a monitor's thread to the quota file. Without a usable file there are no limits. A reload forgets
// the present overloads, and no end is published for them.
#pragma once
#include "AaMessage.h"
#include "AaSysComOwnAddress.h"
#include "Limits/Publisher.h"
#include "Limits/QuotaFile.h"

namespace aaSysInfo {

Publisher brokerPublisher(const AaSysComOwnAddress& address);

// Handlers is constructed from the quota and a publisher.
template <class Handlers>
class ConsumptionMonitor {
public:
    ConsumptionMonitor() { initialize(); }
    // Call before each sample: it discards messages that other processes sent to the publisher's address.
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
