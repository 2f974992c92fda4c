#include "AaSysComServer.h"
#include "AaRTOSApi.h"
#include "AaSysComInternal.h"

AaServer::AaServer(AaFeaturePrint print, const char* name, std::vector<Row> rows)
    : print_(print), name_(name), rows_(std::move(rows))
{
}

AaServer::AaServer(Handler everything) : onUnknown(std::move(everything)), print_{0}, name_("") {}

void AaServer::run()
{
    while (serve(AASYSCOM_WAIT_FOREVER)) {
    }
}

bool AaServer::serve(u32 microseconds)
{
    if (isOver_)
        return false;
    if (AaMessage message = AaMessage::receive(microseconds))
        dispatch(message);
    else if (!AaRtos::canReceive())
        stop();
    return !isOver_;
}

void AaServer::dispatch(AaMessage& message)
{
    const TAaSysComMsgId id = message.id();
    if (id == AASYSCOM_EU_SHUTDOWN_MSG)
        stop();
    const auto row = std::ranges::find(rows_, id, &Row::id);
    if (row == rows_.end()) {
        if (id == AASYSCOM_EU_SHUTDOWN_MSG)
            return;
        if (onUnknown)
            return onUnknown(message);
        if (aaSysComShouldLogRefusal(message.get()))
            print_.wrn("%s: unknown message 0x%04X from 0x%08X", name_, id, message.sender());
        return;
    }
    if (message.size() >= row->leastPayload)
        return row->handle(message);
    if (onShort)
        return onShort(message);
    if (aaSysComShouldLogRefusal(message.get()))
        print_.wrn("%s: message 0x%04X from 0x%08X has %u bytes of %u", name_, id, message.sender(),
                   message.size(), row->leastPayload);
}
