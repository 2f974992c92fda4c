// Shared by the parts of the service.
#pragma once
#include "AaFeaturePrint.h"
#include "AaSNTPMsg.h"
#include "AaSysComTypes.h"
#include "AaWire.h"
#include <string>

// Marks an address in a print, so that tools can make logs anonymous.
#define MARKED(format) "<QOXMCU_65>" format "</QOXMCU_65>"

namespace sntp {

constexpr AaFeaturePrint print{aaRadKey("AaSNTP")};
constexpr TAaSysComSicad serviceAddress = u32(AASYSCOM_NODE_LOCAL) << 16 | AASNTP_CPID;
constexpr char noAddress[] = "0.0.0.0";
constexpr char standardFile[] = "/ram/ntp.conf";
constexpr char oneShotFile[] = "/ram/ntp.oneshot.conf";

template <size_t size>
std::string textOf(const char (&field)[size])
{
    return {field, aaTextLength(field, size - 1)};
}

struct Address {
    explicit Address(const std::string& text);
    explicit operator bool() const { return family != 0; }
    bool operator==(const Address&) const = default;

    int family = 0; // AF_INET, AF_INET6, or 0 if the text is no address
    u8 bytes[16] = {};
};

bool IsAaSNTPDBGFlagSet();
u32 connectionStatus();
void setConnected();

void createServiceEu();
void registerSnapshotFile();

} // namespace sntp
