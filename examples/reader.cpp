// Prints five readings of sensor.cpp, which may run on any node.
#include "AaSysMb.h"
#include "Messages.h"
#include "QoxApplication.h"

// Gets an address for this process, subscribes it to the readings, then takes five messages one by
// one, blocking without a time limit until each arrives.
int main()
{
    qoxApplicationStart();
    TAaSysComCpid cpid = 0;
    u32 queue = 0;
    AaSysComComunicationInit(&cpid, &queue);
    const TAaSysComSicad own = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    AaSysMbSubscribe(readingMessage, own, EAaSysMbSubsMode_All, EAaSysMbZone_Global);

    for (int i = 0; i < 5; ++i) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        const auto* reading = static_cast<const Reading*>(AaSysComMsgGetPayload(message));
        // Runs before the destroy because reading points into the message. The sensor's first
        // reading, number 1, prints as 21001 mC.
        printf("reading %u: %u mC from node 0x%X\n", reading->number, reading->milliCelsius,
               AaSysComSicadGetNid(AaSysComMsgGetSender(message)));
        AaSysComMsgDestroy(&message);
    }
    qoxApplicationStop();
}
