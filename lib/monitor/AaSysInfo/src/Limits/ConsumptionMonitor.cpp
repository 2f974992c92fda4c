/*
 * Makes the function that copies a message into a buffer from AaSysMb and publishes it there.
 */
#include "Limits/ConsumptionMonitor.h"
#include "AaSysMb.h"
#include <cstring>

namespace aaSysInfo {

Publisher brokerPublisher(const AaSysComOwnAddress& address)
{
    if (!address)
        print.wrn("%s: FAILED to create AaSysComMsgQueue", "SysComInitializer");
    // Holds the address by reference, so the address must outlive each call of the publisher.
    return [&address](TAaSysComMsgId id, const void* payload, u32 size) {
        static constexpr char function[] = "publishMesage";
        void* publication =
            AaSysMbPrepare(size, id, address.sicad(), EAaSysMbPublMode_KeptPerPublisher, EAaSysMbZone_Global);
        if (!publication)
            return print.err("%s: OUT FAILED in AaSysMbPrepare() payload == GLO_NULL", function);
        memcpy(publication, payload, size);
        // After a failed publication the buffer is still held here and has to be recalled.
        if (const int result = AaSysMbPublish(&publication)) {
            print.err("%s: OUT FAILED in AaSysMbPrepare() ret code: %d", function, result);
            AaSysMbRecall(&publication);
        }
    };
}

} // namespace aaSysInfo
