// Sends and receives messages for a test script (support/courier.py): one order a line, one answer a line.
// Numbers are decimal, payloads hexadecimal.
#include "AaFile.h"
#include "AaMem.h"
#include "AaSysMb.h"
#include "QoxApplication.h"
#include <cstdio>
#include <iostream>
#include <sstream>
#include <string>

namespace {

u32 ownAddress;

void send(std::istream& words)
{
    u32 id, apf, receiver;
    std::string hex;
    words >> id >> apf >> receiver >> hex;
    void* message = AaSysComMsgCreate(u16(id), u32(hex.size() / 2), receiver);
    auto* payload = static_cast<u8*>(AaSysComMsgGetPayload(message));
    for (size_t i = 0; i < hex.size() / 2; ++i)
        payload[i] = u8(std::stoul(hex.substr(2 * i, 2), nullptr, 16));
    AaSysComMsgSetApf(message, apf);
    AaSysComMsgSendS(&message, ownAddress);
}

void receive(std::istream& words)
{
    u32 microseconds;
    u16 filter[] = {1, 0};
    words >> microseconds >> filter[1];
    void* message =
        filter[1] ? AaSysComMsgReceiveSelective(microseconds, filter) : AaSysComMsgReceive(microseconds);
    if (!message)
        return;
    printf("%u %u %u ", AaSysComMsgGetId(message), AaSysComMsgGetApf(message), AaSysComMsgGetSender(message));
    const auto* payload = static_cast<const u8*>(AaSysComMsgGetPayload(message));
    for (u32 i = 0; i < AaSysComMsgGetPayloadSize(message); ++i)
        printf("%02x", payload[i]);
    AaSysComMsgDestroy(&message);
}

void obey(const std::string& line)
{
    std::istringstream words(line);
    std::string order, path;
    words >> order;
    if (order == "send") {
        send(words);
    } else if (order == "receive") {
        receive(words);
    } else if (order == "pose") {
        words >> ownAddress;
    } else if (u32 id, mode, zone; order == "subscribe" && words >> id >> mode >> zone) {
        AaSysMbSubscribe(u16(id), ownAddress, mode, zone);
    } else if (std::string text; order == "publish" && words >> id >> mode >> zone >> text) {
        void* publication = AaSysMbPrepare(u32(text.size()), u16(id), ownAddress, mode, zone);
        text.copy(static_cast<char*>(publication), text.size());
        AaSysMbPublish(&publication);
    } else if (order == "unpublish" && words >> id >> zone) {
        AaSysMbUnpublish(u16(id), ownAddress, zone);
    } else if (u16 cpid; order == "own" && words >> cpid) {
        AaSysComEuUserRegister(cpid);
        ownAddress = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    } else if (order == "eu" && words >> cpid) {
        printf("%u", AaSysComUserQueryEuid(cpid));
    } else if (order == "path" && std::getline(words >> std::ws, path)) {
        if (void* native = AaFileGetAbsPath(path.c_str())) {
            printf("%s", static_cast<char*>(native));
            AaMemUnRef(&native);
        }
    }
    puts("");
}

} // namespace

int main()
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    qoxApplicationStart();
    u16 cpid = 0;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    ownAddress = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    printf("%u\n", ownAddress);
    for (std::string line; std::getline(std::cin, line);)
        obey(line);
    AaSysMbFlush(ownAddress, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any);
    qoxApplicationStop();
}
