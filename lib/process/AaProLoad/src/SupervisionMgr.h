// Measurements or supervisions by id. All ids of a process come from one counter.
#pragma once
#include "AaProLoad.h"
#include "AaProPrint.h"
#include "AaSysComClient.h"
#include <atomic>
#include <memory>
#include <unordered_map>

struct Supervision {
    enum State : u32 { IDLE = 0, BUSY_NOOVERLOAD = 1, BUSY_OVERLOAD = 2 };
};

inline TAaProMeasurementIdType generateSequenceNumber()
{
    constexpr u32 ids = 65535;
    static std::atomic<u32> counter{0};
    return counter.fetch_add(1) % ids + 1;
}

template <class T>
class SupervisionMgr {
public:
    // Creates an object from its id and the arguments. Returns NULL if all ids are in use.
    template <class... Arguments>
    T* create(const Arguments&... arguments)
    {
        for (u32 attempt = 0; attempt < 65536; ++attempt) {
            const TAaProMeasurementIdType id = generateSequenceNumber();
            if (objects_.count(id))
                continue;
            return objects_.emplace(id, std::make_unique<T>(id, arguments...)).first->second.get();
        }
        AaSysLogPrint(Err, "No free id.");
        return nullptr;
    }
    T* find(TAaProMeasurementIdType id)
    {
        const auto found = objects_.find(id);
        return found == objects_.end() ? nullptr : found->second.get();
    }
    void destroy(TAaProMeasurementIdType id) { objects_.erase(id); }

private:
    std::unordered_map<TAaProMeasurementIdType, std::unique_ptr<T>> objects_;
};
