#include "PrintText.h"
#include "AaConfigRad.h"
#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <cstring>

void PrintText::took(int wanted)
{
    if (wanted > 0)
        length_ = u32(wanted) < size_ - length_ ? length_ + u32(wanted) : size_;
}

// Most pieces of a print are too short for a call of memcpy. This copies both ends of a piece; they may
// overlap.
static inline void copyPiece(char* to, const char* from, size_t length)
{
    auto copyEnds = [&]<class Word>(Word first) {
        Word last;
        memcpy(&first, from, sizeof first);
        memcpy(&last, from + length - sizeof last, sizeof last);
        memcpy(to, &first, sizeof first);
        memcpy(to + length - sizeof last, &last, sizeof last);
    };
    if (length > 32)
        memcpy(to, from, length);
    else if (length >= 16)
        copyEnds(std::array<u64, 2>());
    else if (length >= 8)
        copyEnds(u64());
    else if (length >= 4)
        copyEnds(u32());
    else
        for (size_t i = 0; i < length; ++i)
            to[i] = from[i];
}

PrintText& PrintText::add(std::string_view text)
{
    const size_t room = size_ - length_;
    if (text.size() < room) [[likely]] {
        copyPiece(buffer_ + length_, text.data(), text.size());
        length_ += u32(text.size());
        buffer_[length_] = '\0';
    } else if (room > 0) {
        memcpy(buffer_ + length_, text.data(), room - 1);
        buffer_[size_ - 1] = '\0';
        length_ = size_;
    }
    return *this;
}

template <class Number>
void PrintText::addNumber(Number value, int base)
{
    char digits[16];
    const size_t length = size_t(std::to_chars(digits, digits + sizeof digits, value, base).ptr - digits);
    add({digits, std::min(length, sizeof digits)}); // tells the compiler that the piece is short
}

// Most prints are words with a few plain numbers and names, which need no general formatter. It takes over at
// the first conversion of another kind.
[[gnu::flatten]] PrintText& PrintText::format(const char* format, va_list arguments)
{
    if (!format)
        return add("(null)");
    while (!full()) {
        const char* conversion = strchrnul(format, '%');
        add({format, conversion});
        switch (conversion[0] ? conversion[1] : '\0') {
        case 's': {
            const char* text = va_arg(arguments, const char*);
            add(text ? text : "(null)");
            break;
        }
        case 'd':
            addNumber(va_arg(arguments, int), 10);
            break;
        case 'u':
            addNumber(va_arg(arguments, unsigned), 10);
            break;
        case 'x':
            addNumber(va_arg(arguments, unsigned), 16);
            break;
        default:
            if (conversion[0] && !full())
                took(vsnprintf(buffer_ + length_, size_ - length_, conversion, arguments));
            return *this;
        }
        format = conversion + 2;
    }
    return *this;
}

PrintText& PrintText::formatArgs(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    this->format(format, arguments);
    va_end(arguments);
    return *this;
}

[[gnu::flatten]] PrintText& PrintText::feature(u32 featureId, const char* domain)
{
    char number[8];
    auto hexadecimal = [&](char letter, u32 value) {
        snprintf(number, sizeof number, "%c0x%04X", letter, value & 0xFFFF);
        return number;
    };
    if (!domain)
        domain = AaConfigRadGetDomainString(featureId);
    add(domain ? domain : hexadecimal('D', featureId >> 16)).add("/");
    const char* name = AaConfigRadGetTagString(featureId);
    return add(name ? name : hexadecimal('T', featureId)).add(", ");
}
