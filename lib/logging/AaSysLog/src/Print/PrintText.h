// Builds the text of a print in a buffer of fixed size. If the text is cut, its length includes the NUL, as
// in stored prints.
#pragma once
#include "AaConfigRad.h"
#include "AaSeverity.h"
#include <cstdarg>
#include <cstddef>
#include <cstdlib>
#include <string_view>

class PrintText {
public:
    PrintText(char* buffer, u32 size) : buffer_(buffer), size_(size) { buffer_[0] = '\0'; }

    PrintText& add(std::string_view text);
    PrintText& format(const char* format, va_list arguments);
    PrintText& formatArgs(const char* format, ...) AA_PRINTF(2, 3);
    // Adds "DOMAIN/NAME, " of the feature's R&D parameter, or its number in hexadecimal if it has no name.
    // domain, if given, replaces the domain's name.
    PrintText& feature(u32 featureId, const char* domain = nullptr);
    u32 length() const { return length_; }

private:
    bool full() const { return length_ >= size_; }
    void took(int wanted);
    template <class Number>
    void addNumber(Number value, int base);

    char* buffer_;
    u32 size_;
    u32 length_ = 0;
};

// The buffer for a print's text. It is normally on the stack, so that a print needs no heap.
class TextBuffer {
public:
    explicit TextBuffer(u32 size) : size_(size)
    {
        if (size > sizeof local_) [[unlikely]] {
            heap_ = static_cast<char*>(malloc(size));
            if (!heap_)
                size_ = sizeof local_;
        }
    }
    ~TextBuffer() { free(heap_); }
    TextBuffer(const TextBuffer&) = delete;
    TextBuffer& operator=(const TextBuffer&) = delete;
    char* data() { return heap_ ? heap_ : local_; }
    u32 size() const { return size_; }

private:
    u32 size_;
    char* heap_ = nullptr;
    char local_[512];
};

// True for a debug print whose feature has the R&D value 0.
inline bool aaDebugIsOff(u32 severity, u32 featureId)
{
    return severity == Dbg && AaConfigRadGetValue(featureId) == 0;
}
