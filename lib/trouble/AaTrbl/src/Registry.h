// The files of this process, in the order of their registration.
//
// With its lock held, print nothing and call nothing, because tag observers register files. Records never
// change and transfers share them, so callbacks run without the lock, even while the process stops.
#pragma once
#include "AaPro.h"
#include "AaTrbl.h"
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace aaTrbl {

struct SAaTrblFileRecord {
    std::string logicalName, physicalName;
    u32 compression, priority;
    TAaTrblFileCb prepareCb, storeCb, deleteCb;
    const void* userData;
    TAaProEuId serviceId; // the EU that registered it
    std::string serviceName;
    bool oneShot;
};
using File = std::shared_ptr<const SAaTrblFileRecord>;
using Files = std::vector<File>;

class Registry {
public:
    static Registry& instance();

    void open();
    bool close(); // returns false if it was not open; keeps the files until flush()
    bool isOpen();

    EAaTrblRet add(File file);
    EAaTrblRet remove(std::string_view logicalName);
    bool contains(std::string_view logicalName);
    Files all();
    void flush(bool lockedToo);
    void printTable();

    // Locks the wanted files for a transfer. Returns those that were not locked before.
    Files lock(const std::function<bool(const SAaTrblFileRecord&)>& isWanted);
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
