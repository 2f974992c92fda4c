// Last in, first out: copies of byte objects, packed into large pools that live as long as the stack.
#pragma once
#include "AaBase.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

namespace aaSysLog {

class ObjectsStack {
public:
    static constexpr u32 poolSize = 0x100000;

    void add(const void* object, u32 size)
    {
        if (size > room_) {
            room_ = std::max(size, poolSize);
            pools_.push_back(std::make_unique_for_overwrite<u8[]>(room_));
            at_ = pools_.back().get();
        }
        memcpy(at_, object, size);
        objects_.push_back({at_, size});
        at_ += size;
        room_ -= size;
    }

    // The latest object and its size; NULL when there is none.
    const void* get(u32* size)
    {
        if (objects_.empty())
            return nullptr;
        Object top = objects_.back();
        objects_.pop_back();
        *size = top.size;
        return top.data;
    }
    bool isEmpty() const { return objects_.empty(); }

private:
    struct Object {
        const u8* data;
        u32 size;
    };
    std::vector<std::unique_ptr<u8[]>> pools_;
    std::vector<Object> objects_;
    u8* at_ = nullptr;
    u32 room_ = 0;
};

} // namespace aaSysLog
