#include "MessageHandler.h"
#include "AaSysComAsk.h"

namespace AaNet {

void wipe(const AaMessage& message)
{
    if (u8* const payload = message.size() ? message.payload() : nullptr)
        explicit_bzero(payload, message.size());
}

MessageSender::MessageSender(unsigned short reqId, unsigned short respId, bool createComPoint)
    : ids_{reqId, respId}
{
    if (createComPoint)
        initWithNewCommunicationPoint();
}

MessageSender::~MessageSender()
{
    const AaCancelGuard cancel;
    for (AaMessage& message : messages_) {
        wipe(message);
        message.reset();
    }
    uninitComPoint();
}

void MessageSender::initWithNewCommunicationPoint()
{
    if (!comPoint_.emplace()) {
        uninitComPoint();
        return print.err("%s: Failed to initialize SysCom communication!", __func__);
    }
    own_ = AaSysComSicadGet(AaSysComSicadGetCpid(comPoint_->sicad()), AASYSCOM_NODE_LOCAL);
    peer_ = serviceAddress();
}

void MessageSender::initWithExistingCommunicationPoint(void** msg)
{
    messages_[Request].reset(std::exchange(*msg, nullptr));
    own_ = request().receiver();
    peer_ = request().sender();
}

const char* MessageSender::getMsgTypeStr(EMessageType type)
{
    return type == Request    ? "request message"
           : type == Response ? "response message"
                              : "unknown message type";
}

MessageSender::Result MessageSender::createMessage(EMessageType type, unsigned short payloadSize)
{
    messages_[type] = AaMessage::create(ids_[type], payloadSize, peer_);
    if (messages_[type])
        return Success;
    return print.fail(Failure, "%s: Failed to create %s msgId=0x%X!", __func__, getMsgTypeStr(type),
                      ids_[type]);
}

void* MessageSender::getPayload(EMessageType type, size_t leastSize) const
{
    void* const payload = messages_[type].size() >= leastSize ? messages_[type].payload() : nullptr;
    if (!payload)
        print.err("%s: Failed to get payload of %s msgId=0x%X!", __func__, getMsgTypeStr(type), ids_[type]);
    return payload;
}

MessageSender::Result MessageSender::sendMessage(EMessageType type)
{
    if (!messages_[type])
        print.err("%s: Attempting to send 0x%X message, but it doesn't exist!", __func__, ids_[type]);
    else if (!own_ || !peer_)
        print.err("%s: Attempting to send 0x%X message, but Sicad is not valid, srcSicad=0x%X, dstSicad=0x%X",
                  __func__, ids_[type], own_, peer_);
    else if (messages_[type].send(own_))
        return Success;
    return Failure;
}

MessageSender::Result MessageSender::receiveMessage(EMessageType type, unsigned timeoutMicroseconds)
{
    AaMessage message(aaSysComReceiveOnly(timeoutMicroseconds, {&ids_[type], 1}));
    if (!message)
        return print.fail(Failure, "%s: Failed to receive %s msgId=0x%X!", __func__, getMsgTypeStr(type),
                          ids_[type]);
    if (messages_[type])
        print.wrn("%s: Message exists under %s pointer! Deleting it to handle newly received message with "
                  "msgId=0x%X!",
                  __func__, getMsgTypeStr(type), ids_[type]);
    messages_[type] = std::move(message);
    return Success;
}

} // namespace AaNet
