// One request and its response, for the client and the service. Remaining messages are wiped at the end,
// because they may contain a password or a hash, and every process can read the pool.
#pragma once
#include "AaMessage.h"
#include "AaSysComOwnAddress.h"
#include "Rules.h"

namespace AaNet {

inline constexpr u32 patienceSeconds = 30, patienceMicroseconds = patienceSeconds * 1'000'000;

inline TAaSysComSicad serviceAddress()
{
    return AaSysComSicadGet(AANET_SERVICE_CPID, AASYSCOM_NODE_LOCAL);
}

void wipe(const AaMessage& message);

class MessageSender {
public:
    enum EMessageType { Request, Response };
    enum Result { Success, Failure };

    MessageSender(unsigned short reqId, unsigned short respId, bool createComPoint);
    ~MessageSender();

    void initWithNewCommunicationPoint();
    void initWithExistingCommunicationPoint(void** msg); // takes ownership of a received request
    void uninitComPoint() { comPoint_.reset(); }
    bool isSysComInternallyInitialized() const { return comPoint_.has_value(); }

    Result createMessage(EMessageType type, unsigned short payloadSize); // zeroed
    Result sendMessage(EMessageType type);
    Result receiveMessage(EMessageType type, unsigned timeoutMicroseconds);
    void* getPayload(EMessageType type, size_t leastSize) const; // NULL if it is shorter
    static const char* getMsgTypeStr(EMessageType type);

    const AaMessage& request() const { return messages_[Request]; }

private:
    std::optional<AaSysComOwnAddress> comPoint_;
    AaMessage messages_[2];
    const TAaSysComMsgId ids_[2];
    TAaSysComSicad own_ = 0, peer_ = 0;
};

template <class Req, class Resp>
class TypedMessageSender : public MessageSender {
public:
    using MessageSender::MessageSender;
    Req* getReqPayload() const { return request_; }
    Resp* getRespPayload() const { return response_; }

protected:
    template <class T>
    Result point(T*& payload, EMessageType type)
    {
        payload = static_cast<T*>(getPayload(type, sizeof(T)));
        return payload ? Success : Failure;
    }

    Req* request_ = nullptr;
    Resp* response_ = nullptr;
};

template <class Req, class Resp>
class ClientMessageHandler : public TypedMessageSender<Req, Resp> {
    using enum MessageSender::EMessageType;
    using enum MessageSender::Result;

public:
    ClientMessageHandler(unsigned short reqId, unsigned short respId)
        : TypedMessageSender<Req, Resp>(reqId, respId, true)
    {
    }

    MessageSender::Result createRequest(unsigned extraSize)
    {
        if (!this->isSysComInternallyInitialized())
            return print.fail(Failure, "%s: SysCom is not initialized for this object!", __func__);
        return this->createMessage(Request, sizeof(Req) + extraSize) ? Failure
                                                                     : this->point(this->request_, Request);
    }
    MessageSender::Result sendRequest() { return this->sendMessage(Request); }
    MessageSender::Result waitForResponse(unsigned timeoutMicroseconds)
    {
        return this->receiveMessage(Response, timeoutMicroseconds) ? Failure
                                                                   : this->point(this->response_, Response);
    }
};

template <class Req, class Resp>
class ServerMessageHandler : public TypedMessageSender<Req, Resp> {
    using enum MessageSender::EMessageType;
    using enum MessageSender::Result;

public:
    ServerMessageHandler(unsigned short reqId, unsigned short respId)
        : TypedMessageSender<Req, Resp>(reqId, respId, false)
    {
    }

    // Fails for a request that is too short, but takes ownership of it, so that it can be answered.
    MessageSender::Result initWithReqData(void** msg)
    {
        if (!msg || !*msg)
            return print.fail(Failure, "%s: Passed %smessage pointer is null!", __func__,
                              msg ? "" : "pointer to ");
        this->initWithExistingCommunicationPoint(msg);
        return this->point(this->request_, Request);
    }
    MessageSender::Result createResponse()
    {
        return this->createMessage(Response, sizeof(Resp)) ? Failure : this->point(this->response_, Response);
    }
    MessageSender::Result sendResponse() { return this->sendMessage(Response); }
};

} // namespace AaNet
