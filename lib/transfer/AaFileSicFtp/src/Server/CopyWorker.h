// Copies can take many minutes, so a second EU makes them. The server puts jobs into one queue and gets them
// back, with their results, from another. A message notifies the server of each result.
#pragma once
#include "TransferMap.h"
#include <deque>

namespace sicftp {

struct CopyJob {
    bool isDirectory;
    TAaSysComSicad requester;
    CopyRequest names;
    TransferMap::Handle source, destination; // only for the server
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

    std::mutex mutex_; // protects both queues; no function is called while it is held
    std::deque<CopyJob> requests_, results_;
    SAaSem* waiting_; // its value is the number of requests
};

} // namespace sicftp
