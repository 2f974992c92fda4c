/*
 * Takes registered files through a snapshot: it locks them in the registry, runs their prepare
 * callbacks, offers them one by one through their store callbacks, and runs the delete callback of
 * an offered file before it offers the next. freeze begins a snapshot in one step; list and
 * freezeSelected need two, so that the collector can choose names in between. After that, store is
 * called once with first set and then without it, until end or abandon clears the state. Until
 * then, exists_ keeps a second snapshot out, and the files in files_ stay locked.
 */
#include "Transfer.h"
#include "AaFile.h"
#include "AaTrblCollected.h"
#include "AaWire.h"
#include "Print.h"
#include <algorithm>

namespace aaTrbl {

namespace {
constexpr SAaTrblFilePrepareResp refused{EAaTrblStatus_Error, 0}, noFiles{EAaTrblStatus_NoFiles, 0};

// releaseFirst sets this just before the callback, which runs in the same thread and can ask
// aaTrblIsCollected. Other threads have their own copy, which stays false.
constinit thread_local bool isCollected = false; // for the file whose delete callback runs

// If the memory is too short for a file, the snapshot goes on without it.
int call(TAaTrblFileCb callback, const File& file)
try {
    return callback(file->logicalName.c_str(), file->userData);
} catch (const std::bad_alloc&) {
    // prepareFiles takes such a file out of the snapshot, and store treats it like a failed one,
    // since the value isn't AATRBL_CB_OK.
    return AATRBL_CB_NOT_READY;
}

SAaTrblFileStoreResp offer(const SAaTrblFileRecord& file, bool isLast)
{
    SAaTrblFileStoreResp answer{EAaTrblStatus_FileUploadable, isLast, file.compression};
    aaCopyText(answer.logicalName, file.logicalName.c_str());
    aaCopyText(answer.physicalName, file.physicalName.c_str());
    // The answer has 32 bits for the size. A file of 5 GiB is reported as 4294967295; a plain cast
    // would make it 1073741824.
    answer.size = u32(std::min<u64>(u64(AaFileGetSizeOf(answer.physicalName)), UINT32_MAX));
    return answer;
}
} // namespace

SAaTrblFilePrepareResp Transfer::freeze(u32 coverage)
{
    if (exists_) {
        print.err("startTransfer(): Can not start new transfer when previous is not yet handled.");
        return refused;
    }
    if (coverage > EAaTrblCoverage_Full) {
        print.err("startTransfer(): Invalid parameter in AATRBL_FILE_PREPARE_REQ_MSG: Coverage %d.",
                  coverage);
        return refused;
    }
    if (registry_.all().empty()) {
        print.inf("startTransfer(): No files registered.");
        return noFiles;
    }
    // From here on exists_ stays set, even if no file turns out to be ready, so end or abandon
    // must follow before the next snapshot.
    exists_ = true;
    // A lower priority number means that a file is included sooner: coverage 1 takes priorities 0
    // and 1, but not 2.
    const Files covered =
        registry_.lock([&](const SAaTrblFileRecord& file) { return file.priority <= coverage; });
    files_.assign(covered.begin(), covered.end());
    return prepareFiles();
}

EAaTrblListingStatus Transfer::list(u32 coverage, Files& files)
{
    static constexpr char step[] = "AaTrblSelectiveSnapshotStart";
    print.dbg("%s(): Received AATRBL_SELECTIVE_SNAPSHOT_START_REQ_MSG.", step);
    if (exists_) {
        print.err("%s(): Can not start new transfer when previous is not yet handled.", step);
        return EAaTrblListingStatus_Busy;
    }
    if (coverage > EAaTrblCoverage_Full) {
        print.err("%s(): Invalid parameter: Coverage %d.", step, coverage);
        return EAaTrblListingStatus_Error;
    }
    // The list has all registered files, whatever the coverage; freezeSelected applies that later.
    // Nothing is locked yet, so a file may be gone by then.
    files = registry_.all();
    exists_ = !files.empty();
    if (exists_)
        registry_.printTable();
    else
        print.inf("%s(): No files registered.", step);
    return EAaTrblListingStatus_Listed;
}

SAaTrblFilePrepareResp Transfer::freezeSelected(u32 coverage, const std::vector<std::string>& names)
{
    static constexpr char step[] = "startTransfer_selectFile";
    print.inf("%s(): coverage = %s, fileCount = %d.", step, AaTrblCoverageToStr(coverage), int(names.size()));
    if (!exists_) {
        print.err(
            "%s() currTransf is NULL.  It should be initialized AATRBL_SELECTIVE_SNAPSHOT_START_REQ_MSG",
            step);
        return refused;
    }
    if (coverage > EAaTrblCoverage_Full) {
        print.err("%s(): Invalid parameter in AATRBL_SELECTIVE_FILE_PREP_REQ_MSG: Coverage %d.", step,
                  coverage);
        // A bad request gives up the snapshot that list began. Otherwise exists_ would stay set
        // and the next list would get Busy.
        end(false);
        return refused;
    }
    if (names.empty() || registry_.all().empty()) {
        if (names.empty())
            print.err("%s(): Invalid parameter  in AATRBL_SELECTIVE_FILE_PREP_REQ_MSG: fileCount %d.", step,
                      0);
        else
            print.inf("%s(): No files registered.", step);
        end(false);
        return noFiles;
    }
    // The registry's files are looked up in names, not the reverse. So a name given twice selects
    // its file once, and an unknown name has no effect.
    const auto isNamed = [&](const SAaTrblFileRecord& file) {
        return file.priority <= coverage && std::ranges::count(names, file.logicalName);
    };
    for (int index = 0; const File& file : registry_.lock(isNamed)) {
        print.dbg("%s():Found file%02d: %s with priority: %d", step, index++, file->logicalName.c_str(),
                  file->priority);
        files_.push_back(file);
    }
    print.inf("%s():# of files selected and freezed  %d.", step, int(files_.size()));
    return files_.empty() ? noFiles : prepareFiles();
}

SAaTrblFilePrepareResp Transfer::prepareFiles()
{
    print.inf("prepareFiles(): Starting to freeze files.");
    registry_.printTable();
    // The log takes no prints from its preparation until it is stored, and a collector may fetch other files
    // slowly. So the log is prepared last and stored first.
    const auto isLog = [](const File& file) { return file->logicalName == "runtime.zip"; };
    // With a, runtime.zip and b, the callbacks run in the order a, b, runtime.zip. The second
    // partition below makes it runtime.zip, a, b for storing. Both are stable, so the other files
    // keep their order.
    std::ranges::stable_partition(files_, std::not_fn(isLog));
    u32 status = EAaTrblStatus_FreezedOk;
    for (auto next = files_.begin(); next != files_.end();) {
        // The files stay in files_ and locked here; abandon unlocks them, at the latest in the
        // destructor.
        if (isStopping_)
            return refused;
        const File file = *next;
        const char* const name = file->logicalName.c_str();
        print.dbg("%s(): preparing: lName: %s, fileInfo: %p, cb: %p", __func__, name,
                  static_cast<const void*>(file.get()), reinterpret_cast<void*>(file->prepareCb));
        const int result = call(file->prepareCb, file);
        if (result == AATRBL_CB_NOT_READY) {
            print.inf("prepareFiles(): Registered file %s is not ready.", name);
            // Only a file that isn't ready leaves the snapshot here, so it must be unlocked now:
            // no later step would find it in files_.
            registry_.unlock(file);
            next = files_.erase(next);
            continue;
        }
        if (result == AATRBL_CB_OK) {
            print.dbg("prepareFiles(): File %s prepared successfully.", name);
        } else {
            print.err("prepareFiles(): File %s preparing failed, error code %d!", name, result);
            // One failure turns the whole answer into an error with a count of 0. Still, the loop
            // goes on and the file stays in files_, so that end can run its delete callback.
            status = EAaTrblStatus_Error;
        }
        ++next;
    }
    std::ranges::stable_partition(files_, isLog);
    if (files_.empty()) {
        print.wrn("prepareFiles(): No ready files to be prepared.");
        status = EAaTrblStatus_NoFiles;
    }
    print.inf("prepareFiles(): Freeze ended (status = %s).", AaTrblStatusToStr(status));
    return {status, status == EAaTrblStatus_FreezedOk ? u32(files_.size()) : 0};
}

SAaTrblFileStoreResp Transfer::store(u32 first, bool isFetched)
{
    static constexpr char step[] = "AaTrblSnapshotStore";
    constexpr SAaTrblFileStoreResp noneLeft{EAaTrblStatus_Error, true}, outOfTurn{EAaTrblStatus_Error, false};
    if (files_.empty()) {
        print.err("%s(): currTransf ptr is NULL!", step);
        return noneLeft;
    }
    print.dbg("%s(): Received AATRBL_FILE_STORE_REQ_MSG with parameter first = %s.", step,
              AaTrblTBooleanToStr(first));
    // The first call must have first set and later calls must not. Before any offer isStoring_ is
    // false, so first = 0 is refused; after one it is true, so first = 1 is refused. A refusal
    // leaves the files as they are.
    if (bool(first) == isStoring_) {
        print.err("%s(): Invalid parameter detected. First = %d (it should not!)", step, first);
        return outOfTurn;
    }
    isStoring_ = true;
    // The previously offered file is still at the front. It is released only now, because the
    // collector needed it until this request.
    if (!first)
        releaseFirst(isFetched);
    while (!files_.empty() && !isStopping_) {
        const File& file = files_.front();
        if (call(file->storeCb, file) == AATRBL_CB_OK) {
            print.inf("storeFile(): File %s stored.", file->logicalName.c_str());
            // The offered file stays in files_, so a size of 1 means that none follows it.
            return offer(*file, files_.size() == 1);
        }
        print.wrn("%s(): File %s store failed, continuing with the next one", "storeFile",
                  file->logicalName.c_str());
        // A file that could not be stored is unlocked without its delete callback, and the
        // collector doesn't hear of it.
        dropFirst();
    }
    return noneLeft;
}

void Transfer::releaseFirst(bool isFetched)
{
    const File file = files_.front();
    print.inf("%s(): Removing previous file %s", "CallDeleteCallbackAndRemoveFromList",
              file->logicalName.c_str());
    isCollected = isFetched;
    call(file->deleteCb, file);
    // A file registered for one snapshot only is also removed from the registry, after its
    // callback has run.
    dropFirst(file->oneShot);
}

void Transfer::dropFirst(bool unregister)
{
    // Unlock first: after pop_front, the front would be a different file.
    registry_.unlock(files_.front(), unregister);
    files_.pop_front();
}

void Transfer::end(bool isFetched)
{
    // Before the first store, nothing has been offered, so nothing can have been fetched. With a,
    // b and c, where a was offered and fetched, the callback of a sees true and those of b and c
    // see false.
    isFetched = isFetched && isStoring_;
    while (!files_.empty() && !isStopping_) {
        releaseFirst(isFetched);
        isFetched = false; // the other files were not offered
    }
    // If the process is stopping, files are left over here. They are unlocked without callbacks.
    abandon();
}

void Transfer::abandon()
{
    while (!files_.empty())
        dropFirst();
    exists_ = isStoring_ = false;
}

} // namespace aaTrbl

bool aaTrblIsCollected()
{
    return aaTrbl::isCollected;
}
