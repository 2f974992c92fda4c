#include "AaClock.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "Print/PrintGuard.h"
#include "AaMessage.h"
#include "AaSysLogMsg.h"
#include "Node/SharedState.h"
#include "Service/Service.h"
#include "PlainDevices.h"
#include "SelfPrint.h"
#include <algorithm>
#include <cstring>
#include <optional>

namespace aaSysLog::devices {

namespace {

// A service must never send its prints to itself.
bool isUsable(u32 target, u32 own)
{
    constexpr char name[] = "DeviceSic";
    if (target == 0) {
        selfPrint(Wrn, "%s(): Cannot open Sic device when sicAddress=0!", name);
        return false;
    }
    bool isOwn = target == own || target == aaSyslogLocalAddress();
    if (!isOwn && !(IsMasterNode() && target == AaSysComSicadGet(AASYSLOG_CPID, AASYSCOM_NODE_MASTER)))
        return true;
    selfPrint(Wrn, "%s(): OUT FAILED sic address set to AaSysLog sic=0x%X", name, target);
    return false;
}

} // namespace

DeviceSic::DeviceSic(Unnamed, u32 targetAddress)
    : Device(everyDomain), target_(targetAddress), own_(AaSysComSicadGet(AASYSLOG_CPID, AaSysComGetOwnNid())),
      constructed_(isUsable(targetAddress, own_))
{
}

DeviceSic::DeviceSic(u32 targetAddress) : DeviceSic(Unnamed{}, targetAddress)
{
    setName("DeviceSic", "name=Sic variant=%u type=%u domain=%u Address=0x%X", EVariant_Sic, 1,
            getLogDomain(), target_);
}

bool DeviceSic::leadsTo(u32 service) const
{
    const SAaSysComInfo* info = aaSysComInfo();
    const bool isMaster = info && aaSysComNid(target_) == AASYSCOM_NODE_MASTER;
    return service == (isMaster ? aaSysComAddress(aaSysComCpid(target_), info->masterNid) : target_);
}

void DeviceSic::send(u16 messageId, const void* data, u32 length)
{
    if (!aaSysComPoolHasRoomFor(nullptr, length, AASYSLOG_CPID)) // the target does not read
        return;
    // If the router cannot deliver a packet, it prints this, and the print would become the next packet, and
    // so on forever. So the router may print about only one packet a minute.
    std::optional<PrintGuard> silence;
    if (const u64 now = aaNow(); now < silentUntil_)
        silence.emplace();
    else
        silentUntil_ = now + 60 * aaSecond;
    length = std::min(length, AaSysComMsgGetMaxPayload());
    AaMessage message(AaSysComMsgCreate(messageId, length, target_));
    if (!message)
        return;
    memcpy(message.payload(), data, length);
    AaSysComMsgSetApf2B(message.get());
    message.send(own_);
}

EWriteResult DeviceSic::write(const char* data, u32 length)
{
    send(AASYSLOG_PRINT_DUMP_IND_MSG, data, length);
    return EWriteResult_Ok;
}

} // namespace aaSysLog::devices
