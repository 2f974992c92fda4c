#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "AaSysComMsg.h"
#include "Kernel/ConnectionlessLink.h"
#include "Kernel/EuContextSocket.h"
#include "Print.h"

using namespace AaSysComLink;

namespace {

void addUdsLink(u16 cpid, const char* format)
{
    udsPrint.inf(format, "AaSysComLinkAddDefaultUDSLinks");
    AaSysComLinkRegister(cpid, cpid, 0, 0, aaSysComMaxPayload);
}

} // namespace

i32 AaSysComLinkCanSendInEuContext()
{
    return EuContextSocket::getSendingInEuContext();
}

bool AaSysComLinkSendViaEuContextSocket(void** message)
{
    return EuContextSocket::ofThisThread().send(message);
}

void AaSysComLinkSendigInEuContext(i32 value)
{
    EuContextSocket::setSendingInEuContext(value == 1);
}

void AaSysComLinkInitCE()
{
    SocketReceiver::messageSizeThresholdInit();
    aaSysComUdsWatchRoutingTag();
}

void AaSysComLinkSetSocketRxBufferSize()
{
    constexpr const char* tag = "qox.service.aasyscom.socketlink.rx.buffersize";
    u32 size = 0;
    if (AaConfigTagGetU32(tag, &size) || !size)
        return;
    print.in(__func__).dbg("Successfuly get config tag \"%s\" value = %d", tag, int(size));
    ConnectionlessLink::setRxBufferSize(size);
}

void AaSysComLinkSetDefaultUdsPath() {}

void AaSysComLinkAddDefaultSocketHop()
{
    constexpr u32 lastResort = 255;
    print.inf("%s: Adding SysComSocket hop and link", __func__);
    const u32 linkId =
        AaSysComLinkRegister(AASYSCOM_SOCKET_LINK_CPID, AASYSCOM_SOCKET_LINK_CPID, 0, 0, aaSysComMaxPayload);
    AaSysComHopRegister(AASYSCOM_ADDRESS_ANY, lastResort, linkId);
}

void AaSysComLinkAddDefaultUDSLinks()
{
    addUdsLink(AASYSCOM_UDS_SERVER_LINK_CPID, "%s: Adding UDS server link");
    addUdsLink(AASYSCOM_UDS_CLIENT_LINK_CPID, "%s: Adding UDS client link");
}
