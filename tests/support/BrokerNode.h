// A node in the test process that has a local broker, and clients with addresses of their own.
#pragma once
#include "AaSysMb.h"
#include "AaSysMbProtocol.h"
#include "TimeNode.h"
#include <algorithm>
#include <cstring>

class BrokerNode {
public:
    static void get() { static BrokerNode node; }

private:
    BrokerNode()
    {
        TimeNode::get();
        AaSysMbLocalInit();
        AaSysMbInitEe();
    }
};

// All clients of a test share the thread's queue. The receiver address shows which client a message is for.
class BrokerTest : public testing::Test {
protected:
    BrokerTest() { BrokerNode::get(); }
    ~BrokerTest() override
    {
        const TAaSysComSicad everybody = AaSysComSicadGet(0xFFFF, testNid);
        AaSysMbFlush(everybody, EAaSysMbFlushMode_Publications, EAaSysMbZone_Any);
        AaSysMbFlush(everybody, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any);
        AaSysComMsgQueueDelete();
    }

    static TAaSysComSicad broker() { return AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL); }

    static u32 publish(TAaSysComMsgId id, TAaSysComSicad publisher, const std::string& text, u32 mode,
                       u32 zone = 1)
    {
        void* publication = AaSysMbPrepare(u32(text.size()), id, publisher, mode, zone);
        if (!publication)
            return ~0u;
        memcpy(publication, text.data(), text.size());
        return AaSysMbPublish(&publication);
    }

    // Waits until the broker has handled all commands. Its other messages stay in the queue.
    static void awaitBroker(const TestUser& client)
    {
        AaSysComMsgSendC(AASYSMB_LOCAL_DATA_GET_REQ_MSG, nullptr, 0, broker(), client.address(), 0);
        const u16 answer[] = {1, AASYSMB_LOCAL_DATA_GET_RESP_MSG};
        void* message = AaSysComMsgReceiveSelective(10000000, answer);
        ASSERT_NE(nullptr, message);
        AaSysComMsgDestroy(&message);
    }

    // Returns all messages that the broker has sent after the commands: "receiver<sender:text", numbered by
    // client.
    std::string received(const std::vector<const TestUser*>& clients)
    {
        // The broker handles messages in order, so the answer to this request arrives last.
        void* request = AaSysComMsgCreate(AASYSMB_LOCAL_DATA_GET_REQ_MSG, 0, broker());
        AaSysComMsgSendS(&request, clients[0]->address());
        std::string all;
        for (;;) {
            void* message = AaSysComMsgReceive(10000000);
            if (!message)
                return all + " no answer";
            if (AaSysComMsgGetId(message) == AASYSMB_LOCAL_DATA_GET_RESP_MSG) {
                const auto* words = static_cast<const u32*>(AaSysComMsgGetPayload(message));
                storage.assign(words, words + AaSysComMsgGetPayloadSize(message) / 4);
                AaSysComMsgDestroy(&message);
                return all;
            }
            const auto number = [&](TAaSysComSicad address) {
                for (size_t i = 0; i < clients.size(); ++i)
                    if (AaSysComSicadGetCpid(clients[i]->address()) == AaSysComSicadGetCpid(address))
                        return std::to_string(i);
                return std::string("?");
            };
            const auto* text = static_cast<const char*>(AaSysComMsgGetPayload(message));
            all += (all.empty() ? "" : " ") + number(AaSysComMsgGetReceiver(message)) + "<" +
                   number(AaSysComMsgGetSender(message)) + ":" +
                   std::string(text, AaSysComMsgGetPayloadSize(message));
            AaSysComMsgDestroy(&message);
        }
    }

    std::vector<u32> storage; // set by received()
};
