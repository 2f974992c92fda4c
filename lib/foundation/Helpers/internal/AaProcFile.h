// The kernel's small text files in /proc.
#pragma once
#include "AaBase.h"
#include <sys/types.h>

// At most size - 1 bytes and a terminator. Returns the text's length; -1 when the file cannot be opened or
// read (errno tells), and then the text is empty.
ssize_t aaReadProcFile(const char* path, char* text, size_t size);

template <size_t N>
ssize_t aaReadProcFile(const char* path, char (&text)[N])
{
    return aaReadProcFile(path, text, N);
}

// The name of a thread, or of a process by its first thread; empty when there is none.
void aaReadThreadName(u32 id, char* name, size_t size);
