// Shared objects until the foundation has them.
#include "AaShm.h"
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/mman.h>
#include <unistd.h>

#define WEAK __attribute__((weak))

static std::string full(const char* name) {
    return "/QOX-" + std::string(name) + "-" + std::to_string(AaGpuHelpersSharedObjectGetUid()) + "-" +
           AaGpuHelpersSharedObjectGetCeName();
}

WEAK u32 AaGpuHelpersSharedObjectGetUid(void) {
    return getuid();
}
WEAK const char* AaGpuHelpersSharedObjectGetCeName(void) {
    const char* name = getenv("QOX_CE_NAME");
    return name ? name : "NO_ENV_NAME";
}
WEAK i32 CreateShmObj(const char* name, size_t size) {
    const int fd = shm_open(full(name).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0770);
    return fd >= 0 && ftruncate(fd, off_t(size)) == 0 ? fd : -1;
}
WEAK void* OpenAndMapShmObj(const char* name, size_t size) {
    const int fd = shm_open(full(name).c_str(), O_RDWR | O_CLOEXEC, 0);
    if (fd < 0)
        return nullptr;
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    close(fd);
    return address == MAP_FAILED ? nullptr : address;
}
WEAK u32 CleanUpShm(const char* name) {
    return shm_unlink(full(name).c_str()) == 0;
}
