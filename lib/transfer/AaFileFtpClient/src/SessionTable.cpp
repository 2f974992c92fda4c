#include "AaGuards.h"
#include "Session.h"
#include <array>

namespace ftp {
namespace {

struct Entry {
    bool isTaken = false;
    std::shared_ptr<Session> session; // NULL until it is open
};
struct Table {
    std::mutex mutex;
    std::array<Entry, SessionTable::size> entries;
};

Table& table()
{
    static Table& table = *new Table;
    return table;
}

} // namespace

SessionTable::Slot::Slot()
{
    const AaMutexLock lock(table().mutex);
    auto& entries = table().entries;
    id_ = u32(std::ranges::find(entries, false, &Entry::isTaken) - entries.begin());
    if (id_ < size)
        entries[id_].isTaken = true;
}

SessionTable::Slot::~Slot()
{
    if (id_ < size && !isStored_)
        remove(id_);
}

void SessionTable::Slot::store(std::shared_ptr<Session> session)
{
    const AaMutexLock lock(table().mutex);
    table().entries[id_].session = std::move(session);
    isStored_ = true;
}

std::shared_ptr<Session> SessionTable::find(const char* function, u32 id)
{
    static constexpr char lookup[] = "aaFileFtpClientGetCurlSession";
    std::shared_ptr<Session> session;
    if (id < size) {
        const AaMutexLock lock(table().mutex);
        session = table().entries[id].session;
    }
    if (session)
        return session;
    if (id < size)
        print.err("%s(): sessionId=%d: no valid CURL object!", lookup, int(id));
    else
        print.err("%s(): sessionId=%d is out of range (0..%d)!", lookup, int(id), int(size - 1));
    return print.fail(nullptr, "%s(): cannot find sessionId=%d!", function, int(id));
}

void SessionTable::remove(u32 id)
{
    Entry removed; // destroyed after the lock is released
    const AaMutexLock lock(table().mutex);
    std::swap(removed, table().entries[id]);
}

} // namespace ftp
