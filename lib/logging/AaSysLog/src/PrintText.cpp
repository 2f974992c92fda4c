/*
 * Appends pieces of text to the caller's buffer and keeps a NUL behind them. length_ is where the
 * next piece goes; a piece that doesn't fit sets it to size_, after which further additions do
 * nothing. format writes the simple conversions itself and leaves the rest of the text, from the
 * first other conversion on, to vsnprintf.
 */
#include "PrintText.h"
#include "AaConfigRad.h"
#include <charconv>
#include <cstdio>
#include <cstring>

// wanted is the length that the whole text would have had, as vsnprintf returns it. With 10 of 16
// bytes used, 5 more give 15, but 6 leave no byte for the NUL and give 16, which means full. An
// error, being negative, adds nothing.
void PrintText::took(int wanted)
{
    if (wanted > 0)
        length_ = u32(wanted) < size_ - length_ ? length_ + u32(wanted) : size_;
}

void PrintText::add(const char* text, size_t length)
{
    if (full())
        return;
    const size_t taken = length < size_ - length_ ? length : size_ - length_ - 1;
    memcpy(buffer_ + length_, text, taken);
    buffer_[length_ + taken] = '\0';
    length_ = taken == length ? length_ + u32(length) : size_;
}

PrintText& PrintText::add(const char* text)
{
    add(text, strlen(text));
    return *this;
}

template <class Number>
void PrintText::addNumber(Number value, int base)
{
    // The longest value, -2147483648, needs 11 characters.
    char digits[16];
    add(digits, size_t(std::to_chars(digits, digits + sizeof digits, value, base).ptr - digits));
}

// Most prints are words with a few plain numbers and names in them, which need no general formatter. It takes
// over at the first conversion of another kind.
PrintText& PrintText::format(const char* format, va_list arguments)
{
    if (!format)
        return add("(null)");
    while (!full()) {
        const char* conversion = strchrnul(format, '%');
        add(format, size_t(conversion - format));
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
            // The list has been read just up to this conversion, so vsnprintf goes on with the
            // right argument.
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

PrintText& PrintText::feature(u32 featureId)
{
    // Exactly fits a text such as D0x0012 with its NUL. It can serve twice, because add copies the
    // text first.
    char number[8];
    auto hexadecimal = [&](char letter, u32 value) {
        snprintf(number, sizeof number, "%c0x%04X", letter, value & 0xFFFF);
        return number;
    };
    const char* domain = AaConfigRadGetDomainString(featureId);
    add(domain ? domain : hexadecimal('D', featureId >> 16)).add("/");
    const char* name = AaConfigRadGetTagString(featureId);
    return add(name ? name : hexadecimal('T', featureId)).add(", ");
}
