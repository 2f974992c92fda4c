#include "Upload.h"
#include "AaGuards.h"
#include <map>

namespace tftp {

// Shared by all uploads of one file.
struct Upload::Target {
    std::mutex mutex;               // only these uploads use it
    const Upload* writer = nullptr; // NULL when the file is complete
    AaFileWriteLock lock;
    AaTransferFile file;
};

std::shared_ptr<Upload::Target> Upload::targetOf(const std::string& nativePath)
{
    static std::mutex mutex;
    static auto& targets = *new std::map<std::string, std::weak_ptr<Target>>;
    const AaMutexLock lock(mutex);
    std::erase_if(targets, [](const auto& entry) { return entry.second.expired(); });
    std::shared_ptr target = targets[nativePath].lock();
    if (!target)
        targets[nativePath] = target = std::make_shared<Target>();
    return target;
}

Upload::Upload(std::string path) : path_(std::move(path)), target_(targetOf(aaTransferResolve(path_.c_str())))
{
}

Upload::~Upload()
{
    const AaMutexLock lock(target_->mutex);
    if (target_->writer == this)
        discard();
}

void Upload::discard()
{
    target_->file.close();
    target_->writer = nullptr;
    AaFileRemove(path_.c_str());
    target_->lock = {};
}

std::optional<Error> Upload::open()
{
    const AaMutexLock lock(target_->mutex);
    if (target_->writer)
        discard();
    AaFileWriteLock fileLock = aaTransferLock(path_.c_str());
    int reason = errno;
    if (!fileLock || !(target_->file = AaTransferFile(path_.c_str(), "w", &reason)))
        return reason == ENOENT   ? Error::FileNotFound
               : reason == ENOSPC ? Error::DiskFull
                                  : Error::AccessViolation;
    target_->lock = std::move(fileLock);
    target_->writer = this;
    return std::nullopt;
}

std::optional<Error> Upload::store(std::span<const u8> data, bool isLast)
{
    const AaMutexLock lock(target_->mutex);
    if (target_->writer != this)
        return Error::AccessViolation;
    if (!target_->file.write(data) || (isLast && target_->file.close())) {
        const Error error = errno == ENOSPC ? Error::DiskFull : Error::AccessViolation;
        discard();
        return error;
    }
    if (isLast) {
        target_->writer = nullptr;
        target_->lock = {};
    }
    return std::nullopt;
}

} // namespace tftp
