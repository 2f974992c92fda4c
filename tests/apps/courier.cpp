// Sends and receives messages for a test script (support/courier.py): one order a line, one answer a line.
// Numbers are decimal, payloads hexadecimal.
#include "AaFile.h"
#include "AaMem.h"
#include "AaSysMb.h"
#include "Partner.h"

namespace {

u32 ownAddress;

void send(std::istream& words)
{
    u32 id, apf, receiver;
    std::string hex;
    words >> id >> apf >> receiver >> hex;
    sendHex(receiver, id, hex, ownAddress, apf);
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
    printPayload(message);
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
    } else if (order == "unsubscribe" && words >> id >> zone) {
        AaSysMbUnsubscribe(u16(id), ownAddress, zone);
    } else if (order == "flush" && words >> id >> mode >> zone) {
        AaSysMbFlush(id, mode, zone);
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
}

} // namespace

int main()
{
    qoxApplicationStart();
    ownAddress = newAddress();
    converse(ownAddress, obey);
    AaSysMbFlush(ownAddress, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any);
    qoxApplicationStop();
}
