#include "AaSem.h"
#include "AaServiceEu.h"
#include "AaServiceShutdown.h"

u32 AaServiceEu::run(void* self)
{
    AaServiceEu& eu = *static_cast<AaServiceEu*>(self);
    const TAaSysComCpid cpid = eu.settings_.cpid;
    const bool hasAddress = eu.hasAddress_ = AaSysComEuUserRegister(cpid) == cpid;
    AaSemPost(eu.changed_);
    if (hasAddress) {
        eu.serve_();
        AaSysComUserDeregister(cpid);
        AaSemPost(eu.changed_);
    }
    return 0;
}

AaServiceEu::Start AaServiceEu::start(u32& error)
{
    if (!changed_)
        AaSemCreateC(&changed_, 0);
    isStopping_ = false;
    const auto [name, cpid, stackSize, priority, isRealTime] = settings_;
    TAaProEuId id;
    error = isRealTime ? AaSysComEuCreateAndStartWithPolicy(&id, name, run, stackSize,
                                                            EAaProEuSchedulingPolicy_RealTime, priority, 0,
                                                            this, 0, 0)
                       : AaSysComEuCreateAndStart(&id, name, run, stackSize, priority, this, 0);
    if (error)
        return Start::NoEu;
    AaSemWait(changed_);
    return hasAddress_ ? Start::Running : Start::NoCpid;
}

void AaServiceEu::stop()
{
    if (!std::exchange(hasAddress_, false))
        return;
    isStopping_ = true;
    const TAaSysComSicad address = AaSysComSicadGet(settings_.cpid, AASYSCOM_NODE_LOCAL);
    if (AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, address).send(address))
        AaSemWait(changed_);
}

// Anybody can send the message.
AaServer::Row AaServiceEu::stopRow(AaServer& server) const
{
    return {AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, [this, &server](AaMessage&) {
                if (isStopping_)
                    server.stop();
            }};
}
