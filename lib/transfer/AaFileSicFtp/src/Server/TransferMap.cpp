#include "TransferMap.h"
#include "AaConfigRad.h"
#include "AaFormat.h"

namespace sicftp {
namespace {

// When a request conflicts with an ongoing transfer: never; if both have the same path; if the requested path
// is inside the ongoing one; if it is around the ongoing one; in both of these cases.
enum Policy : u8 { no, same, in, out, both };

// One row for each action in the map. The columns are the requested actions in their order.
constexpr struct Row {
    Action ongoing;
    Policy policies[size_t(Action::GetSize) + 1];
} policyTable[] = {
    // clang-format off
    {Action::Read,                {no,   same, no,   no,   same, no,   same, in,   no,   in,   in, no, no}},
    {Action::Write,               {no,   same, no,   no,   same, same, same, in,   in,   in,   in, no, no}},
    {Action::List,                {no,   no,   no,   no,   no,   no,   out,  both, no,   both, in, no, no}},
    {Action::ListRecursive,       {no,   no,   no,   no,   no,   no,   out,  both, no,   both, in, no, no}},
    {Action::CopyFileSource,      {no,   same, no,   no,   same, no,   same, in,   no,   in,   in, no, no}},
    {Action::CopyFileDestination, {same, same, in,   in,   same, same, same, in,   in,   in,   in, no, in}},
    {Action::CopyDirSource,       {no,   out,  no,   no,   out,  no,   out,  both, no,   both, in, no, no}},
    {Action::CopyDirDestination,  {out,  out,  both, both, out,  out,  out,  both, both, both, in, no, both}},
    // clang-format on
};

bool liesWithin(const std::string& inner, const std::string& outer)
{
    return inner == outer || (outer.ends_with('/') && inner.starts_with(outer));
}

// Returns a description of the conflict, or NULL.
const char* collision(Policy policy, const std::string& ongoing, const std::string& requested)
{
    switch (policy) {
    case same:
        return ongoing == requested ? "path equality" : nullptr;
    case in:
        return liesWithin(requested, ongoing) ? "ongoing path containment" : nullptr;
    case out:
        return liesWithin(ongoing, requested) ? "requested path containment" : nullptr;
    case both:
        return liesWithin(ongoing, requested) || liesWithin(requested, ongoing) ? "mutual path containment"
                                                                                : nullptr;
    default:
        return nullptr;
    }
}

constexpr char collector[] = "aaSicFtpGarbageCollector";

// Renames an unfinished upload, so that its name shows this. It stays until the next transfer to this
// destination begins. If the new name is too long, the file is removed.
void putAside(const std::string& temporary)
{
    const std::string outdated = createTmpFileName(temporary, outdatedSuffix);
    if (outdated.empty())
        AaFileRemove(temporary.c_str());
    else if (AaFileRename(temporary.c_str(), outdated.c_str()) == EAaFileRet_Ok)
        print.wrn("%s(): garbage collector renamed \"%s\" to \"%s\"", collector, temporary.c_str(),
                  outdated.c_str());
}

void abandon(const char* path, Transfer& transfer)
{
    print.wrn("%s(): garbage collector found outdated element (key: \"%s\")", collector, path);
    if (transfer.file.close())
        print.err("%s(): cannot close file \"%s\" in garbage collector (no error handling required)",
                  collector, path);
    if (transfer.action == Action::Write)
        putAside(transfer.tmpFileName);
    if (transfer.isListing())
        print.inf("%s(): garbage collector removed %s transfer entry for \"%s\"", collector,
                  transfer.action == Action::List ? "LIST" : "LIST RECURSIVE", path);
    else
        print.dbg("%s(): garbage collector removed %s transfer entry for \"%s\"", collector,
                  transfer.action == Action::Read ? "GET" : "PUT", path);
}

std::string describe(const Transfer& transfer)
{
    const void* stream = transfer.file.get();
    switch (transfer.action) {
    case Action::Read:
        return aaFormat("stream:%p action=READ filesize=%u offset=%llu block_size=%u", stream,
                        transfer.filesize, static_cast<unsigned long long>(transfer.offset),
                        transfer.blockSize);
    case Action::Write:
        return aaFormat("stream:%p action=WRITE  tmpFileName:%s", stream, transfer.tmpFileName.c_str());
    case Action::List:
        return aaFormat("action=LIST nfiles=%zu offset=0", transfer.listing.size());
    case Action::ListRecursive:
        return aaFormat("action=LIST RECURSIVE nfiles=%zu offset=0", transfer.listing.size());
    case Action::CopyFileSource:
        return "action=COPY FILE (source)";
    case Action::CopyFileDestination:
        return "action=COPY FILE (destination)";
    case Action::CopyDirSource:
        return "action=COPY DIR (source)";
    default:
        return "action=COPY DIR (destination)";
    }
}

} // namespace

std::optional<TransferMap::Handle> TransferMap::find(const Key& key)
{
    const Handle entry = entries_.find(key);
    return entry == entries_.end() ? std::nullopt : std::optional(entry);
}

bool TransferMap::isFull(const char* function) const
{
    static constexpr size_t mostEntries = 256;
    if (entries_.size() < mostEntries)
        return false;
    print.err("%s(): too many ongoing SICFTP transfers (%zu). Retry later!", function, entries_.size());
    return true;
}

const Transfer* TransferMap::lookupForOngoingTransfer(Action requested, const std::string& path) const
{
    for (const auto& [key, transfer] : entries_) {
        const Policy policy =
            std::ranges::find(policyTable, transfer.action, &Row::ongoing)->policies[size_t(requested)];
        print.dbg("%s(): policy %d, ongoing action: %d, requested action: %d", __func__, policy,
                  int(transfer.action), int(requested));
        if (const char* how = collision(policy, key.path, path)) {
            print.dbg("%s(): %s for \"%s\" and \"%s\"", __func__, how,
                      (policy == in ? path : key.path).c_str(), (policy == in ? key.path : path).c_str());
            return &transfer;
        }
    }
    return nullptr;
}

void TransferMap::collect(u32 timeout)
{
    for (auto next = entries_.begin(); next != entries_.end();) {
        const Handle entry = next++;
        auto& [key, transfer] = *entry;
        print.dbg("%s(): garbage collector found element (action: %d key: \"%s\")", collector,
                  int(transfer.action), key.path.c_str());
        if (transfer.isCopy()) // a copy ends with its result
            continue;
        const u32 age = u32((aaNow() - transfer.lastStep) / aaSecond);
        print.dbg("%s(): garbage collector lastOperationTimestamp: %llu, diff result: %u, "
                  "aaFileSicFtpServerTimeout: %u",
                  collector, static_cast<unsigned long long>(transfer.lastStep), age, timeout);
        if (age > timeout) {
            abandon(key.path.c_str(), transfer);
            remove(entry);
        }
    }
}

void TransferMap::dump() const
{
    if (AaConfigRadGetValue(print.featureId))
        for (const auto& [key, transfer] : entries_)
            print.dbg("AaFileSicFtpServer: %.255s",
                      aaFormat("transferMap[%s]: %s", key.path.c_str(), describe(transfer).c_str()).c_str());
}

} // namespace sicftp
