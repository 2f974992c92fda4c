// What the local broker keeps: publications that outlive their sending, and subscriptions.
//
// Of one message id there is either one publication of the modes 1 and 3, or any number of mode 2 from
// different publishers. Stored global publications are those of this node; the server asks for them again
// when it was away.
#pragma once
#include "AaSysMb.h"
#include <algorithm>
#include <map>
#include <vector>

struct AaMbPublication {
    TAaSysComSicad publisher;
    TAaSysComMsgId msgId;
    u32 zone;
    u32 mode;
    u32 rsv;
    std::vector<u8> data;

    TAaSysComSicad client() const { return publisher; }
};

struct AaMbSubscription {
    TAaSysComSicad subscriber;
    TAaSysComMsgId msgId;
    u32 mode;
    u32 zone;
    u32 process; // that had the address at the subscription, 0 when it is not known

    TAaSysComSicad client() const { return subscriber; }
};

// Records found by their message id, oldest first.
template <class Record>
class AaMbStore {
    using Key = std::pair<TAaSysComMsgId, u64>; // the number counts in the order of arrival
    using Map = std::map<Key, Record>;

public:
    using Iterator = typename Map::iterator;

    void add(Record record)
    {
        const Key key(record.msgId, next_++);
        records_.emplace_hint(records_.upper_bound(key), key, std::move(record));
    }
    Iterator erase(Iterator position) { return records_.erase(position); }

    Iterator first(TAaSysComMsgId msgId) { return records_.lower_bound({msgId, 0}); }
    bool has(Iterator position, TAaSysComMsgId msgId) const
    {
        return position != records_.end() && position->first.first == msgId;
    }
    // The record of a client and an id, or the end.
    Iterator find(TAaSysComSicad client, TAaSysComMsgId msgId)
    {
        for (Iterator i = first(msgId); has(i, msgId); ++i)
            if (i->second.client() == client)
                return i;
        return records_.end();
    }
    Iterator end() { return records_.end(); }

    template <class Fits>
    size_t eraseIf(Fits fits)
    {
        return std::erase_if(records_, [&](const auto& entry) { return fits(entry.second); });
    }
    size_t size() const { return records_.size(); }
    // All records in the order of arrival.
    std::vector<Record*> all()
    {
        std::vector<std::pair<u64, Record*>> sorted;
        for (auto& [key, record] : records_)
            sorted.emplace_back(key.second, &record);
        std::sort(sorted.begin(), sorted.end());
        std::vector<Record*> result;
        for (const auto& entry : sorted)
            result.push_back(entry.second);
        return result;
    }

private:
    Map records_;
    u64 next_ = 0;
};
