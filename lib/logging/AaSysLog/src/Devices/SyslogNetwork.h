// Prints from and to the outside: receivers, compressing and remote devices, the search for texts, and the
// configuration of direct output.
#pragma once
#include "Device.h"
#include "AaSysLogMsg.h"
#include <memory>
#include <string_view>

class IpAddr;
struct CSyslogService;

// Receivers.
bool startLinuxLogListener(); // prints of Linux programs
void stopLinuxLogListener();
// Prints of other nodes; returns at once. lock is held while lines are written.
void aaSyslogDumpReceiverStart(CSyslogService* service);
void aaSyslogDumpReceiverStop();
// A packet of AASYSLOG_PRINT_LZ4_DUMP_IND_MSG, unpacked; empty when it is damaged. Valid until the next call.
std::string_view aaSyslogUnpack(const void* payload, u32 size);

// Sends such a packet on as it is, through a device of makeCompressedUdp.
void aaSyslogForwardCompressed(aaSysLog::devices::Device& device, const void* payload, u32 size);

// Devices. NULL: not available.
namespace aaSysLog::devices {
std::unique_ptr<Device> makeCompressedUdp(const IpAddr& address, u32 port, const IpAddr& bindAddress,
                                          const SPacketsConfiguration& packets);
std::unique_ptr<Device> makeCompressedSic(u32 targetAddress, const SPacketsConfiguration& packets);
std::unique_ptr<Device> makeRemoteUdp(const AaSysLogRemoteSyslogStartReq& request);
} // namespace aaSysLog::devices

// Search for texts in prints; every request is answered.
void aaSyslogSearchRegister(void* message);
void aaSyslogSearchUnregister(void* message);
void aaSyslogSearchRadChanged(u32 key, u32 value);

// Configuration of direct output, on the message broker.
void aaSyslogDirectOutputInit(bool isMaster);
void aaSyslogDirectOutputIndication(void* message);
void aaSyslogDirectOutputTimer();
void aaSyslogDirectOutputStop();
