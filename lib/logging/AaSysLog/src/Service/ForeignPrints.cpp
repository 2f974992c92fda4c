// Prints that come as messages: from other nodes, and from places that cannot reach the log's memory.
#include "ForeignPrints.h"
#include "AaConfigTag.h"
#include "AaSeverity.h"
#include "Notify.h"
#include "Pipeline.h"
#include "Request.h"
#include "SelfPrint.h"
#include "SyslogFiles.h"
#include "SyslogNetwork.h"
#include "SyslogOutput.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

using namespace aaSysLog::devices;

void aaSyslogWriteForeignLines(CSyslogService& service, const char* data, u32 length)
{
    std::string ended;
    if (length != 0 && data[length - 1] != '\0') { // whoever gets it may look for the end of the last line
        ended.assign(data, length);
        data = ended.c_str();
        ++length;
    }
    service.output.write(length, data, AASYSLOG_DOMAIN_DEFAULT, &service, aaSyslogDeviceNotify);
    Manager::outputDeviceWrite(data, length, AASYSLOG_DOMAIN_DEFAULT);
}

void aaSyslogHandlePrintDump(CSyslogService& service, const char* data, u32 length, u32 sender,
                             const char* caller)
{
    const u32 recommended = service.output.packetSize();
    if (length <= recommended) {
        aaSyslogWriteForeignLines(service, data, length);
        return;
    }
    selfPrint(Err, "%s() Invalid PrintDumpIndMsg size=%u recommended size=%u sender=0x%X", caller, length,
              recommended, sender);
    selfPrint(Err, "%s() data=%.*s", caller, int(length), data);
}

void handlePrintDump(CSyslogService& service, Request& request)
{
    if (request.payload[0] != '\0' && !request.isForRouter())
        aaSyslogHandlePrintDump(service, request.payload, request.size, request.sender(),
                                "CSyslogService_HandlePrintDumpIndMsg");
}

void handleLz4Dump(CSyslogService& service, Request& request)
{
    constexpr char name[] = "CSyslogService_HandlePrintLz4DumpIndMsg";
    constexpr u32 head = offsetof(SAaSysLogPrintLz4DumpInd, data), tail = 3;
    if (request.size < head ||
        u64(aaLoadBig<u32>(request.payload + offsetof(SAaSysLogPrintLz4DumpInd, compressedSize))) + head +
                tail >
            request.size) {
        selfPrint(Err, "%s(): Received broken package. Dropped!", name);
        return;
    }
    const u32 mode = service.outputMode;
    if (mode == 0)
        return;
    if (mode != 7 && mode != 8) {
        std::string_view lines = aaSyslogUnpack(request.payload, request.size);
        if (!lines.empty())
            aaSyslogWriteForeignLines(service, lines.data(), u32(lines.size()));
        return;
    }
    if (mode == 8 || !IsMasterNode())
        selfPrint(Err,
                  "%s(): sic message with msgId AASYSLOG_PRINT_LZ4_DUMP_IND_MSG should not get here: "
                  "outputMode==%d, isQoxMaster=%d. Check R&D parameters configuration.",
                  name, mode, IsMasterNode());
    if (Device* device = Manager::getDeviceByVariant(EVariant_CompressedUdp))
        aaSyslogForwardCompressed(*device, request.payload, request.size);
    else
        selfPrint(Err, "%s(): Not found UDP_LZ4 device", name);
}

void handleInterruptPrint(CSyslogService& service, Request& request)
{
    SAaSysLogPrintInd print;
    memcpy(&print, request.payload, offsetof(SAaSysLogPrintInd, text));
    const char* text = request.payload + offsetof(SAaSysLogPrintInd, text);
    const int length = int(strnlen(text, request.size - offsetof(SAaSysLogPrintInd, text)));
    char line[SYSLOG_PRINT_LENGTH_MAX];
    const u32 limit = service.print->lineLimit();
    int n = snprintf(line, limit, "%02u:%02u:%02u.%03u/%.*s", print.hour, print.minute, print.second,
                     print.millisecond, length, text);
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(print.logDomain); // NULL for an impossible one
    CSyslogStorage* storage = buffer ? &buffer->storage : service.storage;
    storage->put(print.severity, std::min(u32(std::max(n, 0)), limit - 1), line, print.euId, 0,
                 AA_PRINT_NO_TIMEOUT);
    aaSyslogInterruptPrintEnd();
}

namespace {

// text need not end in a NUL.
void writeSystemText(u32 featureId, const char* text, u32 size)
{
    std::string line(text, strnlen(text, size));
    aaSyslogSystemWrite(featureId, line.c_str(), u32(line.size() + 1));
    Manager::outputDeviceWrite(line.c_str(), u32(line.size() + 1), AASYSLOG_DOMAIN_SYSTEM);
}

} // namespace

void handleSystemPrint(CSyslogService&, Request& request)
{
    constexpr u32 head = offsetof(SAaSysLogSystemPrintInd, line);
    if (request.payload[head] != '\0' && !request.isForRouter())
        writeSystemText(aaLoad<u32>(request.payload + offsetof(SAaSysLogSystemPrintInd, featureId)),
                        request.payload + head, request.size - head);
}

void handleSystemText(CSyslogService&, Request& request)
{
    if (request.payload[0] != '\0' && !request.isForRouter())
        writeSystemText(0, request.payload, request.size);
}

void handleSystemRegistration(CSyslogService&, Request& request)
{
    auto wanted = request.as<SAaSysLogSystemFeatureReq>();
    const bool isName = aaTextEnds(wanted.fileName, sizeof wanted.fileName) && !strchr(wanted.fileName, '/');
    u32 status = 2;
    if (!AaConfigTagIsSet("qox.service.aasyslog.system.log.path"))
        selfPrint(Wrn, "%s: Unable to get syslog log path, reason = %u",
                  "CSyslogService_HandleRegisterSystemFeatureBufferReqMsg", EAaConfigRet_NotFound);
    else if (isName) // it becomes a file name in the log folder
        status =
            aaSyslogSystemActivateFeature(wanted.featureId, wanted.logSize, wanted.logCount, wanted.fileName);
    if (wanted.responseRequired == 1)
        request.answer(AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_RESP_MSG, status,
                       AaSysComSicadGet(AASYSLOG_CPID, AaSysComGetOwnNid()));
}
