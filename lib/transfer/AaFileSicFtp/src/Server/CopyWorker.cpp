#include "CopyWorker.h"
#include "AaFileCopy.h"
#include "AaFileHelpers.h"

namespace sicftp {

static Result copy(const CopyJob& job)
{
    const char *source = job.names.name.text, *destination = job.names.destination.text;
    print.dbg("aaSicFtpWorkerLoop(): new COPY %s request (src: %s, dest: %s)",
              job.isDirectory ? "DIR" : "FILE", source, destination);
    if (!aaTransferLock(destination)) // if that writer is halted, waiting for it would block all later copies
        return job.isDirectory ? EAaFileSicFtpRet_DirNotWritable : EAaFileSicFtpRet_FileNotWritable;
    // An archive may have brought a link since the request.
    const int result = aaTransferLeavesVolume(source) || aaTransferLeavesVolume(destination)
                           ? EAaFileRet_Error
                       : job.isDirectory ? aaFileCopyDirForPeer(source, destination)
                                         : AaFileCopy(source, destination);
    if (result == EAaFileRet_Ok || (job.isDirectory && result == EAaFileRet_AlreadyExists))
        return EAaFileSicFtpRet_OK;
    if (result == EAaFileRet_NotPortable)
        return EAaFileSicFtpRet_NotPortable;
    return job.isDirectory ? EAaFileSicFtpRet_DirCopyError : EAaFileSicFtpRet_FileCopyError;
}

void CopyWorker::put(std::deque<CopyJob>& queue, const CopyJob& job)
{
    const AaMutexLock lock(mutex_);
    queue.push_back(job);
}

std::optional<CopyJob> CopyWorker::take(std::deque<CopyJob>& queue)
{
    const AaMutexLock lock(mutex_);
    if (queue.empty())
        return std::nullopt;
    const CopyJob job = queue.front();
    queue.pop_front();
    return job;
}

void CopyWorker::add(const CopyJob& job)
{
    put(requests_, job);
    AaSemPost(waiting_);
}

void CopyWorker::aaSicFtpWorkerLoop()
{
    print.dbg("%s(): entering endless loop of AaSICFTPWorkerTask.", __func__);
    for (;;) {
        AaSemWait(waiting_);
        if (std::optional job = take(requests_)) {
            job->result = copy(*job);
            put(results_, *job);
            // If the pool has no message, the server finds the result at the next tick of its timer.
            const TAaSysComSicad server = AaSysComSicadGet(AAFILE_SICFTP_CPID, AaSysComGetOwnNid());
            AaMessage::create(AAFILE_SICFTP_WORKER_RESULT_MSG, 0, server).send(AASYSCOM_ADDRESS_NONE);
        }
        print.dbg("%s(): task processed", __func__);
    }
}

} // namespace sicftp
