// The files of the current snapshot. Only the tech-log server's EU uses this class. All callbacks of files run
// from here.
#pragma once
#include "AaTrblMessages.h"
#include "Registry.h"
#include <atomic>
#include <deque>

namespace aaTrbl {

class Transfer {
public:
    // No more callbacks start when isStopping is true.
    explicit Transfer(const std::atomic<bool>& isStopping) : isStopping_(isStopping) {}
    ~Transfer() { abandon(); }

    bool exists() const { return exists_; }

    SAaTrblFilePrepareResp freeze(u32 coverage);
    EAaTrblListingStatus list(u32 coverage, Files& files);
    SAaTrblFilePrepareResp freezeSelected(u32 coverage, const std::vector<std::string>& names);
    // isFetched: the collector has fetched the last offered file.
    SAaTrblFileStoreResp store(u32 first, bool isFetched);
    void end(bool isFetched); // calls the delete callbacks
    void abandon();           // calls no delete callbacks

private:
    SAaTrblFilePrepareResp prepareFiles();
    void releaseFirst(bool isFetched);
    void dropFirst(bool unregister = false);

    const std::atomic<bool>& isStopping_;
    Registry& registry_ = Registry::instance();
    std::deque<File> files_;
    bool exists_ = false;
    bool isStoring_ = false; // the first file has been offered
};

} // namespace aaTrbl
