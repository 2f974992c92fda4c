#include "DeviceRemoteUdp.h"
#include "AaFormat.h"
#include "Lines/SyslogLines.h"
#include "Print/UtcClock.h"
#include "SelfPrint.h"

namespace aaSysLog::devices {

namespace {

constexpr size_t largestDatagram = 2048, lengthRoom = 10;
constexpr u32 userFacility = 8, rfcWarning = 4;
constexpr std::pair<std::string_view, u32> rfcSeverities[] = {
    {"DBG", 7}, {"INF", 6}, {"WRN", rfcWarning}, {"ERR", 3}, {"VIP", 0}};

enum ScanStatus { scanned = 0, noBlank = 1, noDash = 2, noSeverity = 3 };

// Finds the EE name and the severity in "07 UNIT1-0-eeprog <time> 1A2B INF/text".
ScanStatus scan(std::string_view line, std::string& procId, u32& rfcSeverity)
{
    constexpr size_t behindNumber = 3, behindTime = 33, severityLength = 3;
    const size_t blank = line.find(' ', behindNumber);
    if (blank == line.npos)
        return noBlank;
    const size_t dash = line.rfind('-', blank);
    if (dash == line.npos)
        return noDash;
    for (size_t slash = line.find('/', dash + behindTime); slash != line.npos;
         slash = line.find('/', slash + 1))
        for (auto [text, severity] : rfcSeverities)
            if (line.substr(slash - severityLength, severityLength) == text) {
                procId = blank > dash + 1 ? line.substr(dash + 1, blank - dash - 1) : "-";
                rfcSeverity = severity;
                return scanned;
            }
    return noSeverity;
}

} // namespace

DeviceRemoteUdp::DeviceRemoteUdp(const AaSysLogRemoteSyslogStartReq& request)
    : DeviceUdp(Unnamed{}, IpAddr(request.destinationAddress), request.destinationPort, IpAddr(0u),
                request.dscp),
      logFormat_(request.logFormat), korvaId_(request.korvaId), isOneLinePerDatagram_(request.dscp != 0),
      hostName_(request.sourceAddress)
{
    setName("DeviceRemoteUdp",
            "name=UDP_Remote variant=%u type=%u domain=%u Address=<QOXMCU_65>%s</QOXMCU_65> port=%u "
            "bindAddress=<QOXMCU_65>%s</QOXMCU_65>, dscp=%u",
            getVariant(), getType(), getLogDomain(), getAddress().getString().c_str(), getPort(),
            IpAddr(0u).getString().c_str(), request.dscp);
}

EWriteResult DeviceRemoteUdp::write(const char* data, u32 length)
{
    if (logFormat_ == EAaSysLogLogFormat_Plain)
        return DeviceUdp::write(data, length);
    SyslogLines lines(data, length);
    for (std::string_view line; lines.next(line);)
        if (!line.empty())
            writeRfc(line);
    return EWriteResult_Ok;
}

std::string DeviceRemoteUdp::createRfcHeader(std::string_view line) const
{
    std::string procId = "UNKNOWN";
    u32 severity = rfcWarning;
    // Lines with this print's own text are not reported: if the unit name is unusual, no line of this node
    // can be scanned, and each report would cause the next.
    constexpr char complaint[] = "Write Syslog Remote Rfc Log scan failed";
    if (const ScanStatus status = scan(line, procId, severity);
        status != scanned && line.find(complaint) == line.npos)
        selfPrint(Wrn, "%s: %s status=%d Log: %.*s", "writeRfc", complaint, status, int(line.size()),
                  line.data());
    const SAaSysLogTime t = aaUtcNow();
    return aaFormat("<%u>1 %04u-%02u-%02uT%02u:%02u:%02u.%03uZ %.40s KORVA-%u %.8s BTSSYSLOG - ",
                    userFacility + severity, t.year, t.month, t.day, t.hour, t.minute, t.second,
                    t.microsecond / 1000, hostName_.c_str(), korvaId_, procId.c_str());
}

void DeviceRemoteUdp::writeRfc(std::string_view line)
{
    std::string record = createRfcHeader(line);
    record += line.substr(0, largestDatagram - lengthRoom - record.size());
    if (isOneLinePerDatagram_) {
        DeviceUdp::write(record.data(), u32(record.size()));
        return;
    }
    if (datagram_.size() + lengthRoom + record.size() >= largestDatagram)
        flushBuffer();
    datagram_ += std::to_string(record.size()) + ' ' + record;
}

void DeviceRemoteUdp::flushBuffer()
{
    if (!datagram_.empty())
        DeviceUdp::write(datagram_.data(), u32(datagram_.size()));
    datagram_.clear();
}

} // namespace aaSysLog::devices
