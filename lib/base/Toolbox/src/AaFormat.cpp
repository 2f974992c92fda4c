/*
 * Formats into a stack buffer, and once more into a string of the exact length if 256 bytes are
 * too few.
 */
#include "AaFormat.h"
#include <cstdio>

std::string aaFormatV(const char* format, va_list arguments)
{
    char few[256];
    // A va_list can be read only once, and a long text needs two passes.
    va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(few, sizeof few, format, again);
    va_end(again);
    if (length < int(sizeof few))
        return std::string(few, length < 0 ? 0 : size_t(length));
    std::string text(size_t(length), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

std::string aaFormat(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::string text = aaFormatV(format, arguments);
    va_end(arguments);
    return text;
}
