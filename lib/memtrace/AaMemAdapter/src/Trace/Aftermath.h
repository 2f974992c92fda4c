// Collects what is found with the trace lock held and must be done after it: reports, each with a copy of the
// block, and blocks to return to their allocator.
#pragma once
#include "Trace/Records.h"

namespace aamemadapter {

class Aftermath {
public:
    // headline names the damage. isWrite: a write after free; the report then contains the time of the last
    // validation.
    void report(const char* headline, bool isWrite, Block block, const RecordCopy& record);
    void handBack(Block block);
    void carryOut();

    // Returns true if the quarantine, and not the owner, frees this block.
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
    Block first_{}; // usually the only one, so that no memory is needed
    std::vector<Block> others_;
};

// Copies memory that may not be mapped. Missing parts are 0.
std::vector<u8> copyOfMemory(const void* start, size_t size);

} // namespace aamemadapter
