// Streams all lines to a syslog server, unchanged or each with an RFC 5424 header. If a traffic class is set,
// each line with a header has its own datagram. Otherwise a datagram holds several, each after its length.
#pragma once
#include "AaSysLogMsg.h"
#include "PlainDevices.h"

namespace aaSysLog::devices {

enum EAaSysLogLogFormat : u32 { EAaSysLogLogFormat_Plain = 1, EAaSysLogLogFormat_Rfc5424 = 2 };

class DeviceRemoteUdp final : public DeviceUdp {
public:
    explicit DeviceRemoteUdp(const AaSysLogRemoteSyslogStartReq& request); // the request must be valid
    ~DeviceRemoteUdp() override { flushBuffer(); }

    EWriteResult write(const char* data, u32 length) override;
    void flushBuffer() override;

private:
    void writeRfc(std::string_view line);
    std::string createRfcHeader(std::string_view line) const;

    u32 logFormat_, korvaId_;
    bool isOneLinePerDatagram_;
    std::string hostName_, datagram_;
};

} // namespace aaSysLog::devices
