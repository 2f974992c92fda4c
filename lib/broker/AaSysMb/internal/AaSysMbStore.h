// The storage in which brokers keep publications and subscriptions.
#pragma once
#include "AaSysComTypes.h"
#include <algorithm>
#include <map>
#include <vector>

// Records, sorted by message id and then by age. A record has a member msgId and a function client().
template <class Record>
class AaMbStore {
    using Key = std::pair<TAaSysComMsgId, u64>; // the number grows with each added record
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
    // Returns the record of this client and message id, or end().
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
    // Returns all records, the oldest first.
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
