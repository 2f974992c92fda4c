#include "PrintText.h"
#include "AaConfigRad.h"
#include <cstdio>
#include <cstring>

void PrintText::took(int wanted)
{
    if (wanted > 0)
        length_ = u32(wanted) < size_ - length_ ? length_ + u32(wanted) : size_;
}

PrintText& PrintText::add(const char* text)
{
    if (full())
        return *this;
    size_t length = strlen(text);
    size_t taken = length < size_ - length_ ? length : size_ - length_ - 1;
    memcpy(buffer_ + length_, text, taken);
    buffer_[length_ + taken] = '\0';
    took(int(length));
    return *this;
}

PrintText& PrintText::format(const char* format, va_list arguments)
{
    if (!full())
        took(vsnprintf(buffer_ + length_, size_ - length_, format ? format : "(null)", arguments));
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
