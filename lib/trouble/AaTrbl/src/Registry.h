// The files of this process, in the order of their registration.
//
// Its lock is innermost: tag observers register files, so nothing is printed or called under it. A record
// does not change, and a transfer shares it: callbacks run without the lock, even while the process stops.
#pragma once
#include "AaPro.h"
#include "AaTrbl.h"
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace aaTrbl {

struct FileRecord {
    std::string logicalName, physicalName;
    u32 compression, priority;
    TAaTrblFileCb prepareCb, storeCb, deleteCb;
    const void* userData;
    TAaProEuId serviceId; // who registered it
    std::string serviceName;
    bool oneShot;
};
using File = std::shared_ptr<const FileRecord>;
using Files = std::vector<File>;

class Registry {
public:
    static Registry& instance();

    void open();
    bool close(); // false when it was not open; the files stay until they are flushed
    bool isOpen();

    EAaTrblRet add(File file);
    EAaTrblRet remove(std::string_view logicalName);
    bool contains(std::string_view logicalName);
    Files all();
    void flush(bool lockedToo);
    void printTable();

    // Locks the wanted files for a transfer and gives those that were not locked before.
    Files lock(const std::function<bool(const FileRecord&)>& isWanted);
    void unlock(const File& file, bool remove = false);

private:
    struct Entry {
        File file;
        bool transferLock;
    };
    std::vector<Entry>::iterator find(std::string_view logicalName);

    std::mutex lock_;
    std::vector<Entry> entries_;
    bool isOpen_ = false;
};

} // namespace aaTrbl
