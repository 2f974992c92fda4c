// The C library's backtrace() interprets the unwind tables again for every frame, which takes nine tenths of
// the time of a traced malloc. The result is nearly always a simple rule: the caller's stack pointer is this
// frame's stack or frame pointer plus a constant. This code finds the rule once for each return address and
// keeps it. Stacks with other frames (signals, realigned stacks) are left to the C library.
#include "AaBacktrace.h"
#include "AaBase.h"
#include <features.h>

#if defined(__x86_64__) && __GLIBC_PREREQ(2, 35)
#include <atomic>
#include <bit>
#include <cstring>
#include <dlfcn.h>
#include <link.h>
#include <string_view>
#include <utility>

struct UnwindBases {
    void *text, *data, *function;
};
AA_API const u8* _Unwind_Find_FDE(void* address, UnwindBases* bases); // the compiler's runtime

namespace {

// How to get from a frame to its caller's. Distances are in words.
struct Rule {
    enum Kind : u8 { unusable, fromStackPointer, fromFramePointer, outermost };
    u16 distance = 0; // to the caller's stack pointer; the return address is just below that
    u8 savedAt = 0;   // how far below that the caller's frame pointer is saved; 0: still in its register
    Kind kind = unusable;
};

// Runs the call frame instructions (DWARF 4, section 6.4.2) of one function up to an address.
class FrameProgram {
public:
    static Rule ruleAt(u8* address)
    {
        UnwindBases bases;
        const u8* const description = _Unwind_Find_FDE(address, &bases);
        return description ? FrameProgram(description, address - static_cast<u8*>(bases.function)).run()
                           : Rule{};
    }

private:
    enum Register : u64 { framePointer = 6, stackPointer = 7, returnAddress = 16 };
    enum Instruction : u8 {
        nop = 0x00,
        advance1 = 0x02,
        advance2 = 0x03,
        advance4 = 0x04,
        undefined = 0x07,
        rememberState = 0x0A,
        restoreState = 0x0B,
        defineCfa = 0x0C,
        defineCfaRegister = 0x0D,
        defineCfaOffset = 0x0E,
        argumentsSize = 0x2E,
        advance = 0x40,
        offset = 0x80,
        restore = 0xC0 // these three have an operand in their low bits
    };
    static constexpr u8 operandBits = 0x3F;
    struct Row {
        u64 base = 0, distance = 0, savedAt = 0;
        bool isOutermost = false;
    };

    FrameProgram(const u8* description, i64 target) : next_(description), ahead_(target) {}

    template <class Number>
    Number fixed()
    {
        Number value;
        memcpy(&value, next_, sizeof value);
        next_ += sizeof value;
        return value;
    }

    u64 variable()
    {
        u64 value = 0;
        for (u32 shift = 0;; shift += 7) {
            value |= u64(*next_ & 0x7F) << shift % 64;
            if (*next_++ < 0x80)
                return value;
        }
    }

    const u8* endOfEntry()
    {
        const u32 length = fixed<u32>();
        return next_ + length;
    }

    // Reads the entry that functions share. Supports only the form that compilers use for ordinary code.
    bool runCommonEntry()
    {
        constexpr u8 version = 1, codeUnit = 1, wordsDownwards = 0x78, relative32Bits = 0x1B;
        const u8* const end = endOfEntry();
        if (fixed<u32>() != 0 || fixed<u8>() != version)
            return false;
        const std::string_view augmentation = reinterpret_cast<const char*>(next_);
        next_ += augmentation.size() + 1;
        if ((augmentation != "zR" && augmentation != "zPLR") || fixed<u8>() != codeUnit ||
            fixed<u8>() != wordsDownwards || fixed<u8>() != returnAddress)
            return false;
        skipAugmentation();
        return next_[-1] == relative32Bits && runUntil(end);
    }

    void skipAugmentation()
    {
        const u64 length = variable();
        next_ += length;
    }

    Rule run()
    {
        const u8 *const end = endOfEntry(), *const link = next_;
        next_ = link - fixed<u32>();
        if (!runCommonEntry())
            return {};
        next_ = link + 3 * sizeof(u32); // after the function's address and length
        skipAugmentation();
        if (!runUntil(end))
            return {};
        if (row_.isOutermost)
            return {.kind = Rule::outermost};
        const Rule rule{u16(row_.distance / sizeof(void*)), u8(row_.savedAt),
                        row_.base == stackPointer   ? Rule::fromStackPointer
                        : row_.base == framePointer ? Rule::fromFramePointer
                                                    : Rule::unusable};
        return rule.distance * sizeof(void*) == row_.distance && rule.savedAt == row_.savedAt ? rule : Rule{};
    }

