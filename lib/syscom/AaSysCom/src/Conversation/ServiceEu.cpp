#include "AaSemLock.h"
#include "AaServiceEu.h"
#include "AaServiceShutdown.h"

// On the stack of the starting thread, which waits until "decided" is posted.
struct AaServiceEu::Starting {
    AaServiceEu& eu;
    SAaSem* decided;
    bool hasCpids;
};

namespace {

// Marks the service as ended when its EU ends for any reason, unless a new EU has been started meanwhile.
class Serving {
public:
    explicit Serving(std::atomic<TAaProEuId>& eu) : eu_(eu) {}
    ~Serving()
    {
        TAaProEuId self = AaProEuCurrent();
        if (eu_.compare_exchange_strong(self, 0))
            eu_.notify_all();
    }
    Serving(const Serving&) = delete;
    Serving& operator=(const Serving&) = delete;

private:
    std::atomic<TAaProEuId>& eu_;
};

} // namespace

bool AaServiceEu::takeCpids(Starting& starting)
{
    const AaSemPostAtEnd decided(starting.decided);
    for (const TAaSysComCpid cpid : settings_.cpids)
        if (cpid && AaSysComEuUserRegister(cpid) != cpid) {
            releaseCpids();
            return false;
        }
    serving_ = AaProEuCurrent();
    return starting.hasCpids = true;
}

// Skips CPIDs that another EU has taken over.
void AaServiceEu::releaseCpids() const
{
    for (const TAaSysComCpid cpid : settings_.cpids)
        if (cpid && AaSysComUserQueryEuid(cpid) == AaProEuCurrent())
            AaSysComUserDeregister(cpid);
}

u32 AaServiceEu::run(void* argument)
{
    Starting& starting = *static_cast<Starting*>(argument);
    AaServiceEu& eu = starting.eu;
    if (!eu.takeCpids(starting))
        return 0;
    const Serving serving(eu.serving_);
    eu.serve_();
    eu.releaseCpids();
    return 0;
}

AaServiceEu::Start AaServiceEu::start(u32* error)
{
    isStopping_ = false;
    Starting starting{*this, nullptr, false};
    AaSemCreateC(&starting.decided, 0);
    const auto& [name, cpids, stackSize, priority, policy, niceness] = settings_;
    TAaProEuId id;
    const u32 result = policy ? AaSysComEuCreateAndStartWithPolicy(&id, name, run, stackSize, *policy,
                                                                   priority, niceness, &starting, 0, 0)
                              : AaSysComEuCreateAndStart(&id, name, run, stackSize, priority, &starting, 0);
    if (!result)
        AaSemWait(starting.decided);
    AaSemDestroy(starting.decided);
    if (error)
        *error = result;
    return result ? Start::NoEu : starting.hasCpids ? Start::Running : Start::NoCpid;
}

void AaServiceEu::stop()
{
    const TAaProEuId eu = serving_;
    if (!eu)
        return;
    isStopping_ = true;
    const TAaSysComSicad address = AaSysComSicadGet(settings_.cpids[0], AASYSCOM_NODE_LOCAL);
    if (AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, address).send(address))
        serving_.wait(eu);
}

// Any process can send the message, so isStopping_ is the order.
AaServer::Row AaServiceEu::stopRow(AaServer& server) const
{
    return {AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, [this, &server](AaMessage&) {
                if (isStopping_)
                    server.stop();
            }};
}
