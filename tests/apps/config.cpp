// An application that answers each line of its input with one line: R&D calls, the service registry, raw
// messages. The words of a line are a command, for the registry a name, and numbers.
#include "AaConfigRadFiles.h"
#include "AaConfigRadMessages.h"
#include "AaConfigSvcRegistry.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "Partner.h"
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <thread>
#include <unistd.h>

namespace {

using Words = std::vector<u32>;

u32 ownAddress;
std::string name;

Words withWords(Words result, const void* data, size_t size)
{
    result.insert(result.end(), static_cast<const u32*>(data), static_cast<const u32*>(data) + size / 4);
    return result;
}

// The default of parameter 1 is 10, the others' is 0.
Words registerDomain(u32 number, u32 size)
{
    static u32 domain, count;
    domain = number, count = size;
    return {u32(AaConfigRadRegisterDomain(domain, "CHK", [] {
        AaConfigRadSetMaxTagCount(domain, count);
        AaConfigRadSetDefault(domain << 16 | 1, "one", 10);
    }))};
}

Words isSynched(u32 domain)
{
    char tag[AACONFIG_TAG_NAME_SIZE];
    AaConfigRadGetDomainSynchedTagString(tag, sizeof tag, domain);
    return {AaConfigTagIsSet(tag)};
}

// Reads the values of a node, or with node 0 those of the master's store.
Words read(bool nonDefault, u32 node, u32 domain, const Words& indices = {})
{
    std::vector<SAaConfigRadParamData> own;
    for (u32 index : indices)
        own.push_back({index});
    u32 count = u32(own.size());
    SAaConfigRadParamData* params = count ? own.data() : nullptr;
    const u32 result = node ? (nonDefault ? AaConfigRadGetLocalNonDefaults
                                          : AaConfigRadGetLocalValues)(domain, node, &count, &params)
                            : (nonDefault ? AaConfigRadGetGlobalNonDefaults
                                          : AaConfigRadGetGlobalValues)(domain, &count, &params);
    const Words words = withWords({result}, params, result ? 0 : count * sizeof *params);
    if (own.empty())
        AaMemUnRef(&params);
    return words;
}

// Words: node mask [domain [index [value]]]. With a value, sets a parameter. Otherwise restores the default
// of a parameter, a domain or all domains. Node 0 stands for all nodes.
EAaConfigRet change(Words w)
{
    u16 node = u16(w[0]);
    const u32 mask = w[1];
    switch (w.size()) {
    case 2:
        return node ? AaConfigRadRestoreAllDomainsLocalDefaults(mask, 1, &node)
                    : AaConfigRadRestoreAllDomainsGlobalDefaults(mask);
    case 3:
        return node ? AaConfigRadRestoreDomainLocalDefaults(mask, w[2], 1, &node)
                    : AaConfigRadRestoreDomainGlobalDefaults(mask, w[2]);
    case 4:
        return node ? AaConfigRadRestoreLocalDefaults(mask, 1, &node, w[2], 1, &w[3])
                    : AaConfigRadRestoreGlobalDefaults(mask, w[2], 1, &w[3]);
    default:
        SAaConfigRadParams param{w[3], 4, w[4]};
        return node ? AaConfigRadSetLocalValues(mask, 1, &node, w[2], 1, &param)
                    : AaConfigRadSetGlobalValues(mask, w[2], 1, &param);
    }
}

void send(u32 receiver, u16 id, const void* payload, u32 size, u32 sender = ownAddress)
{
    if (void* message = AaSysComMsgCreate(id, size, receiver)) {
        std::memcpy(AaSysComMsgGetPayload(message), payload, size);
        AaSysComMsgSendS(&message, sender);
    }
}

// Returns id, payload format and payload of the next message, or nothing if none arrives.
Words receive(u32 milliseconds)
{
    void* message = AaSysComMsgReceive(milliseconds * 1000);
    if (!message)
        return {};
    const Words words = withWords({AaSysComMsgGetId(message), AaSysComMsgGetApf(message)},
                                  AaSysComMsgGetPayload(message), AaSysComMsgGetPayloadSize(message));
    AaSysComMsgDestroy(&message);
    return words;
}

// Sends every id with wrong sizes and counts. After each round, waits until the receiver answers a question,
// so that its queue does not grow.
Words storm(u32 rounds)
{
    const u16 ids[] = {0x08D0, 0x0971, 0x0BB2, 0x0BB3, 0x0C04, 0x0C5E, 0x1B8C, 0x1B93,
                       0x1B94, 0x1B95, 0x2011, 0x2012, 0x2013, 0x2014, 0x43DA, 0x43DC,
                       0x43DE, 0x43DF, 0x1B99, 0x1B9A, 0x1B9B, 0x1F24};
    const u32 values[] = {0, 1, 1, 2, 4, 0xFFFF, 0x7FFFFFFF, 0xFFFFFFFF};
    const std::pair<u16, u16> receivers[] = {
        {AACONFIG_RAD_MASTER_CPID, 0x2013}, {AACONFIG_RAD_SLAVE_CPID, 0x2013}, {0x631, 0x1F24}};
    std::mt19937 random;
    Words payload(100);
    for (u32 round = 0; round < rounds; ++round)
        for (const auto& [cpid, question] : receivers) {
            const u32 receiver = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
            for (u16 id : ids) {
                for (u32& word : payload)
                    word = values[random() % std::size(values)];
                // The first word of these two must be wrong. Otherwise, this application would have to answer
                // as a slave, or the master would forget this node's slaves.
                if (id == 0x08D0 || id == 0x0C5E)
                    payload[0] = 0x7FFFFFFF;
                send(receiver, id, payload.data(), random() % (random() % 2 ? 41 : 401));
            }
            const Words mark(23, 0x1234);
            send(receiver, question, mark.data(), 92);
            for (Words answer; answer.size() < 3 || answer[2] != mark[0];)
                if ((answer = receive(20'000)).empty())
                    return {cpid};
        }
    return {0};
}

// Reads the non-default values while another thread sets and restores the whole domain. Returns the number of
// wrong results.
Words race(u32 domain, u32 rounds)
{
    std::jthread changer([=](std::stop_token stop) {
        while (!stop.stop_requested()) {
            for (u32 i = 0; i < AaConfigRadGetTagCount(domain); ++i)
                AaConfigRadSetValue(domain << 16 | i, 5);
            AaConfigRadSetDefaultValues(domain);
            usleep(200);
        }
    });
    u32 wrong = 0;
    while (rounds--) {
        const Words words = read(true, AaSysComGetOwnNid(), domain);
        wrong += words[0] != 0;
        for (size_t at = 1; at < words.size(); at += 6)
            wrong += words[at + 2] != 5 || (at > 1 && words[at] <= words[at - 6]);
    }
    return {wrong};
}

Words lookUp(u32 major, u32 minor, u32 scope)
{
    SAaConfigSvcGetResult* found = nullptr;
    const u32 result = AaConfigGetService(name.c_str(), major, minor, scope, &found);
    const Words words = withWords({result}, found ? found->services : nullptr,
                                  found ? found->count * sizeof found->services : 0);
    AaMemUnRef(&found);
    return words;
}

Words one(EAaConfigRet result)
{
    return {u32(result)};
}

const std::map<std::string, std::function<Words(const Words&)>> commands = {
    {"send", [](auto& w) { return send(w[0], u16(w[1]), w.data() + 2, u32(4 * (w.size() - 2))), Words{}; }},
    {"forge",
     [](auto& w) { return send(w[1], u16(w[2]), w.data() + 3, u32(4 * (w.size() - 3)), w[0]), Words{}; }},
    {"receive", [](auto& w) { return receive(w[0]); }},
    {"storm", [](auto& w) { return storm(w[0]); }},
    {"domain", [](auto& w) { return registerDomain(w[0], w[1]); }},
    {"array",
     [](auto& w) {
         static u32 values[0x10000];
         return one(AaConfigRadSetDomain(w[0], "ARRAY", values, w[1], nullptr));
     }},
    {"pool", [](auto&) { return Words{AaSysComGetIpcMessagePoolUsage()}; }},
    {"leave", [](auto& w) { return AaConfigRadUnRegisterDomain(w[0]), Words{}; }},
    {"load", [](auto&) { return AaConfigRadReadConfigurationFile(name.c_str(), 0), Words{}; }},
    {"synched", [](auto& w) { return isSynched(w[0]); }},
    {"value", [](auto& w) { return Words{AaConfigRadGetValue(w[0])}; }},
    {"watch", [](auto& w) { return one(AaConfigRadSubscribeNotifs(w[0], ownAddress)); }},
    {"master", [](auto& w) { return one(AaConfigRadSetMasterValue(w[0], w[1])); }},
    {"change", [](auto& w) { return one(change(w)); }},
    {"read",
     [](auto& w) {
         return read(false, w[0], w[1], {w.begin() + 2, w.end()});
     }},
    {"changed", [](auto& w) { return read(true, w[0], w[1]); }},
    {"race", [](auto& w) { return race(w[0], w[1]); }},
    {"readonly", [](auto& w) { return one(AaConfigTagPublicSetU32("sys.fs.persistent.read.only", w[0])); }},
    {"registry", [](auto&) { return Words{AaConfigSvcRegIsReady()}; }},
    {"offer", [](auto& w) { return one(AaConfigRegisterService(name.c_str(), w[0], w[1], w[2], w[3])); }},
    {"withdraw", [](auto& w) { return one(AaConfigUnRegisterService(name.c_str(), w[0], w[1])); }},
    {"subscribe",
     [](auto& w) { return one(AaConfigSubscribeService(name.c_str(), w[0], w[1], w[2], ownAddress)); }},
    {"unsubscribe",
     [](auto& w) { return one(AaConfigUnSubscribeService(name.c_str(), w[0], w[1], ownAddress)); }},
    {"find", [](auto& w) { return lookUp(w[0], w[1], w[2]); }},
};

} // namespace

int main()
{
    qoxApplicationStart();
    ownAddress = newAddress();
    converse(ownAddress, [](const std::string& line) {
        std::istringstream in(line);
        std::string command;
        in >> command;
        Words numbers;
        for (std::string word; in >> word;)
            if (std::isdigit(word[0]))
                numbers.push_back(u32(std::stoul(word)));
            else
                name = word;
        for (u32 word : commands.at(command)(numbers))
            std::cout << word << ' ';
    });
    qoxApplicationStop();
}
