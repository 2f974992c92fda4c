// Prints and requests that travel as messages to the logging service.
#include "AaRTOSApi.h"
#include "AaSysComAsk.h"
#include "AaSysComPoolRoom.h"
#include "AaSysLogMsg.h"
#include "AaSysMbInfo.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Service/Service.h"
#include "Pipeline.h"
#include "PrintGuard.h"
#include "PrintText.h"
#include "Printer.h"
#include "Node/ProcessState.h"
#include "SelfPrint.h"
#include "Storage/StorageLock.h"
#include "UtcClock.h"
#include <cstring>

namespace {

// Counts one more interrupt print on its way to the service; false if the quota has no room for it.
bool interruptPrintBegin(SAaSysLogShared& shared)
{
    StorageBusy busy; // a signal handler must not wait for the thread that it interrupts
    if (!busy.first())
        return false;
    // Test and increment happen under one lock, so that two printers can't both take the last
    // place. With a maximum of 3 and 3 prints on their way, the next one is refused.
    AaSharedLock lock(&shared.interruptPrintMutex);
    if (!lock.held() || shared.currentNumberPrintI >= shared.maxNumberPrintI)
        return false;
    shared.currentNumberPrintI += 1;
    return true;
}

// Gives back a place that interruptPrintBegin took. The count may already be 0, because
// aaSyslogInterruptPrintsForget clears it while prints are still on their way, and it must not go
// below that.
void interruptPrintEnd(SAaSysLogShared& shared)
{
    StorageBusy busy;
    AaSharedLock lock(&shared.interruptPrintMutex);
    if (shared.currentNumberPrintI != 0)
        shared.currentNumberPrintI = shared.currentNumberPrintI - 1;
}

// Comes before the count is taken, so a print refused here has no place to give back.
bool interruptPrintAllowed(u32 severity)
{
    return !aaSyslogIsLimitedMode() && !rtos_isInterrupted() &&
           aaSyslogTakes(severity, CSyslogFilter::getPrintPriority(severity));
}

// True if this node's broker sees the broker's server, which runs on the master. At a start, the master may
// be up before the broker has found it.
bool isMasterThere()
{
    const SAaSysMbLocalInfo info = aaMbInfo();
    // On the master the two node ids are equal, so it counts as there even while the broker has no
    // server.
    return info.serverOnline != 0 || info.masterNid == info.ownNid;
}

// The message id is the whole request; the four zero bytes only give it a payload.
void sendToLocalService(u16 id)
{
    u32 nothing = 0;
    AaSysComMsgSendC(id, &nothing, sizeof nothing, aaSyslogLocalAddress(), AASYSCOM_ADDRESS_ANY, 0);
}

} // namespace

// A print that AaSysLogPrintI has sent stays in the count until this gives its place back. Without
// the shared memory there is no count, and nothing happens.
void AaSyslogService_DecrementCurrentNumberPrintI_Messages()
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        interruptPrintEnd(*shared);
}

// Clears the count whatever is still on its way. A decrement that comes later for such a print
// finds 0 and leaves it.
void aaSyslogInterruptPrintsForget()
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->currentNumberPrintI = 0;
}

// A maximum below the present count refuses new prints until enough places are given back; 0
// refuses all of them.
void AaSyslogService_SetMaxNumberPrintI_Messages(u32 maximum)
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->maxNumberPrintI = maximum;
}

