// Appends a line to a file in one write, so that lines of several processes do not mix.
#pragma once
#include "AaGuards.h"
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

inline void aaAppendToFile(const char* path, const char* line, size_t length)
{
    AaCancelGuard cancel;
    int errnoBefore = errno;
    int fd = open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
    if (fd >= 0) {
        (void)!write(fd, line, length);
        close(fd);
    }
    errno = errnoBefore;
}
