#include "Server.h"
#include "AaConfigRad.h"
#include "AaSysComServer.h"
#include "AaTagNames.h"

namespace sicftp {

constexpr char loop[] = "aaSicFtpServerLoop";

void Server::sendMessage(AaMessage response) const
{
    if (!response)
        return print.err("%s(): cannot create the response, the request stays unanswered!", __func__);
    print.dbg("%s(): Send message: id=0x%04x, size=%hu, receiver=0x%08X", __func__, response.id(),
              u16(response.size()), response.receiver());
    response.send(address_);
}

void Server::collectGarbage()
{
    if (!std::exchange(hasCollected_, true))
        print.dbg("%s(): GC is working.", loop);
    answerFinishedCopies();
    transfers_.collect(timeout_);
    if (timer_ && transfers_.isEmpty())
        AaMessage(AaSysTimermDelete(*std::exchange(timer_, std::nullopt))).reset();
}

// The timer runs only while there are transfers that may have to be ended.
void Server::adjustTimer()
{
    static constexpr u32 period = 2 * microsecondsPerSecond;
    if (timer_ || transfers_.isEmpty())
        return;
    AaMessage tick = AaMessage::create(AAFILE_SICFTP_GC_TIMER_MSG, 0, address_);
    if (tick)
        AaSysComMsgSetSender(tick.get(), address_);
    TAaSysTimerId timer;
    if (!tick || AaSysTimermCreate(&timer, period, period, tick.get()) != EAaSysTimeRetVal_NoError)
        return print.err("%s(): cannot create the GC timer, trying again after the next request!", loop);
    tick.release();
    timer_ = timer;
    print.dbg("%s(): GC timer created.", loop);
}

void Server::aaSicFtpServerLoop()
{
    print.dbg("%s(): cpid=0x%04X, nid=0x%04x, sicAddr=0x%08X", __func__, AAFILE_SICFTP_CPID,
              AaSysComSicadGetNid(address_), address_);
    const auto request = [this](TAaSysComMsgId id, u32 size, AaServer::Handler handle) {
        return AaServer::Row{id, size, [this, handle](AaMessage& message) {
                                 sizes_ = readSizes();
                                 print.dbg("%s(): Received message: id=0x%04x, size=%hu, sender=0x%08X", loop,
                                           message.id(), u16(message.size()), message.sender());
                                 print.dbg("%s(): chunksize=%u, blocksize=%u", loop, sizes_.chunk,
                                           sizes_.block);
                                 handle(message);
                                 adjustTimer();
                             }};
    };
    const auto change = [&](TAaSysComMsgId id, Result (Server::*handle)(const Name&) const) {
        return request(id, sizeof(NameRequest), [this, handle](AaMessage& message) {
            const Name name = decode<NameRequest>(message).name;
            answer(message, NameResponse{name, (this->*handle)(name)});
        });
    };
    const auto question = [&](TAaSysComMsgId id, Result (Server::*handle)(const Name&, u32&) const) {
        return request(id, sizeof(NameRequest), [this, handle](AaMessage& message) {
            ValueResponse response{decode<NameRequest>(message).name};
            response.retcode = (this->*handle)(response.name, response.value);
            answer(message, response);
        });
    };
    AaServer server(
        print, __func__,
        {
            request(AAFILE_SICFTP_GET_REQ_MSG, sizeof(GetRequest),
                    [this](auto& m) { aaSicFtpGetFileBlock(m); }),
            request(AAFILE_SICFTP_PUT_REQ_MSG, sizeof(PutRequest),
                    [this](auto& m) { aaSicFtpPutFileBlock(m); }),
            request(AAFILE_SICFTP_LIST_REQ_MSG, sizeof(ListRequest),
                    [this](auto& m) { listDirectory(m, false); }),
            request(AAFILE_SICFTP_LIST_REC_REQ_MSG, sizeof(ListRequest),
                    [this](auto& m) { listDirectory(m, true); }),
            request(AAFILE_SICFTP_COPY_REQ_MSG, sizeof(CopyRequest), [this](auto& m) { copy(m, false); }),
            request(AAFILE_SICFTP_COPY_DIR_REQ_MSG, sizeof(CopyRequest), [this](auto& m) { copy(m, true); }),
            change(AAFILE_SICFTP_REMOVE_REQ_MSG, &Server::aaSicFtpRemoveFile),
            change(AAFILE_SICFTP_REMOVE_DIR_REQ_MSG, &Server::aaSicFtpRemoveDir),
            change(AAFILE_SICFTP_CREATE_DIR_REQ_MSG, &Server::aaSicFtpCreateDir),
            question(AAFILE_SICFTP_EXISTS_REQ_MSG, &Server::aaSicFtpExists),
            question(AAFILE_SICFTP_GET_SIZE_REQ_MSG, &Server::aaFileSicFtpGetSize),
            {AAFILE_SICFTP_WORKER_RESULT_MSG, 0, [this](auto&) { answerFinishedCopies(); }},
            {AAFILE_SICFTP_GC_TIMER_MSG, 0, [this](auto&) { collectGarbage(); }},
        });
    print.dbg("%s(): entering endless loop of AaSICFTPTask.", __func__);
    server.run();
}

static u32 aaSICFTPTask(void* worker)
{
    static constexpr u32 defaultServerTimeout = 30;
    AaTransferFile::servesPeers = true;
    print.inf("aaFileSicFtpServerWaitForSysComOwnnid(): waiting for ownnid");
    aaTransferAwaitTag<u16, aaTagOwnNid>(print, "aaFileSicFtpServerSysComOwnnidListener");
    print.inf("aaFileSicFtpServerWaitForSysComOwnnid(): ownnid is set");

    const u64 clientSeconds = AaConfigRadGetValue(aaRadKey("AaFileSicFtpClientTimeout"));
    const u32 clientTimeout =
        clientSeconds ? u32(std::min<u64>(clientSeconds * microsecondsPerSecond, AASYSCOM_WAIT_FOREVER - 1))
                      : aaTransferSetting("qox.service.aafile.sicftp.client.timeout", defaultClientTimeout);
    shared(aaFileSicFtpClientTimeout) = clientTimeout;
    print.inf("Client timeout set to %u seconds.", clientTimeout / microsecondsPerSecond);

    u32 timeout = AaConfigRadGetValue(aaRadKey("AaFileSicFtpServerTimeout"));
    if (!timeout)
        timeout = aaTransferSetting("qox.service.aafile.sicftp.server.timeout", defaultServerTimeout);
    print.inf("Server timeout set to %u seconds.", timeout);

    Server(*static_cast<CopyWorker*>(worker), timeout).aaSicFtpServerLoop();
    return 0;
}

static u32 aaSICFTPWorkerTask(void* worker)
{
    static_cast<CopyWorker*>(worker)->aaSicFtpWorkerLoop();
}

} // namespace sicftp