// Taking a place in the quota is the last of the tests, because from then on a return without
// sending must give it back. After sending, the place stays taken.
void AaSysLogPrintI(u32 severity, const char* format, ...)
{
    PrintersInside inside;
    SAaSysLogShared* shared = aaSyslogShared();
    if (!shared || !interruptPrintAllowed(severity) || !interruptPrintBegin(*shared))
        return;
    // Read once, so that the size of the message and the limit given to PrintText agree even if
    // the shared value changes in between.
    u32 room = shared->printLength;
    u32 service = AaSysComSicadGet(AASYSLOG_CPID, AaSysComGetOwnNid());
    void* message =
        AaSysComMsgCreateInitialized(AASYSLOG_PRINT_IND_MSG, room + u32(sizeof(SAaSysLogPrintInd)), service);
    if (!message) { // without room for messages, the print is lost, but the process goes on
        interruptPrintEnd(*shared);
        return;
    }
    auto print = static_cast<SAaSysLogPrintInd*>(AaSysComMsgGetPayload(message));
    // The clock writes straight into the fields before euId, which have to take up exactly the
    // size of an SAaTime. If they no longer do, the build stops here.
    static_assert(sizeof(SAaTime) == offsetof(SAaSysLogPrintInd, euId));
    AaLocalTimeGet(reinterpret_cast<SAaTime*>(print));
    print->euId = aaPrinterThreadId();
    print->logDomain = aaSyslogProcess.domain;
    print->severity = severity;
    va_list arguments;
    va_start(arguments, format);
    PrintText(print->text, room).format(format, arguments);
    va_end(arguments);
    AaSysComMsgSendS(&message, service);
}

// Formats the complete line in this process, prefix included, and addresses it to the logging
// service of the master node.
void AaSysLogSystemPrint(u32 severity, u32 featureId, const char* format, ...)
{
    va_list arguments;
    // Without room in the pool, the line only goes into the process's own log, because a thread may print
    // faster than the service reads.
    const bool hasRoom = aaSysComPoolHasRoom();
    // Without room, the line goes only into the own log. With room but no master, it goes there
    // and is sent as well, since the message may not arrive. With both, it is only sent.
    if (!hasRoom || !isMasterThere()) {
        va_start(arguments, format);
        AaSysLogVPrintE(severity == EAaSysLogSystemSeverity_Inf ? Inf : Err, featureId, format, arguments);
        va_end(arguments);
    }
    if (!hasRoom)
        return;
    PrintGuard guard;
    if (!guard.isPrintAllowed())
        return;
    char line[512];
    PrintersInside inside;
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_DEFAULT);
    bool withName = AaSysLogIsEuNamePrintingEnabled() == 1;
    // Prefix and text share the 512 bytes. A prefix of 80 characters, for instance, leaves
    // PrintText 432 bytes, and it starts where the prefix ends.
    u32 prefix = formatPrintSystemPart(line, sizeof line, buffer ? buffer->print.unitId : "",
                                       aaPrinterEeName(), aaUtcNow(), aaPrinterThreadId(),
                                       withName ? aaPrinterThreadName() : nullptr, severity);
    // Started anew, because the list used for the own log is spent once its arguments have been
    // read.
    va_start(arguments, format);
    u32 total = prefix + PrintText(line + prefix, u32(sizeof line) - prefix)
                             .feature(featureId)
                             .format(format, arguments)
                             .length();
    va_end(arguments);

    u32 length = total + 3; // with the line end and the NUL
    // From 509 on, the line end and the NUL no longer fit behind the text. A cut text has a total
    // of 512: the mark and its NUL go to the bytes 506 to 509, which leaves 509 characters, and
    // with the line end and the NUL these fill exactly 512 bytes.
    if (total >= 509) {
        memcpy(line + total - 6, ".^.", 4);
        length = total;
    }
    auto message = AaSysComMsgCreate(AASYSLOG_SYSTEM_PRINT_IND_MSG, length + 8,
                                     AaSysComSicadGet(AASYSLOG_CPID, AASYSCOM_NODE_MASTER));
    if (!message)
        return;
    auto print = static_cast<SAaSysLogSystemPrintInd*>(AaSysComMsgGetPayload(message));
    print->severity = severity;
    print->featureId = featureId;
    snprintf(print->line, length, "%s\r\n", line);
    AaSysComMsgSendS(&message, aaSyslogLocalAddress());
}

// Returns after sending; no answer of the service is awaited.
void AaSysLogFreezeRuntimeLog(void)
{
    sendToLocalService(AASYSLOG_RUNTIME_FREEZE_REQ_MSG);
}
void AaSysLogUnfreezeRuntimeLog(void)
{
    sendToLocalService(AASYSLOG_RUNTIME_UNFREEZE_REQ_MSG);
}

