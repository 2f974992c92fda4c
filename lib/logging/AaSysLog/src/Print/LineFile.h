// Appends a line to a file in one write, so that lines of several processes do not mix.
#pragma once
#include "AaDescriptor.h"
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

inline void aaAppendToFile(const char* path, const char* line, size_t length)
{
    AaCancelGuard cancel;
    int errnoBefore = errno;
    if (const AaDescriptor file{open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666)})
        (void)!write(file.get(), line, length);
    errno = errnoBefore;
}