i32 AaFileSicFtpInit(void)
{
    using namespace sicftp;
    static constexpr u32 stackSize = 4092;
    static constexpr i32 niceness = 10;
    TAaProEuPriority priority = 27;
    if (AaConfigTagGetU32("qox.service.aafile.sicftp.server.priority", &priority))
        print.inf("%s(): SicFtp-server priority config-tag not set/found; using default priority: %d",
                  __func__, int(priority));
    else
        print.inf("%s(): SicFtp-server priority config-tag found; using new priority: %d", __func__,
                  int(priority));
    EAaProEuSchedulingPolicy policy = EAaProEuSchedulingPolicy_RealTime;
    AaProEeGetDefaultSchedulingPolicy(&policy);

    static CopyWorker& worker = *new CopyWorker;
    TAaProEuId eu;
    if (AaSysComEuCreateAndStartWithPolicy(&eu, "AaSICFTPTask", aaSICFTPTask, stackSize, policy, priority,
                                           niceness, &worker, 0, false))
        return -1;
    // The address is registered here, so that no request is lost before the EU runs.
    if (!AaSysComUserRegister(AAFILE_SICFTP_CPID, eu))
        return print.fail(-1, "%s(): cannot register CPID 0x%04X!", __func__, AAFILE_SICFTP_CPID);
    return AaProEuCreateAndStartWithPolicy(&eu, "AaSICFTPWorkerTask", aaSICFTPWorkerTask, stackSize, policy,
                                           priority, niceness, &worker, 0, false)
               ? -1
               : 0;
}
