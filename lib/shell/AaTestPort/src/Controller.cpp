// The daemon's EU that manages the names of the node's servers and clients, and the requests to it.
#include "AaFile.h"
#include "AaServiceEu.h"
#include "AaSysComAsk.h"
#include "AaSysComClient.h"
#include "AaTrbl.h"
#include "TestPort.h"

namespace testPort {
namespace {
constexpr TAaSysComSicad controller = aaSysComAddress(AATESTPORT_CONTROLLER_CPID, AASYSCOM_NODE_LOCAL);
constexpr u32 patienceUs = 60'000'000;
constexpr AaFeaturePrint history{aaRadKey("AaTestPortClientHistory")};
constexpr char historyName[] = "AaTestPortClientHistory.log",
               historyPath[] = "/ram/AaTestPortClientHistory.log";

int storeHistory(const char*, const void*)
{
    const u32 result = AaSysLogDumpRingBufferToFile(history.featureId, historyPath);
    if (result)
        history.err("%s: AaSysLogDumpRingBufferToFile failed, retVal=%d", __func__, i32(result));
    return result != 0;
}

int deleteHistory(const char*, const void*)
{
    const u32 result = AaFileExists(historyPath) ? u32(AaFileRemove(historyPath)) : 0;
    if (result)
        history.err("%s: AaFileRemove failed, result=%u", __func__, result);
    return result != 0;
}

bool startHistory()
{
    static constexpr char step[] = "aaTestPortClientInitHistoryBuffer";
    constexpr u32 mostBytes = 102400;
    const u32 size = std::min(AaConfigRadGetValue(aaRadKey("AaTestPortClientHistoryBufferSize")), mostBytes);
    if (const u32 result =
            AaSysLogRegisterRingBuffer(history.featureId, size, EAaSysLogSeverityLevel_Dbg, [] {})) {
        history.err("%s failed, bufferRegisterRet = %d ", step, i32(result));
        return false;
    }
    const auto prepare = [](const char*, const void*) { return 0; };
    if (const u32 result = AaTrblFileRegister(historyName, historyPath, EAaTrblPriority_Normal, 0, prepare,
                                              storeHistory, deleteHistory, nullptr)) {
        history.err("%s: AaTrblFileRegister failed, trblRet=%u", step, result);
        AaSysLogUnRegisterRingBuffer(history.featureId);
        return false;
    }
    print.dbg("%s: %s registered, size=%d", step, historyName, i32(size));
    return true;
}

// The names of one type.
class Names {
public:
    explicit Names(bool ofClients) : ofClients_(ofClients), type_(ofClients ? "Client" : "Server") {}

    const char* type() const { return type_; }

    u32 count()
    {
        std::erase_if(entries_, [this](const Entry& entry) {
            const bool gone = entry.owner.isProcessGone();
            if (gone)
                tellRemoval(entry);
            return gone;
        });
        return u32(entries_.size());
    }

    EAaTestPortRet reserve(const SAaTestPortInstanceReq& request, const AaSysComClient& owner)
    {
        static constexpr char step[] = "handleInstReq";
        const std::string name = nameOf(request.instance);
        if (const u32 most = ofClients_ ? mostClients : mostServers; count() >= most) {
            print.wrn("%s(): Max number of AaTestPort %s reached max = %d , rejecting request.", step, type_,
                      i32(most));
            for (const Entry& entry : entries_)
                print.dbg("%s(): AaTestPort %s name=%s ", step, type_, entry.name.c_str());
            return EAaTestPortRet_Rejected;
        }
        if (name.empty()) {
            print.err("%s(): Requested AaTestport instance name is empty", step);
            return EAaTestPortRet_InvalidParameter;
        }
        if (std::ranges::count(entries_, name, &Entry::name)) {
            print.err("%s(): Requested AaTestport %s name %s already exists", step, type_, name.c_str());
            return EAaTestPortRet_Rejected;
        }
        entries_.push_back({name, request, owner});
        record(entries_.back(), "created");
        print.inf("%s(): AaTestPort %s instance %s added to controller list", step, type_, name.c_str());
        return EAaTestPortRet_Ok;
    }

    void free(const SAaTestPortInstanceInd& instance)
    {
        static constexpr char step[] = "handleInstInd";
        const std::string name = nameOf(instance);
        print.dbg("%s(): AaTestPort instance indication msg received for %s with name %s", step, type_,
                  name.c_str());
        if (entries_.empty())
            return print.wrn("%s(): Indication message received for %s but %sCount = 0", step, name.c_str(),
                             ofClients_ ? "client" : "server");
        const auto entry = std::ranges::find(entries_, name, &Entry::name);
        if (entry == entries_.end())
            return print.wrn("%s(): AaTestPort %s instance '%s' does not exist in controller database!", step,
                             type_, name.c_str());
        tellRemoval(*entry);
        entries_.erase(entry);
    }

private:
    struct Entry {
        std::string name;
        SAaTestPortInstanceReq request;
        AaSysComClient owner;
    };

    static std::string nameOf(const SAaTestPortInstanceInd& instance)
    {
        return {instance.name, aaTextLength(instance.name, sizeof instance.name - 1)};
    }
    void record(const Entry& entry, const char* event) const
    {
        const SAaTestPortInstanceReq& client = entry.request;
        if (ofClients_)
            history.dbg("%s: localIp=<QOXMCU_65>%.47s</QOXMCU_65>, localPort=%d, "
                        "remoteIp=<QOXMCU_65>%.47s</QOXMCU_65>, remotePort=%d %s.",
                        entry.name.c_str(), client.localIp, i32(client.localPort), client.remoteIp,
                        i32(client.remotePort), event);
    }
    void tellRemoval(const Entry& entry) const
    {
        record(entry, "deleted");
        print.inf("%s(): AaTestPort %s instance %s removed from controller list", "handleInstInd", type_,
                  entry.name.c_str());
    }

