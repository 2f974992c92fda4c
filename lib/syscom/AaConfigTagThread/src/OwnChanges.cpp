/*
 * Counts this process's sets and deletes per tag until they come back from the master, to decide
 * which returning messages still matter.
 */
#include "AaClock.h"
#include "PublicMessages.h"

// A change that has not come back after this time is lost. With a busy daemon, changes take up to 11 s.
constexpr u64 returnTime = 60 * aaSecond;

OwnChanges& aaOwnTagChanges()
{
    // Never destroyed, so it stays usable while the process exits.
    static auto* const changes = new OwnChanges;
    return *changes;
}

void OwnChanges::InFlight::add()
{
    const u64 now = aaNow();
    // Forgets lost changes, which would otherwise keep the count above 0.
    if (now - time > returnTime)
        *this = {};
    ++count;
    time = now;
}

void OwnChanges::deleted(const std::string& name)
{
    deletes_[name].add();
}

void OwnChanges::set(const std::string& name)
{
    // Delete, delete, set, delete gives count 3 and overtaken 2: the first two returning deletes
    // are ignored, the third takes effect.
    if (auto known = deletes_.find(name); known != deletes_.end())
        known->second.overtaken = known->second.count;
    sets_[name].add();
}

bool OwnChanges::setReturned(const std::string& name)
{
    // Must be asked before the entry is erased below.
    const bool isAwaited = isSetOnItsWay(name);
    if (const auto known = sets_.find(name); known != sets_.end() && --known->second.count == 0)
        sets_.erase(known);
    return !isAwaited;
}

bool OwnChanges::isSetOnItsWay(const std::string& name) const
{
    const auto known = sets_.find(name);
    return known != sets_.end() && aaNow() - known->second.time <= returnTime;
}

bool OwnChanges::deleteReturned(const std::string& name)
{
    auto known = deletes_.find(name);
    if (known == deletes_.end())
        return true;
    InFlight& deletes = known->second;
    const bool isOvertaken = deletes.overtaken > 0;
    deletes.overtaken -= isOvertaken;
    if (--deletes.count == 0)
        deletes_.erase(known);
    return !isOvertaken;
}
