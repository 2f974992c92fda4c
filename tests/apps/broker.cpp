// An application that works through its arguments as a client of the message broker:
//   subscribe ID MODE ZONE    publish ID MODE ZONE TEXT    unpublish ID ZONE
//   receive COUNT: prints the payloads of so many messages, or "-" if none arrives
//   online: waits until the global zone works    stay: waits until it is killed
#include "AaSysCom.h"
#include "AaSysMb.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unistd.h>

int main(int, char** argv)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    qoxApplicationStart();
    TAaSysComCpid cpid = 0;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    const TAaSysComSicad self = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
    const auto number = [&argv] { return u32(strtoul(*++argv, nullptr, 0)); };
    while (*++argv) {
        const std::string word = *argv;
        if (word == "subscribe") {
            const u32 id = number(), mode = number(), zone = number();
            if (const u32 result = AaSysMbSubscribe(TAaSysComMsgId(id), self, mode, zone))
                printf("subscribe %u\n", result);
        } else if (word == "publish") {
            const u32 id = number(), mode = number(), zone = number();
            const char* text = *++argv;
            void* publication = AaSysMbPrepare(u32(strlen(text)), TAaSysComMsgId(id), self, mode, zone);
            memcpy(publication, text, strlen(text));
            if (const u32 result = AaSysMbPublish(&publication))
                printf("publish %u\n", result);
        } else if (word == "unpublish") {
            const u32 id = number(), zone = number();
            AaSysMbUnpublish(TAaSysComMsgId(id), self, zone);
        } else if (word == "receive") {
            for (u32 left = number(); left != 0; --left) {
                void* message = AaSysComMsgReceive(100000000);
                printf("%.*s\n", message ? int(AaSysComMsgGetPayloadSize(message)) : 1,
                       message ? static_cast<const char*>(AaSysComMsgGetPayload(message)) : "-");
                AaSysComMsgDestroy(&message);
            }
        } else if (word == "online") {
            for (u32 i = 0; i < 100000 && (!localSysMbInfo || !localSysMbInfo->serverOnline); ++i)
                usleep(1000);
            printf("%u %u\n", localSysMbInfo->localOnline, localSysMbInfo->serverOnline);
        } else if (word == "stay") {
            puts("ready");
            pause();
        }
    }
    AaSysComComunicationUnInit(&cpid, &created);
    qoxApplicationStop();
    return 0;
}
