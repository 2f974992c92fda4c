// Lists directories. The first request reads the whole directory; each response contains a part of the
// listing.
#include "Server.h"

namespace sicftp {

static const char* handlerName(bool recursive)
{
    return recursive ? "aaSicFtpListDirRecursive" : "aaSicFtpListDir";
}

// Finds or creates the listing's entry.
Result Server::openListing(const ListRequest& request, TAaSysComSicad requester, bool recursive,
                           Handle& entry)
{
    const char *function = handlerName(recursive), *name = request.name.text;
    const TransferMap::Key key{requester, resolve(request.name)};
    if (key.path.empty())
        return print.fail(EAaFileSicFtpRet_DirNotFound, "%s(): invalid path! (path=\"%s\")", function, name);
    const std::optional own = transfers_.find(key);
    if (own && (*own)->second.isListing()) {
        entry = *own;
        return EAaFileSicFtpRet_OK;
    }
    const Action action = recursive ? Action::ListRecursive : Action::List;
    if (own || transfers_.lookupForOngoingTransfer(action, key.path))
        return print.fail(EAaFileSicFtpRet_DirNotReadable,
                          "%s(): ongoing SICFTP operation for path \"%s\", thus cannot %slist directory!",
                          function, name, recursive ? "recursive " : "");

    if (transfers_.isFull(function))
        return EAaFileSicFtpRet_NoMemory;
    AaFileEntries nodes;
    if (const EAaFileRet result = AaFileListDir(&nodes.array, &nodes.count, name, recursive))
        return recursive ? EAaFileSicFtpRet_DirNotReadable
                         : print.fail(EAaFileSicFtpRet_DirNotWritable,
                                      "%s(): cannot get directory listing for path \"%s\"! (retVal=%d)",
                                      function, name, result);
    entry = transfers_.add(key, action);
    for (const SAaFileDirNode* node : std::span(nodes.array, nodes.count))
        entry->second.listing.push_back({node->name, node->path});
    return EAaFileSicFtpRet_OK;
}

void Server::listDirectory(const AaMessage& message, bool recursive)
{
    static constexpr size_t longestText = largestPayload - sizeof(ListResponse) - 1 - padding;
    const char* function = handlerName(recursive);
    const auto request = decode<ListRequest>(message);
    print.dbg("%s(): AAFILE_SICFTP_%s_REQ_MSG: dir=\"%s\", offset=%u, maxEntries=%u", function,
              recursive ? "LIST_REC" : "LIST", request.name.text, request.offset, request.maxEntries);
    transfers_.dump();
    const auto refuse = [&](Result result) {
        answer(message, ListResponse{request.name, result}, {}, padding);
    };
    Handle entry;
    if (const Result result = openListing(request, message.sender(), recursive, entry))
        return refuse(result);
    const auto& listing = entry->second.listing;
    const u32 total = u32(listing.size());
    if (request.offset > total)
        return refuse(print.fail(EAaFileSicFtpRet_OutOfRange,
                                 "%s(): offset %u in %sdirectory listing is out of valid range (0..%u)!",
                                 function, request.offset, recursive ? "recursive " : "", total));

    ListResponse response{request.name, EAaFileSicFtpRet_OK, total, request.offset};
    block_.clear();
    for (const Transfer::Entry& node : std::span(listing).subspan(request.offset)) {
        const std::string& line = recursive ? node.path : node.name;
        if (response.entries == request.maxEntries || block_.size() + line.size() >= longestText)
            break;
        block_.insert(block_.end(), line.begin(), line.end());
        block_.push_back('\n');
        ++response.entries;
    }
    if (response.entries)
        block_.push_back('\0');
    answer(message, response, block_, padding);
    if (request.offset + response.entries == total)
        transfers_.remove(entry);
    else
        entry->second.lastStep = aaNow();
}

} // namespace sicftp
