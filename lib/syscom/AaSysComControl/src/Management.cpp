// Management requests of this and other nodes: lists of u32 words, answered with their id plus one.
#include "Management.h"
#include "Print.h"
#include <algorithm>
#include <array>
#include <initializer_list>

namespace {

constexpr AaLightPrint userPrint{aaRadKey("AaSysComUser")};

struct Request {
    const void* message;
    u32 sender;
    u32 words[3];
};

void respond(const Request& request, std::initializer_list<u32> words, const char* failure)
{
    void* message = AaSysComMsgCreateReply(u16(aaMsg::id(request.message) + 1),
                                           u32(words.size() * sizeof(u32)), request.message);
    if (!message)
        return print.wrn("%s", failure);
    std::memcpy(aaMsg::payload(message), words.begin(), words.size() * sizeof(u32));
    AaSysComMsgSend(&message);
}

void listUsers(const Request& request)
{
    constexpr u32 head = 8, most = (aaSysComMaxPayload - head) / sizeof(u32);
    const u32 users = std::min(AaSysComNumberOfUsersQuery(), most);
    void* message = AaSysComMsgCreateReply(AASYSCOM_USER_LIST_RESP_MSG,
                                           head + std::max(users, 1u) * u32(sizeof(u32)), request.message);
    if (!message)
        return;
    u8* response = aaMsg::payload(message);
    aaStore(response, u16(0));
    aaStore(response + 2, AaSysComGetOwnNid());
    const u32 listed = AaSysComUserListQuery(reinterpret_cast<u32*>(response + head), users);
    aaStore(response + 4, listed);
    std::memset(response + head + listed * sizeof(u32), 0, (std::max(users, 1u) - listed) * sizeof(u32));
    if (const u32 now = AaSysComNumberOfUsersQuery(); now != listed)
        userPrint.in(__func__).dbg(
            "AaSysComControl: The returned number of registered users (%d) differs from the active "
            "users found (%d).",
            int(listed), int(now));
    AaSysComMsgSend(&message);
}

void changeScheduling(const Request& request)
{
    AaSysLogPrint(Inf, "AASYSCOM_CONTROL_SCHED_CHANGE_REQ_MSG received.");
    print.wrn("AaSysComControlHandleSchedChangeReq(): environment does not support change of scheduling "
              "policy!");
    respond(request, {request.words[0], request.words[1], 1}, "Failed to create sched change reply message.");
}

void registerUser(const Request& request)
{
    enum Status : u32 { Registered = 0, Failed = 1, NoTarget = 2 };
    const u16 cpid = u16(request.words[0]);
    const u16 named = u16(request.words[1]);
    const u16 target = named ? named : aaSysComCpid(request.sender);
    const u32 euId = AaSysComUserQueryEuid(target);
    u32 registered = 0;
    Status status = NoTarget;
    if (euId) {
        const u32 previous = AaSysComUserQueryEuid(cpid);
        registered = AaSysComUserRegister(cpid, euId);
        status = registered ? Registered : Failed;
        if (!registered) {
            print.wrn("Failed to register CPID 0x%X for sender 0x%X.", cpid, request.sender);
        } else {
            print.inf("Registered CPID 0x%X for sender 0x%X.", cpid, request.sender);
            if (previous)
                print.in(__func__).dbg(
                    "Stolen CPID 0x%X for sender 0x%X. Originally CPID was registered to EUID 0x%x.",
                    registered, request.sender, previous);
            else
                print.in(__func__).dbg("Registered CPID 0x%X for sender 0x%X.", registered, request.sender);
        }
    } else {
        print.wrn("Failed to get euId for cpid 0x%x targetCpid 0x%x sender 0x%X.", cpid, target,
                  request.sender);
    }
    respond(request, {request.words[0], request.words[1], registered, status},
            "Failed to create user register response message.");
}

void deregisterUser(const Request& request)
{
    const u16 cpid = u16(request.words[0]);
    const u32 result = AaSysComUserDeregister(cpid);
    if (result)
        print.inf("Deregistered CPID 0x%X for sender 0x%X.", cpid, request.sender);
    else
        print.wrn("Failed to deregister CPID 0x%X for sender 0x%X.", cpid, request.sender);
    respond(request, {request.words[0], result, !result},
            "Failed to create user deregister response message.");
}

void registerHop(const Request& request)
{
    const auto [destination, metric, linkId] = request.words;
    const u32 hopId = AaSysComHopRegister(destination, metric, linkId);
    if (hopId)
        print.inf("Hop registered (sender 0x%x destination 0x%x metric %d link 0x%x).", request.sender,
                  destination, int(metric), linkId);
    else
        print.wrn("Hop register failed (sender 0x%x destination 0x%x metric %d link 0x%x).", request.sender,
                  destination, int(metric), linkId);
    respond(request, {destination, metric, linkId, hopId, !hopId},
            "Failed to create hop register response message.");
}

void deregisterHop(const Request& request)
{
    const u32 hopId = request.words[0];
    const bool isDone = hopId && AaSysComHopDeregister(hopId) == hopId;
    if (isDone)
        print.inf("Deregistered hop %d for sender 0x%x.", int(hopId), request.sender);
    else
        print.wrn("Failed to deregister hop %d for sender 0x%x.", int(hopId), request.sender);
    respond(request, {hopId, !isDone}, "Failed to create hop deregister response message.");
}

struct Service {
    u16 id;
    u32 words;
    void (*serve)(const Request& request);
};
constexpr Service services[] = {{AASYSCOM_USER_LIST_REQ_MSG, 0, listUsers},
                                {AASYSCOM_CONTROL_SCHED_CHANGE_REQ_MSG, 2, changeScheduling},
                                {AASYSCOM_USER_REGISTER_REQ_MSG, 2, registerUser},
                                {AASYSCOM_USER_DEREGISTER_REQ_MSG, 1, deregisterUser},
                                {AASYSCOM_HOP_REGISTER_REQ_MSG, 3, registerHop},
                                {AASYSCOM_HOP_DEREGISTER_REQ_MSG, 1, deregisterHop}};

} // namespace

bool controlAnswer(const void* message)
{
    const u16 id = aaMsg::id(message);
    const Service* service =
        std::find_if(std::begin(services), std::end(services), [=](const Service& s) { return s.id == id; });
    if (service == std::end(services))
        return false;
    Request request{message, aaMsg::sender(message), {}};
    const u32 size = service->words * u32(sizeof(u32));
    if (aaMsg::isLarge(message) || aaMsg::payloadSize(message) < size) {
        controlPrintHeader(Wrn, "AaSysComControl: request is too short - destroyed.", message);
        return true;
    }
    std::memcpy(request.words, aaMsg::payload(message), size);
    service->serve(request);
    return true;
}
