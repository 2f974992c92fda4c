// Copies on the server's node. Both paths of a copy are in the map until the worker has its result.
#include "Server.h"
#include <filesystem>

namespace sicftp {

static const char* handlerName(bool isDirectory)
{
    return isDirectory ? "aaSicFtpCopyDir" : "aaSicFtpCopyFile";
}

Result Server::startCopy(CopyJob& job)
{
    const bool isDirectory = job.isDirectory;
    const char *function = handlerName(isDirectory), *kind = isDirectory ? "Dir" : "File";
    const char *sourceName = job.names.name.text, *destinationName = job.names.destination.text;
    const std::string source = resolve(job.names.name), destination = resolve(job.names.destination);
    if (source.empty())
        return print.fail(EAaFileSicFtpRet_InvalidParameter, "%s(): invalid source path! (src%sName=\"%s\")",
                          function, kind, sourceName);
    if (destination.empty())
        return print.fail(EAaFileSicFtpRet_InvalidParameter,
                          "%s(): invalid destination path! (dest%sName=\"%s\")", function, kind,
                          destinationName);

    const Action reading = isDirectory ? Action::CopyDirSource : Action::CopyFileSource;
    const Action writing = isDirectory ? Action::CopyDirDestination : Action::CopyFileDestination;
    if (transfers_.lookupForOngoingTransfer(reading, source))
        return isDirectory
                   ? print.fail(
                         EAaFileSicFtpRet_DirNotReadable,
                         "%s(): ongoing SICFTP transfer for source \"%s\", thus cannot copy directory!",
                         function, sourceName)
                   : print.fail(EAaFileSicFtpRet_FileNotReadable,
                                "%s(): ongoing SICFTP transfer for source file \"%s\"!", function,
                                sourceName);
    if (transfers_.lookupForOngoingTransfer(writing, destination))
        return isDirectory
                   ? print.fail(
                         EAaFileSicFtpRet_DirNotWritable,
                         "%s(): ongoing SICFTP transfer for destination \"%s\", thus cannot copy directory!",
                         function, destinationName)
                   : print.fail(EAaFileSicFtpRet_FileNotWritable,
                                "%s(): ongoing SICFTP transfer for destination file \"%s\"!", function,
                                destinationName);
    if (std::error_code missing; !isDirectory && std::filesystem::equivalent(source, destination, missing))
        return print.fail(EAaFileSicFtpRet_FileAlreadyExists,
                          "%s(): It is not allowed to copy a file to itself! (src=\"%s\", dest=\"%s\")",
                          function, sourceName, destinationName);

    if (transfers_.isFull(function))
        return EAaFileSicFtpRet_NoMemory;
    job.source = transfers_.add({job.requester, source}, reading);
    job.destination = transfers_.add({job.requester, destination}, writing);
    worker_.add(job);
    return EAaFileSicFtpRet_OK;
}

void Server::copy(const AaMessage& message, bool isDirectory)
{
    CopyJob job{isDirectory, message.sender(), decode<CopyRequest>(message)};
    print.dbg(isDirectory ? "%s(): AAFILE_SICFTP_COPY_DIR_REQ_MSG: srcDirName=\"%s\" destDirName=\"%s\""
                          : "%s(): AAFILE_SICFTP_COPY_REQ_MSG: srcFileName=\"%s\", destFileName=\"%s\"",
              handlerName(isDirectory), job.names.name.text, job.names.destination.text);
    if ((job.result = startCopy(job)))
        answerCopy(job);
}

void Server::answerCopy(const CopyJob& job) const
{
    sendMessage(encode(job.isDirectory ? AAFILE_SICFTP_COPY_DIR_RESP_MSG : AAFILE_SICFTP_COPY_RESP_MSG,
                       job.requester, CopyResponse{job.names.name, job.names.destination, job.result}));
}

void Server::answerFinishedCopies()
{
    while (const std::optional job = worker_.takeResult()) {
        print.dbg("%s(): new COPY %s result (src=\"%s\", dest=\"%s\")", "aaSicFtpServerLoop",
                  job->isDirectory ? "DIR" : "FILE", job->names.name.text, job->names.destination.text);
        answerCopy(*job);
        transfers_.remove(job->source);
        transfers_.remove(job->destination);
    }
}

} // namespace sicftp