    const bool ofClients_;
    const char* const type_;
    std::vector<Entry> entries_;
};

void control()
{
    static constexpr char step[] = "ControllerAaTestPort";
    print.dbg("%s(): AaTestPort controller started.", step);
    if (!startHistory())
        print.err("%s(): aaTestPortClientInitHistoryBuffer failed, testPortRetVal = %d", step, 1);
    Names servers(false), clients(true);
    const auto names = [&](u32 type) -> Names& { return type ? clients : servers; };
    const auto answer = [](const AaMessage& request, TAaSysComMsgId id, const auto& record) {
        const TAaSysComNid own = AaSysComGetOwnNid();
        return AaMessage::with(id, record, request.sender())
            .send(own ? aaSysComAddress(AATESTPORT_CONTROLLER_CPID, own) : controller);
    };
    const auto reserve = [&](AaMessage& message) {
        const auto request = message.as<SAaTestPortInstanceReq>();
        print.dbg("%s(): AaTestPort instance request received", step);
        Names& ofType = names(request.instance.type);
        const u32 result = ofType.reserve(request, AaSysComClient(message.sender()));
        print.dbg("%s(): %s:%.31s, sending AATESTPORT_INSTANCE_RESP_MSG, result = %d", step, ofType.type(),
                  request.instance.name, i32(result));
        if (!answer(message, AATESTPORT_INSTANCE_RESP_MSG, result))
            print.err("%s(): AATESTPORT_INSTANCE_RESP_MSG - not sent", step);
    };
    const auto free = [&](AaMessage& message) {
        const auto instance = message.as<SAaTestPortInstanceInd>();
        print.dbg("%s(): AaTestPort instance indication received", step);
        names(instance.type).free(instance);
    };
    const auto count = [&](AaMessage& message) {
        const u32 type = message.as<u32>();
        print.dbg("%s(): AaTestPort instance count request received", step);
        const SAaTestPortInstCountResp counted{type, names(type).count()};
        print.dbg("%s(): sending AATESTPORT_INSTCOUNT_RESP_MSG, No of %s instances = %d", step,
                  names(type).type(), i32(counted.count));
        if (!answer(message, AATESTPORT_INSTCOUNT_RESP_MSG, counted))
            print.err("%s(): AATESTPORT_INSTCOUNT_RESP_MSG - not sent", step);
    };
    AaServer server(print, step,
                    {{AATESTPORT_INSTANCE_REQ_MSG, sizeof(SAaTestPortInstanceReq), reserve},
                     {AATESTPORT_INSTANCE_IND_MSG, sizeof(SAaTestPortInstanceInd), free},
                     {AATESTPORT_INSTCOUNT_REQ_MSG, sizeof(u32), count}});
    server.onShort = [](AaMessage&) { print.err("%s(): Null parameter received", step); };
    server.onUnknown = [](AaMessage& message) {
        print.inf("%s(): Received unknown message with id 0x%x.", step, message.id());
    };
    server.run();
}

constinit AaServiceEu
    controllerEu({"ControllerAaTestPort", {AATESTPORT_CONTROLLER_CPID}, 2048, daemonPriority}, control);
} // namespace

bool aaTestPortValidateInstanceRequest(const SAaTestPortInstanceReq& request)
{
    const AaMessage answer =
        aaAsk(AaMessage::with(AATESTPORT_INSTANCE_REQ_MSG, request, controller), patienceUs);
    if (answer.size() >= sizeof(u32))
        return answer.as<u32>() == EAaTestPortRet_Ok;
    print.err("%s(): AaTestPort instance response msg %s", __func__,
              answer ? "received is invalid" : "not received, timeout");
    return false;
}

bool aaTestPortSendInstIndMsg(const SAaTestPortInstanceInd& instance)
{
    constexpr TAaSysComSicad nobody = aaSysComAddress(0xFFFF, AASYSCOM_NODE_LOCAL);
    if (AaMessage::with(AATESTPORT_INSTANCE_IND_MSG, instance, controller).send(nobody))
        return true;
    print.err("%s(): AATESTPORT_INSTANCE_IND_MSG - not sent", __func__);
    return false;
}
} // namespace testPort

using namespace testPort;

i32 aaTestPortGetInstanceCount(u32 type)
{
    const AaMessage answer =
        aaAsk(AaMessage::with(AATESTPORT_INSTCOUNT_REQ_MSG, type, controller), patienceUs);
    if (answer.size() >= sizeof(SAaTestPortInstCountResp))
        return i32(answer.as<SAaTestPortInstCountResp>().count);
    print.err("%s(): AaTestPort instance count response msg %s", __func__,
              answer ? "received is invalid" : "not received, timeout");
    return -1;
}

u64 AaTestPortInitCe(void)
{
    u32 error;
    const AaServiceEu::Start result = controllerEu.start(&error);
    if (result == AaServiceEu::Start::NoEu)
        print.err("%s(): AaTestPort Controller creation failed, return value = %d", __func__, i32(error));
    else if (result == AaServiceEu::Start::NoCpid)
        print.err("%s(): Registering Cpid %d for AaTestport Controller failed!", __func__,
                  AATESTPORT_CONTROLLER_CPID);
    return error;
}
