// A copy can take many minutes, so a second EU makes it while the server goes on. Jobs go to it through one
// queue and come back with their result through another; a message tells the server to look there.
#pragma once
#include "TransferMap.h"
#include <deque>

namespace sicftp {

struct CopyJob {
    bool isDirectory;
    TAaSysComSicad requester;
    CopyRequest names;
    TransferMap::Handle source, destination; // for the server alone
    Result result = EAaFileSicFtpRet_UndefinedError;
};

class CopyWorker {
public:
    CopyWorker() { AaSemCreateC(&waiting_, 0); }

    void add(const CopyJob& job);
    std::optional<CopyJob> takeResult() { return take(results_); }
    [[noreturn]] void aaSicFtpWorkerLoop();

private:
    void put(std::deque<CopyJob>& queue, const CopyJob& job);
    std::optional<CopyJob> take(std::deque<CopyJob>& queue);

    std::mutex mutex_; // of both queues; nothing is called under it
    std::deque<CopyJob> requests_, results_;
    SAaSem* waiting_; // counts the requests
};

} // namespace sicftp
