// The gateway's threads pass records to each other only through mailboxes. Their SysCom queues are not safe
// for this: any process, and any peer on the network, can send a message with any id there. A mailbox is
// private memory of the process, so a record may contain pointers, descriptors and messages.
//
//     using Order = std::variant<Watch, Forget, Send>;
//     Mailbox<Order> orders;
//     orders.post(Watch{std::move(socket)});             // any thread
//     for (Order& order : orders.takeAll()) ...          // its owner, when descriptor() is readable
//
// To get an answer, put a std::promise into the record and wait for its future; a late answer is ignored. A
// message in a record still belongs to the thread that received or created it, and is freed when this thread
// ends. So the thread that takes the record calls AaSysComMsgTake. Freeing another thread's message is slow
// and prints a line each time.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComGwUtils.h"
#include <mutex>
#include <sys/eventfd.h>
#include <vector>

namespace AaSysComGw::Common {

template <class Record>
class Mailbox {
public:
    explicit operator bool() const { return bool(bell_); } // false: no descriptor was free
    int descriptor() const { return bell_.get(); }         // for poll or epoll

    // Cannot fail. Only the first record of a batch needs a system call.
    void post(Record record)
    {
        const AaCancelGuard cancel;
        bool isFirst;
        {
            const std::lock_guard lock(mutex_);
            isFirst = records_.empty();
            records_.push_back(std::move(record));
        }
        if (isFirst)
            eventfd_write(bell_.get(), 1);
    }

    // Returns the waiting records, the oldest first. There may be none.
    std::vector<Record> takeAll()
    {
        eventfd_t rings;
        eventfd_read(bell_.get(), &rings); // first, so that a record that is posted now is not missed
        const std::lock_guard lock(mutex_);
        return std::exchange(records_, {});
    }

private:
    AaDescriptor bell_{Utils::createEventFd()};
    std::mutex mutex_;
    std::vector<Record> records_;
};

} // namespace AaSysComGw::Common
