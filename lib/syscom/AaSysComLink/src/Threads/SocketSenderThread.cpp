#include "SocketSenderThread.h"
#include "AaRTOSApi.h"
#include "AaAssert.h"
#include "AaSysCom.h"
#include "Sockets/SocketExceptions.h"

namespace AaSysComLink {

void SocketSenderThread::stopThread()
{
    for (const u16 cpid : cpids_)
        AaSysComUserDeregister(cpid);
    running_ = false;
}

void SocketSenderThread::runThread()
{
    for (const u16 senderCpid : cpids_)
        AA_ASSERT(AASYSCOM_CP_INVALID != AaSysComEuUserRegister(senderCpid));
    while (running_ && AaRtos::canReceive()) {
        i32 failed = -1;
        try {
            sender_->sendMessage();
            continue;
        } catch (const SocketSendException& e) {
            failed = e.handle;
        }
        if (running_)
            onError_(failed);
    }
}

} // namespace AaSysComLink
