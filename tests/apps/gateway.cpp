// Calls the gateways' functions for a test script (support/gateway.py): one order a line, one answer a
// line. Numbers are decimal, records hexadecimal.
#include "AaConfigTag.h"
#include "AaSysComGw.h"
#include "AaSysComKernelGw.h"
#include "Partner.h"
#include <cstring>
#include <functional>
#include <map>

namespace {

u32 ownAddress;
std::istringstream words;

template <class T = u32>
T next()
{
    T value{};
    words >> value;
    return value;
}

void say(u32 number)
{
    printf("%u", number);
}

template <class T>
std::vector<T> nextRecord()
{
    const std::string bytes = fromHex(next<std::string>());
    std::vector<T> room(bytes.size() / sizeof(T) + 1);
    memcpy(room.data(), bytes.data(), bytes.size());
    return room;
}

template <auto add>
void addExt()
{
    const AaSysComGwRegReqExt r = nextRecord<AaSysComGwRegReqExt>()[0];
    say(add(r.remoteIp.address, r.remoteIp.port, r.remoteSicad, r.localIp.address, r.localIp.port,
            r.localSicad, r.retainMsgHeader, u16(r.msgId), r.rel, r.protocol, r.localIp.ipVersion));
}

void addNode()
{
    const auto add = next() == EAaSysComGwProtocol_SCTP ? AaSysComGwAddRouteSCTP : AaSysComGwAddRoute;
    const auto remote = next<std::string>();
    const u16 node = next<u16>();
    const auto local = next<std::string>();
    int port = next<int>();
    say(add(remote.c_str(), node, local.c_str(), &port));
}

void supervise()
{
    const u32 on = next(), route = next(), subscriber = next();
    say((on ? AaSysComGwSubscribeForEvents : AaSysComGwUnsubscribeFromEvents)(route, subscriber));
}

void superviseDefault()
{
    const u32 on = next();
    const SAaSysComGwIpAddressExt local = nextRecord<SAaSysComGwIpAddressExt>()[0];
    const u32 protocol = next(), subscriber = next(), transaction = next();
    say((on ? AaSysComGwSubscribeForEventsDefRoute : AaSysComGwUnsubscribeFromEventsDefRoute)(
        local, EAaSysComGwProtocol(protocol), subscriber, transaction));
}

void list()
{
    void* copy = nullptr;
    if (GetRouteListCopy(ownAddress, &copy) != 0)
        return;
    const auto* list = static_cast<const AaSysComGwRouteInfoReplyExt*>(copy);
    printHex(list, sizeof *list + (list->routeCount + list->defaultRouteCount) * sizeof list->entries);
    FreeRouteListCopy(&copy);
}

void address()
{
    char text[16] = "";
    AaSysComGwGetIpAddressFromNid(next<u16>(), text);
    printf("%s", text);
}

void drops()
{
    SAaSysComMsgDropHistoryElement* records = nullptr;
    const u32 count = AaSysComMsgDropHistoryGetListCopy(&records);
    printHex(records, count * sizeof *records);
    AaSysComMsgDropHistoryFreeListCopy(&records);
}

// Sends messages of growing size to an echo service, one at a time. Answers how many came back complete
// before the first failure. Ignores other messages, which were meant for an earlier owner of this address.
void echo()
{
    constexpr u16 id = 0x2003;
    const u32 receiver = next(), count = next(), first = next(), step = next(), patience = next();
    std::vector<u8> data(AaSysComMsgGetMaxPayload() + 256);
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = u8(i ^ i >> 8);
    u32 good = 0;
    for (bool whole = true; whole && good < count; good += whole) {
        const u32 size = (first + good * step) % (AaSysComMsgGetMaxPayload() + 1);
        const u8* bytes = &data[good % 256];
        AaSysComMsgSendC32(id, bytes, size, receiver, ownAddress);
        whole = false;
        for (void* answer; !whole && (answer = AaSysComMsgReceive(patience)); AaSysComMsgDestroy(&answer))
            whole = AaSysComMsgGetId(answer) == id && AaSysComMsgGetPayloadSize(answer) == size &&
                    memcmp(AaSysComMsgGetPayload(answer), bytes, size) == 0;
    }
    say(good);
}

// Sends messages without waiting for answers. Each payload begins with the message's number if it has room
// for it. With mtm, UDPCP asks for no acknowledgement.
void burst()
{
    const u32 receiver = next(), id = next(), count = next(), size = next(), mtm = next();
    std::vector<u32> data(size / sizeof(u32) + 1);
    for (; data[0] < count; ++data[0]) {
        void* message = AaSysComMsgCreateX(u16(id), size, receiver, mtm);
        memcpy(AaSysComMsgGetPayload(message), data.data(), size);
        AaSysComMsgSendS(&message, ownAddress);
    }
}

// Answers how many messages of a burst arrived in order. The sender may have the other byte order.
void drain()
{
    const u32 count = next(), patience = next();
    u32 good = 0;
    for (bool inOrder = true; inOrder && good < count; good += inOrder) {
        void* message = AaSysComMsgReceive(patience);
        u32 number = ~good;
        if (message)
            memcpy(&number, AaSysComMsgGetPayload(message), sizeof number);
        inOrder = number == good || number == __builtin_bswap32(good);
        AaSysComMsgDestroy(&message);
    }
    say(good);
}

const std::map<std::string, std::function<void()>> orders = {
    {"hop", [] { say(AaSysComHopRegister(next(), 0, AASYSCOM_GW_CPID)); }},
    {"bind", [] { say(AaSysComBindRegister(next(), AASYSCOM_SOCKET_LINK_CPID)); }},
    {"unhop", [] { say(AaSysComHopDeregister(next())); }},
    {"ext", addExt<AaSysComGwAddRouteExt>},
    {"kernelonline", [] { say(AaConfigTagIsSet("qox.service.aasyscomkernelgw.online")); }},
    {"kernelext", addExt<AaSysComKernelGwAddRouteExt>},
    {"kernellpm", [] { say(AaSysComKernelGwAddRouteLpm(nextRecord<AaSysComGwRegReqLpm>().data())); }},
    {"kernelremove", [] { say(AaSysComKernelGwRemoveRoute(next())); }},
    {"lpm", [] { say(AaSysComGwAddRouteLpm(nextRecord<AaSysComGwRegReqLpm>().data())); }},
    {"node", addNode},
    {"remove", [] { say(AaSysComGwRemoveRoute(next())); }},
    {"supervise", supervise},
    {"supervisedefault", superviseDefault},
    {"list", list},
    {"address", address},
    {"drops", drops},
    {"errors", [] { say(AaSysComRegisterForErrors(next())); }},
    {"noerrors", [] { say(AaSysComDeregisterForErrors(next())); }},
    {"pool", [] { say(AaSysComGetIpcMessagePoolUsage()); }},
    {"echo", echo},
    {"drain", drain},
    {"burst", burst}};

} // namespace

int main()
{
    qoxApplicationStart();
    ownAddress = newAddress();
    converse(ownAddress, [](const std::string& line) {
        words = std::istringstream(line);
        orders.at(next<std::string>())();
    });
    qoxApplicationStop();
}
