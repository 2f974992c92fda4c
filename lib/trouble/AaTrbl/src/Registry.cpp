#include "Registry.h"
#include "AaGuards.h"
#include "Print.h"
#include <algorithm>

namespace aaTrbl {

Registry& Registry::instance()
{
    static Registry& registry = *new Registry;
    return registry;
}

void Registry::open()
{
    const AaMutexLock held(lock_);
    isOpen_ = true;
}

bool Registry::close()
{
    const AaMutexLock held(lock_);
    return std::exchange(isOpen_, false);
}

bool Registry::isOpen()
{
    const AaMutexLock held(lock_);
    return isOpen_;
}

std::vector<Registry::Entry>::iterator Registry::find(std::string_view logicalName)
{
    return std::ranges::find_if(entries_, [&](const Entry& e) { return e.file->logicalName == logicalName; });
}

EAaTrblRet Registry::add(File file)
{
    const AaMutexLock held(lock_);
    if (!isOpen_)
        return EAaTrblRet_NotStarted;
    if (find(file->logicalName) != entries_.end())
        return EAaTrblRet_Error;
    entries_.push_back({std::move(file), false});
    return EAaTrblRet_Ok;
}

EAaTrblRet Registry::remove(std::string_view logicalName)
{
    const AaMutexLock held(lock_);
    const auto entry = find(logicalName);
    if (entry == entries_.end())
        return EAaTrblRet_Error;
    if (entry->transferLock)
        return EAaTrblRet_Locked;
    entries_.erase(entry);
    return EAaTrblRet_Ok;
}

bool Registry::contains(std::string_view logicalName)
{
    const AaMutexLock held(lock_);
    return find(logicalName) != entries_.end();
}

Files Registry::all()
{
    const AaMutexLock held(lock_);
    Files files;
    for (const Entry& entry : entries_)
        files.push_back(entry.file);
    return files;
}

void Registry::flush(bool lockedToo)
{
    Files removed;
    {
        const AaMutexLock held(lock_);
        std::erase_if(entries_, [&](const Entry& entry) {
            if (entry.transferLock && !lockedToo)
                return false;
            removed.push_back(entry.file);
            return true;
        });
    }
    for (const File& file : removed)
        print.inf("%s(): File %s removed.", "AaTrblFileRecordFlush", file->logicalName.c_str());
}

void Registry::printTable()
{
    const std::string rule(83, '-');
    print.dbg("%s", rule.c_str());
    print.dbg("* Files registered to AaTrbl service *");
    print.dbg("logicalName|physicalFileName|priority|compression|serviceId|serviceText");
    print.dbg("%s", rule.c_str());
    for (const File& file : all())
        print.dbg("%s|%s|%s|%s|%d|%s", file->logicalName.c_str(), file->physicalName.c_str(),
                  AaTrblPriorityToStr(file->priority), AaTrblTBooleanToStr(file->compression),
                  file->serviceId, file->serviceName.c_str());
    print.dbg("%s", rule.c_str());
}

Files Registry::lock(const std::function<bool(const SAaTrblFileRecord&)>& isWanted)
{
    const AaMutexLock held(lock_);
    Files files;
    for (Entry& entry : entries_)
        if (!entry.transferLock && isWanted(*entry.file)) {
            files.push_back(entry.file);
            entry.transferLock = true;
        }
    return files;
}

void Registry::unlock(const File& file, bool remove)
{
    const AaMutexLock held(lock_);
    const auto entry = std::ranges::find(entries_, file, &Entry::file);
    if (entry == entries_.end())
        return;
    entry->transferLock = false;
    if (remove)
        entries_.erase(entry);
}

} // namespace aaTrbl
