// An application with its own UDPCP instance, whose sockets send to each other. Prints each failed check.
#include "IPC.h"
#include "Partner.h"
#include "UDPCP.h"
#include <cstring>
#include <net/if.h>
#include <set>
#include <thread>

#define CHECK(condition) ((condition) || !printf("line %d: %s\n", __LINE__, #condition))

namespace {

constexpr u16 deliveryId = 0x2222;
constexpr u32 patienceMs = 20'000;

struct Socket {
    Socket(const char* text, u16 family)
    {
        CHECK(UDPCP_convertAscAddressToBin(text, family, &address.any, 0));
        number = UDPCP_createAndBindSocket(&address.any);
    }
    Socket(TAaProEuId task, const char* text, u16 family) : Socket(text, family)
    {
        CHECK(UDPCP_addListeningSocket(task, number, family, deliveryId));
    }
    UDPCP_Address address{.v6{}}; // the largest member, because addresses are compared with all their bytes
    int number;
};

UDPCP_Message* letter(const Socket& from, const Socket& to, const std::string& text)
{
    UDPCP_Message* message = UDPCP_allocMsg(u32(text.size()));
    message->socket = from.number;
    message->peer = to.address;
    text.copy(static_cast<char*>(IPC_getMsgEeAddress(message->dataOffset)), text.size());
    return message;
}

template <class Record>
Record* await(u16 id)
{
    const u16 filter[] = {1, id};
    u32 size;
    return static_cast<Record*>(IPC_receiveSelectiveWithTimeout(patienceMs, filter, &size));
}

void expect(const Socket& from, const Socket& at, const std::string& text)
{
    auto* message = await<UDPCP_Message>(deliveryId);
    if (!CHECK(message))
        return;
    CHECK(message->socket == at.number && !memcmp(&message->peer, &from.address, sizeof from.address));
    CHECK(std::string(static_cast<char*>(IPC_getMsgEeAddress(message->dataOffset)), message->dataLength) ==
          text);
    CHECK(UDPCP_freeMsg(&message) && !message && !UDPCP_freeMsg(&message));
}

void refusals(TAaProEuId task, const Socket& a)
{
    const struct {
        TAaProEuId task;
        u16 length;
        u32 mode;
    } cases[] = {{TAaProEuId(-1), 4, 0}, {task, 4, 2}, {task, 5000, 0}, {task, UDPCP_MAX_DATA_LENGTH + 1, 0}};
    for (const auto& each : cases) {
        UDPCP_Message* message = letter(a, a, "kept");
        void* data = IPC_getMsgEeAddress(message->dataOffset);
        message->dataLength = each.length;
        CHECK(!UDPCP_sendMessage(each.task, message, each.mode) && IPC_owner(data) == AaProEuCurrent());
        IPC_msgBufFree(&data);
    }
    CHECK(!UDPCP_addListeningSocket(task, a.number, AF_UNIX, deliveryId));
}

void addresses()
{
    UDPCP_Address address;
    char text[INET6_ADDRSTRLEN];
    u16 family, port;
    CHECK(UDPCP_convertAscAddressToBin("fe80::1%lo", AF_INET6, &address.any, 77));
    CHECK(address.v6.sin6_scope_id == if_nametoindex("lo"));
    CHECK(UDPCP_convertBinAddressToAsc(&address.any, &family, text, sizeof text, &port));
    CHECK(family == AF_INET6 && port == 77 && !strcmp(text, "fe80::1"));
    CHECK(!UDPCP_convertBinAddressToAsc(&address.any, &family, text, 4, &port));
    CHECK(!UDPCP_convertAscAddressToBin("127", AF_INET, &address.any, 77));
    CHECK(UDPCP_checksum(nullptr, 5) == 1);
}

void traffic(TAaProEuId task)
{
    const Socket a(task, "127.0.0.1", AF_INET), b(task, "127.0.0.1", AF_INET), six(task, "::1", AF_INET6);
    std::string text;
    while (text.size() < 65000)
        text += std::to_string(text.size());
    std::thread([&] { CHECK(UDPCP_sendMessage(task, letter(a, b, "its sender has ended"), 0)); }).join();
    expect(a, b, "its sender has ended");
    CHECK(UDPCP_sendMessage(task, letter(six, six, text), 0));
    expect(six, six, text);
    CHECK(UDPCP_sendMessage(task, letter(b, a, ""), UDPCP_TransferMode_Unacknowledged));
    expect(b, a, "");
    refusals(task, a);

    CHECK(UDPCP_removeListeningSocket(task, b.number) || UDPCP_removeListeningSocket(task, b.number));
    CHECK(UDPCP_sendMessage(task, letter(a, b, "lost"), 0));
    auto* error = await<UDPCP_DeliveryErrorInd>(UDPCP_DELIVERY_ERROR_IND);
    CHECK(error && error->socket == a.number && error->dataLength == 4 && !memcmp(error + 1, "lost", 4));
    UDPCP_Statistics counted;
    CHECK(UDPCP_getStatistics(task, &counted) && counted.messagesDelivered == 3 &&
          counted.messagesUndelivered == 1);
    CHECK(UDPCP_clearStatistics() && UDPCP_getStatistics(task, &counted) && !counted.messagesSent);
}

// Sends more messages than there are ids to a plain socket.
void idsWrapAround(TAaProEuId task)
{
    const Socket from(task, "127.0.0.1", AF_INET);
    const Socket plain("127.0.0.1", AF_INET);
    const timeval patience{patienceMs / 1000};
    setsockopt(plain.number, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    const auto send = [&] {
        UDPCP_sendMessage(task, letter(from, plain, ""), UDPCP_TransferMode_Unacknowledged);
    };
    u8 packet[12];
    const auto nextId = [&] {
        return recv(plain.number, packet, sizeof packet, 0) < 0 ? -1 : packet[8] << 8 | packet[9];
    };
    send();
    CHECK(nextId() == 0);
    const u8 syncAck[12] = {0, 0, 0, 0, 0x95, 0, 1};
    sendto(plain.number, syncAck, sizeof syncAck, 0, &from.address.any, sizeof from.address.v4);
    while (nextId() == 0) {
    }
    constexpr int burst = 62; // fits into the socket, and a whole number of bursts reaches the last id
    for (int id = 1; id < UINT16_MAX; id += burst) {
        for (int i = 0; i < burst; ++i)
            send();
        std::set<int> ids; // datagrams overtake each other when their sender changes the processor
        for (int i = 0; i < burst; ++i) {
            const int next = nextId();
            if (!CHECK(next > id && next <= id + burst && ids.insert(next).second))
                return;
        }
    }
    send();
    CHECK(nextId() == 1);
}

void aPeerThatAnswersNothing(TAaProEuId task)
{
    const Socket a(task, "127.0.0.1", AF_INET), b(task, "127.0.0.1", AF_INET), silent("127.0.0.1", AF_INET);
    for (u32 refused = 0; refused < 10;) {
        UDPCP_Message* message = letter(a, silent, std::string(20000, 'x'));
        void* data = IPC_getMsgEeAddress(message->dataOffset);
        if (UDPCP_sendMessage(task, message, 0))
            continue;
        ++refused;
        CHECK(IPC_owner(data) == AaProEuCurrent());
        IPC_msgBufFree(&data);
    }
    CHECK(UDPCP_sendMessage(task, letter(a, b, "beside it"), 0));
    expect(a, b, "beside it");
}

} // namespace

int main()
{
    qoxApplicationStart();
    newAddress();
    // An MTU too small for the longest message to have only 255 fragments.
    const UDPCP_StartParameters parameters{.resendTimeout = 100,
                                           .resendRetries = 15,
                                           .mtu = 100,
                                           .discardTimeout = 5000,
                                           .sendDelay = 1,
                                           .burstSize = 15,
                                           .packetsPriority = -1,
                                           .crcInUse = 1};
    const TAaProEuId task = UDPCP_createTask(6, 6, &parameters);
    addresses();
    traffic(task);
    idsWrapAround(task);
    aPeerThatAnswersNothing(task);
    UDPCP_terminateTask(task);
    CHECK(!UDPCP_unSubLinkEvents(task, UDPCP_LinkEvents_UnsubscribeAll, nullptr, 0, 0));
    puts("done");
    qoxApplicationStop();
}
