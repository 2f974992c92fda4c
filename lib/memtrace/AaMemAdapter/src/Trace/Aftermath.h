// What turns up under the trace lock and is done after it: reports, with a copy of the block as it was, and
// the blocks that go back to their allocator.
#pragma once
#include "Trace/Records.h"

namespace aamemadapter {

class Aftermath {
public:
    // headline names the damage. A write after free has happened since the last validation, whose time is
    // told.
    void report(const char* headline, bool isWrite, Block block, const RecordCopy& record);
    void handBack(Block block);
    void carryOut();

    // Whether the free event of this block is the end of its quarantine, and not its owner's.
    static bool isHandingBack(const SAaMemBlockHeader* header);

private:
    struct Damage {
        const char* headline;
        bool isWrite;
        const void* user;
        RecordCopy record;
        u32 before, after;
        std::vector<u8> bytes;
    };
    static void raise(const Damage& damage);

    std::vector<Damage> damages_;
    Block first_{}; // most of the time there is no other, and no memory is needed
    std::vector<Block> others_;
};

// Where the adapter itself cannot be sure that the memory is there; what is not stays 0.
std::vector<u8> copyOfMemory(const void* start, size_t size);

} // namespace aamemadapter