    bool runUntil(const u8* end)
    {
        while (next_ < end && ahead_ >= 0)
            if (!step())
                return false;
        return true;
    }

    bool noteSaved(u64 which, u64 wordsBelow)
    {
        if (which == framePointer)
            row_.savedAt = wordsBelow;
        return which != stackPointer && (which != returnAddress || wordsBelow == 1);
    }

    // Returns false for an instruction that a rule can't express.
    bool step()
    {
        const u8 code = fixed<u8>(), operand = code & operandBits;
        switch (code > operandBits ? code - operand : code) {
        case nop:
            return true;
        case advance:
            ahead_ -= operand;
            return true;
        case advance1:
            ahead_ -= fixed<u8>();
            return true;
        case advance2:
            ahead_ -= fixed<u16>();
            return true;
        case advance4:
            ahead_ -= fixed<u32>();
            return true;
        case offset:
            return noteSaved(operand, variable());
        case restore:
            return noteSaved(operand, 0);
        case undefined:
            return row_.isOutermost = variable() == returnAddress;
        case defineCfaRegister:
            row_.base = variable();
            return true;
        case defineCfa:
            row_.base = variable();
            [[fallthrough]];
        case defineCfaOffset:
            row_.distance = variable();
            return true;
        case argumentsSize:
            variable();
            return true;
        case rememberState:
            remembered_ = row_;
            return !std::exchange(isRemembering_, true);
        case restoreState:
            row_ = remembered_;
            return std::exchange(isRemembering_, false);
        }
        return false;
    }

    const u8* next_;
    i64 ahead_; // bytes of code left until the address
    Row row_, remembered_;
    bool isRemembering_ = false;
};

// Returns whether the code at this address can never be unloaded. After unloading, another library may use
// the same address. Objects before the loader in its list belong to the program and stay.
bool staysLoaded(void* address)
{
    dl_find_object found;
    if (_dl_find_object(address, &found) != 0)
        return false;
    const link_map* object = _r_debug.r_map;
    while (object && object != found.dlfo_link_map && object->l_addr != _r_debug.r_ldbase)
        object = object->l_next;
    return object == found.dlfo_link_map;
}

// One word, so that threads need no lock. Its place in the table gives the low bits of the address.
struct Known {
    u32 highBits;
    Rule rule;
};
constexpr u32 placeBits = 15;
constinit std::atomic<u64> knownRules[1 << placeBits];

Rule ruleFor(void* returnAddress)
{
    const uintptr_t highBits = uintptr_t(returnAddress) >> placeBits;
    std::atomic<u64>& place = knownRules[uintptr_t(returnAddress) % std::size(knownRules)];
    if (const auto known = std::bit_cast<Known>(place.load(std::memory_order_relaxed));
        known.highBits == highBits)
        return known.rule;
    u8* const call = static_cast<u8*>(returnAddress) - 1; // the call may end its function
    const Rule rule = FrameProgram::ruleAt(call);
    if (highBits <= UINT32_MAX && staysLoaded(call))
        place.store(std::bit_cast<u64>(Known{u32(highBits), rule}), std::memory_order_relaxed);
    return rule;
}

} // namespace

[[gnu::noinline, gnu::no_sanitize_address, gnu::no_sanitize_thread]] int aaQuickBacktrace(void** frames,
                                                                                          int room)
{
    void** frame = static_cast<void**>(__builtin_frame_address(0));
    void** stack = frame + 2;
    frame = static_cast<void**>(*frame);
    int count = 0;
    while (count < room) {
        const Rule rule = ruleFor(frames[count++] = stack[-1]);
        if (rule.kind == Rule::outermost)
            break;
        void** const callers = (rule.kind == Rule::fromStackPointer ? stack : frame) + rule.distance;
        if (rule.kind == Rule::unusable || callers <= stack)
            return -1;
        stack = callers;
        if (rule.savedAt)
            frame = static_cast<void**>(stack[-rule.savedAt]);
    }
    return count;
}

#else

int aaQuickBacktrace(void**, int)
{
    return -1;
}

#endif
