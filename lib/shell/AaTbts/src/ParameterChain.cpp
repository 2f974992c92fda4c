// Converts the typed values of a command line to bytes, laid out like the members of a struct.
#include "AaShell.h"
#include "Tbts.h"

namespace {
struct Type {
    std::string_view cast;
    size_t size;
    bool isSigned;
};
constexpr Type types[] = {{"(u8)", 1, false}, {"(u16)", 2, false}, {"(u32)", 4, false},
                          {"(i8)", 1, true},  {"(i16)", 2, true},  {"(i32)", 4, true}};

u32 valueOf(const char* word, bool isSigned)
{
    const char* number = strrchr(word, ')') + 1;
    if (number[strspn(number, isSigned ? "-x0123456789ABCDEFabcdef" : "x0123456789ABCDEFabcdef")])
        AaShellPrint("Possible error, one of character is not dec or hex!\n");
    return isSigned ? u32(strtol(number, nullptr, 0)) : u32(strtoul(number, nullptr, 0));
}

size_t roundedUp(size_t size, size_t unit)
{
    return (size + unit - 1) / unit * unit;
}
} // namespace

std::vector<u8> tbts::parameterChain(std::span<char*> words)
{
    std::vector<u8> chain;
    for (const char* word : words) {
        const auto type = std::ranges::find_if(
            types, [=](const Type& t) { return std::string_view(word).starts_with(t.cast); });
        if (type == std::end(types)) {
            AaShellPrint("One of values was not recognized!\n");
            return {};
        }
        const u32 value = valueOf(word, type->isSigned);
        const u8* low =
            reinterpret_cast<const u8*>(&value) + (aaHostIsBigEndian ? sizeof value - type->size : 0);
        chain.resize(roundedUp(chain.size(), type->size));
        chain.insert(chain.end(), low, low + type->size);
    }
    chain.resize(roundedUp(chain.size(), sizeof(u32)));
    return chain;
}
