// Large messages and routes of the UNIX-socket link for a test script: one order a line, one answer a line.
// Numbers are decimal. Byte i of a payload is i modulo 251.
#include "AaSysComLink.h"
#include "Partner.h"

namespace {

constexpr u32 period = 251;
u32 ownAddress;

void send(u32 receiver, u16 id, u32 size)
{
    void* message = AaSysComLargeMsgCreate(id, size, receiver);
    auto* payload = static_cast<u8*>(AaSysComMsgGetPayload(message));
    for (u32 i = 0; payload && i < size; ++i)
        payload[i] = u8(i % period);
    printf("%d", message != nullptr);
    AaSysComMsgSendS(&message, ownAddress);
}

// Prints the next message's id, sender and size, and whether it is large and has the right bytes.
void receive(u32 microseconds)
{
    void* message = AaSysComMsgReceive(microseconds);
    if (!message)
        return;
    const u32 size = AaSysComMsgGetPayloadSizeExt(message);
    const auto* payload = static_cast<const u8*>(AaSysComMsgGetPayload(message));
    bool isRight = AaSysComMsgIsLarge(message);
    for (u32 i = 0; isRight && i < size; ++i)
        isRight = payload[i] == i % period;
    printf("%u %u %u %d", AaSysComMsgGetId(message), AaSysComMsgGetSender(message), size, isRight);
    AaSysComMsgDestroy(&message);
}

void obey(const std::string& line)
{
    std::istringstream words(line);
    std::string order;
    u32 n[5] = {};
    words >> order >> n[0] >> n[1] >> n[2] >> n[3] >> n[4];
    if (order == "send") {
        send(n[0], u16(n[1]), n[2]);
    } else if (order == "receive") {
        receive(n[0]);
    } else if (order == "add") {
        const SAaSysComUdsLinkRouteRegReq route{n[0], n[1], n[2], n[3], n[4]};
        EAaSysComUdsLinkStatus status;
        const u32 id = AaSysComUdsLinkAddRoute(&route, &status);
        printf("%u %u", id, status);
    } else if (order == "remove") {
        printf("%u", AaSysComUdsLinkRemoveRoute(n[0]));
    } else if (order == "hop") {
        printf("%u", AaSysComHopRegister(n[0], 1, n[1]));
    } else if (order == "unhop") {
        printf("%u", AaSysComHopDeregister(n[0]));
    }
}

} // namespace

int main()
{
    qoxApplicationStart();
    AaSysComEuEnableLargeMessageSupport();
    ownAddress = newAddress();
    converse(ownAddress, obey);
    qoxApplicationStop();
}
