// Prints that arrive as messages: from other nodes, and from code that cannot use the log's memory.
#include "Devices/CompressedDevices.h"
#include "System/SystemLog.h"
#include "ForeignPrints.h"
#include "AaConfigTag.h"
#include "AaForeignWords.h"
#include "AaSeverity.h"
#include "Notify.h"
#include "Print/Pipeline.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Output/ActiveDevices.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

using namespace aaSysLog::devices;

namespace {

const char* textOf(const AaMessage& message)
{
    return reinterpret_cast<const char*>(message.payload());
}

// Prints that were sent to the router's address are ignored.
bool isForRouter(const AaMessage& message)
{
    return AaSysComSicadGetCpid(message.receiver()) == AASYSLOG_ROUTER_CPID;
}

const Device* outputTo(u32 sender)
{
    auto* output = dynamic_cast<DeviceSic*>(Manager::getDeviceByVariant(EVariant_Sic));
    return output && output->leadsTo(sender) ? output : nullptr;
}

} // namespace

void aaSyslogWriteForeignLines(CSyslogService& service, const char* data, u32 length, const Device* back)
{
    std::string ended;
    if (length != 0 && data[length - 1] != '\0') { // receivers may look for the end of the last line
        ended.assign(data, length);
        data = ended.c_str();
        ++length;
    }
    if (Manager::wasSent(data, length))
        return;
    service.output.write(length, data, AASYSLOG_DOMAIN_DEFAULT, &service, aaSyslogDeviceNotify);
    Manager::outputDeviceWrite(data, length, AASYSLOG_DOMAIN_DEFAULT, back);
}

void aaSyslogHandlePrintDump(CSyslogService& service, const char* data, u32 length, u32 sender,
                             const char* caller)
{
    const u32 recommended = service.output.packetSize();
    if (length <= recommended) {
        aaSyslogWriteForeignLines(service, data, length, outputTo(sender));
        return;
    }
    selfPrint(Err, "%s Invalid PrintDumpIndMsg size=%u recommended size=%u sender=0x%X", caller, length,
              recommended, sender);
    selfPrint(Err, "%s data=%.*s", caller, int(length), data);
}

void handlePrintDump(CSyslogService& service, AaMessage& request)
{
    if (textOf(request)[0] != '\0' && !isForRouter(request))
        aaSyslogHandlePrintDump(service, textOf(request), request.size(), request.sender(),
                                "CSyslogService_HandlePrintDumpIndMsg()");
}

void handleLz4Dump(CSyslogService& service, AaMessage& request)
{
    constexpr char name[] = "CSyslogService_HandlePrintLz4DumpIndMsg";
    const std::string_view record(textOf(request), request.size());
    const std::optional<Lz4Block> block = Lz4Block::of(record);
    if (!block) {
        selfPrint(Err, "%s(): Received broken package. Dropped!", name);
        return;
    }
    const u32 mode = service.outputMode;
    if (mode == outputOff)
        return;
    if (mode != outputCompressedLocal && mode != outputCompressedRemote) {
        const std::string lines = decompress(*block);
        const SPacketsConfiguration packets = Manager::getPacketsConfiguration();
        for (std::string_view rest = lines; !rest.empty();) {
            const std::string_view packet = getNextPacket(rest, packets);
            aaSyslogWriteForeignLines(service, packet.data(), u32(packet.size()), outputTo(request.sender()));
        }
        return;
    }
    if (mode == outputCompressedRemote || !IsMasterNode())
        selfPrint(Err,
                  "%s(): sic message with msgId AASYSLOG_PRINT_LZ4_DUMP_IND_MSG should not get here: "
                  "outputMode==%d, isQoxMaster=%d. Check R&D parameters configuration.",
                  name, mode, IsMasterNode());
    if (Device* device = Manager::getDeviceByVariant(EVariant_CompressedUdp))
        static_cast<DeviceCompressedUdp*>(device)->writeCompressedPacket(record);
    else
        selfPrint(Err, "%s(): Not found UDP_LZ4 device", name);
}

void handleInterruptPrint(CSyslogService& service, AaMessage& request)
{
    const auto print = request.as<SAaSysLogPrintInd>();
    const char* text = textOf(request) + offsetof(SAaSysLogPrintInd, text);
    const int length = int(strnlen(text, request.size() - offsetof(SAaSysLogPrintInd, text)));
    char line[printLengthMax];
    const u32 limit = service.print->getMaxLength();
    int n = snprintf(line, limit, "%02u:%02u:%02u.%03u/%.*s", print.hour, print.minute, print.second,
                     print.millisecond, length, text);
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(print.logDomain); // NULL if the id is invalid
    CSyslogStorage* storage = buffer ? &buffer->storage : service.storage;
    storage->put(print.severity, std::min(u32(std::max(n, 0)), limit - 1), line, print.euId, 0,
                 printNoTimeout);
    AaSyslogService_DecrementCurrentNumberPrintI_Messages();
}

namespace {

// text need not end in a NUL.
void writeSystemText(u32 featureId, const char* text, u32 size)
{
    std::string line(text, strnlen(text, size));
    aaSysLog::systemPrinting::write(featureId, line);
    Manager::outputDeviceWrite(line.c_str(), u32(line.size() + 1), AASYSLOG_DOMAIN_SYSTEM);
}

} // namespace

void handleSystemPrint(CSyslogService&, AaMessage& request)
{
    constexpr u32 head = offsetof(SAaSysLogSystemPrintInd, line);
    if (textOf(request)[head] != '\0' && !isForRouter(request))
        writeSystemText(request.as<u32>(offsetof(SAaSysLogSystemPrintInd, featureId)), textOf(request) + head,
                        request.size() - head);
}

void handleSystemText(CSyslogService&, AaMessage& request)
{
    if (textOf(request)[0] != '\0' && !isForRouter(request))
        writeSystemText(0, textOf(request), request.size());
}

void handleSystemRegistration(CSyslogService&, AaMessage& request)
{
    auto wanted = request.as<SAaSysLogSystemFeatureReq>();
    const bool isForeign = aaIsForeignNumber(request, wanted.logCount);
    if (isForeign)
        aaTurn(wanted.featureId, wanted.logSize, wanted.logCount, wanted.responseRequired);
    const bool isName = aaTextEnds(wanted.fileName, sizeof wanted.fileName) && !strchr(wanted.fileName, '/');
    u32 status = aaSysLog::systemPrinting::featureLogFailed;
    if (!AaConfigTagIsSet(aaSysLog::systemPrinting::tagSystemLogPath))
        selfPrint(Wrn, "%s: Unable to get syslog log path, reason = %u",
                  "CSyslogService_HandleRegisterSystemFeatureBufferReqMsg", EAaConfigRet_NotFound);
    else if (isName) // the name becomes a file name in the log folder
        status = aaSysLog::systemPrinting::activateFeatureSystemLog(wanted.featureId, wanted.logSize,
                                                                    wanted.logCount, wanted.fileName);
    if (isForeign)
        status = aaSwap(status);
    if (wanted.responseRequired == 1)
        request.replyWith(AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_RESP_MSG, status)
            .send(AaSysComSicadGet(AASYSLOG_CPID, AaSysComGetOwnNid()));
}
