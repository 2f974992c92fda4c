// The files of the snapshot that is being taken. It belongs to the tech-log server's EU, and all callbacks of
// files run from here.
#pragma once
#include "AaTrblMessages.h"
#include "Registry.h"
#include <atomic>
#include <deque>

namespace aaTrbl {

class Transfer {
public:
    // No callback begins once the process is stopping.
    explicit Transfer(const std::atomic<bool>& isStopping) : isStopping_(isStopping) {}
    ~Transfer() { abandon(); }

    bool exists() const { return exists_; }

    SAaTrblFilePrepareResp freeze(u32 coverage);
    EAaTrblListingStatus list(u32 coverage, Files& files);
    SAaTrblFilePrepareResp freezeSelected(u32 coverage, const std::vector<std::string>& names);
    // isFetched: the file that was offered last has reached the collector.
    SAaTrblFileStoreResp store(u32 first, bool isFetched);
    void end(bool isFetched); // with the delete callbacks
    void abandon();           // without them

private:
    SAaTrblFilePrepareResp prepareFiles();
    void releaseFirst(bool isFetched);
    void dropFirst(bool unregister = false);

    const std::atomic<bool>& isStopping_;
    Registry& registry_ = Registry::instance();
    std::deque<File> files_;
    bool exists_ = false;
    bool isStoring_ = false; // the first of the files has been offered
};

} // namespace aaTrbl