// The SYSTEM log of a feature.
namespace {

// An answer of the master is returned in the same u32 as it came, so a caller may also see values
// that are not listed here.
enum FeatureResult : u32 { featureOk = 0, featureInvalid = 2, featureNoAnswer = 4, featureNoMaster = 5 };

bool isRequestValid(const char* name, u32 featureId, const char* fileName, u32 logSize, u32 logCount)
{
    if (featureId == 0 || !fileName || logSize == 0 || logCount == 0) {
        selfPrint(Err, "%s: Invalid parameters, featureId = %u, fileName = %p, logSize = %u, logCount = %u",
                  name, featureId, static_cast<const void*>(fileName), logSize, logCount);
        return false;
    }
    // strnlen looks at no more than 64 bytes, so a name without a NUL among them is refused too.
    // The longest name that passes has 63 characters.
    size_t length = strnlen(fileName, 64);
    if (length == 0 || length == 64) {
        selfPrint(Err, "%s: Invalid fileName lenght = %u, allowed maximum = %u", name, u32(length), 64);
        return false;
    }
    return true;
}

u32 requestFeatureBuffer(const char* name, u32 featureId, const char* fileName, u32 logSize, u32 logCount,
                         u32 responseRequired)
{
    const AaAsker asker;
    if (!asker) {
        selfPrint(Err, "%s: AaSysComMsgQueueCreate failed", name);
        return featureNoAnswer;
    }
    SAaSysLogSystemFeatureReq request{featureId, logSize, logCount, responseRequired};
    aaCopyText(request.fileName, fileName);
    if (!asker.send(AaMessage::with(AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_REQ_MSG, request,
                                    AaSysComSicadGet(AASYSLOG_CPID, AASYSCOM_NODE_MASTER))))
        return featureNoAnswer;
    // Here featureOk says only that the request was sent, not that the master has registered the
    // buffer.
    if (responseRequired != 1)
        return featureOk;

    // The error text below names the same 5 seconds, so the two must change together.
    constexpr u32 patienceUs = 5'000'000;
    const AaMessage answer = asker.await({AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_RESP_MSG}, patienceUs);
    // An answer too short for a status is treated like a missing one, as reading it would go past
    // its end.
    if (answer.size() >= sizeof(u32))
        return answer.as<u32>();
    selfPrint(Err,
              "%s: Timeout(5 seconds) while waiting for AASYSLOG_REGISTER_SYSTEM_FEATURE_BUFFER_RESP_MSG!",
              name);
    return featureNoAnswer;
}

} // namespace

u32 AaSysLogRegisterSystemFeatureBuffer(u32 featureId, const char* fileName, u32 logSize, u32 logCount,
                                        u32 waitForResponse)
{
    constexpr char name[] = "AaSysLogRegisterSystemFeatureBuffer";
    if (!isRequestValid(name, featureId, fileName, logSize, logCount))
        return featureInvalid;
    // Only tests whether the configuration knows a master yet. The number itself is not used,
    // because the request is addressed by AASYSCOM_NODE_MASTER.
    u16 master = 0;
    if (u32 result = AaConfigTagGetU16(aaTagMasterNid, &master); result != EAaConfigRet_Ok) {
        selfPrint(Err,
                  "%s: Masternid not set yet! System feature buffer can't be registered, return code = %u",
                  name, result);
        return featureNoMaster;
    }
    u32 status = requestFeatureBuffer(name, featureId, fileName, logSize, logCount, waitForResponse);
    selfPrint(Inf, "%s: Completed with status = %d", name, status);
    return status;
}

// Skips the test for a known master and asks for no response, so its featureOk means no more than
// a sent request.
u32 AaSysLogRegisterSystemFeatureBufferUnsafe(u32 featureId, const char* fileName, u32 logSize, u32 logCount)
{
    constexpr char name[] = "AaSysLogRegisterSystemFeatureBufferUnsafe";
    if (!isRequestValid(name, featureId, fileName, logSize, logCount))
        return featureInvalid;
    return requestFeatureBuffer(name, featureId, fileName, logSize, logCount, 0);
}
