// The server EU of a node. It handles one request after the other and answers each before the next, except
// for copies. Server.cpp contains the loop, Blocks.cpp downloads and uploads, Listings.cpp, Copies.cpp and
// Names.cpp the rest. Prints contain the names of the handlers.
#pragma once
#include "AaSysTimer.h"
#include "CopyWorker.h"

namespace sicftp {

inline std::string resolve(const Name& name)
{
    return aaTransferResolve(name.text);
}

class Server {
public:
    Server(CopyWorker& worker, u32 timeout) : worker_(worker), timeout_(timeout) {}
    void aaSicFtpServerLoop();

private:
    using Handle = TransferMap::Handle;

    void aaSicFtpGetFileBlock(const AaMessage& message);
    Result openDownload(const GetRequest& request, TAaSysComSicad requester, std::optional<Handle>& entry);
    Result readBlock(const GetRequest& request, Transfer& transfer, GetResponse& response);
    void aaSicFtpPutFileBlock(const AaMessage& message);
    Result openUpload(const PutRequest& request, TAaSysComSicad requester, std::optional<Handle>& entry);

    void listDirectory(const AaMessage& message, bool recursive);
    Result openListing(const ListRequest& request, TAaSysComSicad requester, bool recursive, Handle& entry);

    void copy(const AaMessage& message, bool isDirectory);
    Result startCopy(CopyJob& job);
    void answerCopy(const CopyJob& job) const;
    void answerFinishedCopies();

    Result aaSicFtpRemoveFile(const Name& name) const;
    Result changeDir(const char* function, const char* request, Action action, const char* change,
                     EAaFileRet (*run)(const char*), const Name& name) const;
    Result aaSicFtpRemoveDir(const Name& name) const;
    Result aaSicFtpCreateDir(const Name& name) const;
    Result aaSicFtpExists(const Name& name, u32& type) const;
    Result aaFileSicFtpGetSize(const Name& name, u32& size) const;

    void collectGarbage();
    void adjustTimer();
    void sendMessage(AaMessage response) const;
    template <class Response>
    void answer(const AaMessage& request, const Response& response, std::span<const u8> data = {},
                size_t zeros = 0) const
    {
        sendMessage(encode(request.id() + 1, request.sender(), response, data, zeros));
    }

    CopyWorker& worker_;
    const u32 timeout_; // seconds
    const TAaSysComSicad address_ = AaSysComSicadGet(AAFILE_SICFTP_CPID, AaSysComGetOwnNid());
    TransferMap transfers_;
    Sizes sizes_{};
    std::vector<u8> block_;
    std::optional<TAaSysTimerId> timer_;
    bool hasCollected_ = false;
};

} // namespace sicftp
