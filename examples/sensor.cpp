// Publishes a reading every second for all nodes. A new subscriber gets the last one at once.
#include "AaSysMb.h"
#include "Messages.h"
#include "QoxApplication.h"

int main()
{
    qoxApplicationStart();
    TAaSysComCpid cpid = 0;
    u32 queue = 0;
    AaSysComComunicationInit(&cpid, &queue);
    const TAaSysComSicad own = AaSysComSicadGet(cpid, AaSysComGetOwnNid());

    for (u32 number = 1;; ++number) { // until a SIGTERM, which stops the services and ends the process
        void* publication = AaSysMbPrepare(sizeof(Reading), readingMessage, own, EAaSysMbPublMode_KeptPerId,
                                           EAaSysMbZone_Global);
        if (publication) {
            *static_cast<Reading*>(publication) = {number, 21000 + number};
            AaSysMbPublish(&publication);
        }
        sleep(1);
    }
}
