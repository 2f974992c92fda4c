#include "AaDescriptor.h"
#include "AaProcFile.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

ssize_t aaReadProcFile(const char* path, char* text, size_t size)
{
    text[0] = '\0';
    const AaDescriptor file(open(path, O_RDONLY | O_CLOEXEC));
    if (!file)
        return -1;
    const ssize_t length = read(file.get(), text, size - 1);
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
