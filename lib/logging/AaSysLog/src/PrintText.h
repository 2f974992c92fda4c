// Builds the text of a print in a buffer of fixed size. A text that is cut counts its NUL, as stored prints
// do.
#pragma once
#include "AaBase.h"
#include <cstdarg>
#include <cstddef>

class PrintText {
public:
    PrintText(char* buffer, u32 size) : buffer_(buffer), size_(size) { buffer_[0] = '\0'; }

    PrintText& add(const char* text);
    PrintText& format(const char* format, va_list arguments);
    PrintText& formatArgs(const char* format, ...) AA_PRINTF(2, 3);
    // "DOMAIN/NAME, " of the feature's R&D parameter, in hexadecimal where it has no name.
    PrintText& feature(u32 featureId);
    u32 length() const { return length_; }

private:
    bool full() const { return length_ >= size_; }
    void took(int wanted);
    void add(const char* text, size_t length);
    template <class Number>
    void addNumber(Number value, int base);

    char* buffer_;
    u32 size_;
    u32 length_ = 0;
};
