#include "AaProcFile.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

ssize_t aaReadProcFile(const char* path, char* text, size_t size)
{
    text[0] = '\0';
    const int fd = open(path, O_RDONLY | O_CLOEXEC);
    if (fd < 0)
        return -1;
    const ssize_t length = read(fd, text, size - 1);
    const int error = errno;
    close(fd);
    errno = error;
    text[length > 0 ? length : 0] = '\0';
    return length;
}

void aaReadThreadName(u32 id, char* name, size_t size)
{
    char path[32];
    std::snprintf(path, sizeof path, "/proc/%u/comm", id);
    aaReadProcFile(path, name, size);
    name[std::strcspn(name, "\n")] = '\0';
}
