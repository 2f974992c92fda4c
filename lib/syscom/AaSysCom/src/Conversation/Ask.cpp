#include "AaClock.h"
#include "AaRTOSApi.h"
#include "AaSysComAsk.h"
#include <vector>

AaSysComOwnAddress::AaSysComOwnAddress() : valid_(AaSysComComunicationInit(&cpid_, &queueCreated_) != 0) {}

AaSysComOwnAddress::~AaSysComOwnAddress()
{
    if (!valid_)
        return;
    const AaRtos::ThreadStays stays;
    // A thread that a shutdown message ends no longer owns its addresses, and another thread may own them.
    if (AaSysComUserQueryEuid(cpid_) == AaProEuCurrent())
        AaSysComUserDeregister(cpid_);
    if (!queueCreated_)
        return;
    AaRtos::keepMessagesWithoutQueue(); // the answer must outlive the queue
    AaSysComMsgQueueDelete();
}

AaMessage AaAsker::await(std::initializer_list<TAaSysComMsgId> ids, u32 microseconds) const
{
    if (!own_)
        return {};
    const u64 end = aaNow() + u64(microseconds) * 1000;
    // The queue can only be searched by id. A message with such an id for another address of this thread goes
    // back into the queue. A late answer to an address that the thread no longer owns is dropped.
    std::vector<AaMessage> others;
    AaMessage answer;
    for (u32 left = microseconds; (answer = AaMessage(aaSysComReceiveOnly(left, ids)));) {
        const TAaSysComCpid cpid = AaSysComSicadGetCpid(answer.receiver());
        if (cpid == AaSysComSicadGetCpid(address()) || answer.id() == AASYSCOM_EU_SHUTDOWN_MSG)
            break;
        if (AaSysComUserQueryEuid(cpid) == AaProEuCurrent())
            others.push_back(std::move(answer));
        answer.reset();
        if (microseconds != AASYSCOM_WAIT_FOREVER) {
            const u64 now = aaNow();
            if (now >= end)
                break;
            left = u32((end - now) / 1000);
        }
    }
    for (AaMessage& other : others)
        other.send();
    return answer;
}

AaMessage AaAsker::ask(AaMessage request, u32 microseconds, TAaSysComMsgId answerId) const
{
    const TAaSysComMsgId id = answerId ? answerId : TAaSysComMsgId(request.id() + 1);
    return send(std::move(request)) ? await({id}, microseconds) : AaMessage();
}
