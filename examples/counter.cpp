// Counts the requests of client.cpp, also over restarts. It shows how to set up a service: a fixed address, a
// persistent tag, its own log, a switch for its debug prints, a shell command and a file in snapshots.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaShell.h"
#include "AaSysLog.h"
#include "AaTrbl.h"
#include "Messages.h"
#include "QoxApplication.h"

constexpr char tag[] = "counter.requests", file[] = "/ram/counter.txt";
constexpr u32 logDomain = 5, radDomain = 70;
constexpr u32 debugPrints = radDomain << 16; // rad -nw DEMO/Counter 1@counter

static u32 requests()
{
    u32 count = 0; // stays 0 if the tag was never set
    AaConfigTagGetU32(tag, &count);
    return count;
}

static void defineParameters()
{
    AaConfigRadSetMaxTagCount(radDomain, 1);
    AaConfigRadSetDefault(debugPrints, "Counter", 0);
}

static i32 showRequests(i32, char**)
{
    AaShellPrint("%u requests\r\n", requests());
    return 0;
}

static int prepareFile(const char*, const void*)
{
    return AATRBL_CB_OK;
}

static int storeFile(const char*, const void*)
{
    char text[32];
    const int length = snprintf(text, sizeof text, "%u requests\n", requests());
    SAaFileStream* stream = AaFileOpen(file, "w");
    if (!stream)
        return AATRBL_CB_FAILED;
    AaFileWrite(text, 1, size_t(length), stream);
    return AaFileClose(stream) ? AATRBL_CB_FAILED : AATRBL_CB_OK; // also fails if the write failed
}

static int deleteFile(const char*, const void*)
{
    return AaFileRemove(file);
}

static void answer(const void* request)
{
    const u32 count = requests() + 1;
    AaConfigTagPersistentSetU32(tag, count); // waits for the disk
    AaSysLogPrintE(EAaSysLogSeverityLevel_Dbg, debugPrints, "request %u", count);
    void* response = AaSysComMsgCreateReply(countResponse, sizeof count, request);
    if (response) {
        *static_cast<u32*>(AaSysComMsgGetPayload(response)) = count;
        AaSysComMsgSend(&response);
    }
}

int main()
{
    qoxApplicationStart();
    TAaSysComCpid cpid = counterCpid;
    u32 queue = 0;
    AaSysComComunicationInit(&cpid, &queue);
    AaSysLogRegisterDomainBuffer(logDomain, "COUNTER", 65536, 262144);
    AaSysLogSetLogDomain(logDomain);
    AaConfigRadRegisterDomain(radDomain, "DEMO", defineParameters);
    AaShellAddCommand("counter", "Shows the number of requests served", showRequests);
    AaTrblFileRegister("counter.txt", file, EAaTrblPriority_High, 0, prepareFile, storeFile, deleteFile,
                       nullptr);

    for (;;) { // until a SIGTERM, which stops the services and ends the process
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (AaSysComMsgGetId(message) == countRequest) // any process can send any message
            answer(message);
        AaSysComMsgDestroy(&message);
    }
}
