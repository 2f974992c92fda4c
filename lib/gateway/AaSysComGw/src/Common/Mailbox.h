// The one way in which the gateway's threads pass records to each other. Their SysCom queues will not do:
// anybody, also a peer on the network, can put a message with any id there. A mailbox is memory of this
// process that no sender reaches, so a record may hold pointers, descriptors and messages.
//
//     using Order = std::variant<Watch, Forget, Send>;
//     Mailbox<Order> orders;
//     orders.post(Watch{std::move(socket)});             // any thread
//     for (Order& order : orders.takeAll()) ...          // its own, when descriptor() is readable
//
// Who needs an answer puts a std::promise into the record and waits for its future; a late answer then goes
// nowhere. A pool message in a record stays the property of the thread that received or made it, and is freed
// when that thread ends. Who takes the record calls AaSysComMsgTake: to free another thread's message is slow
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
    explicit operator bool() const { return bool(bell_); } // false: no descriptor was to be had
    int descriptor() const { return bell_.get(); }         // for poll or epoll

    // Cannot fail. Only the first of a batch costs a system call.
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

    // All that waits, oldest first; perhaps nothing.
    std::vector<Record> takeAll()
    {
        eventfd_t rings;
        eventfd_read(bell_.get(), &rings); // first: what is posted from now on is taken, or rings again
        const std::lock_guard lock(mutex_);
        return std::exchange(records_, {});
    }

private:
    AaDescriptor bell_{Utils::createEventFd()};
    std::mutex mutex_;
    std::vector<Record> records_;
};

} // namespace AaSysComGw::Common
