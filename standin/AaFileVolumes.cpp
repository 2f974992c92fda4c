// The volumes "/safe/" and "/raml/" until they are there: not mounted.
#include "AaFileVolumes.h"

#define WEAK __attribute__((weak))

static SAaFileMountPath* const noMountPath = nullptr;
static int notAvailable()
{
    return -1;
}

extern WEAK const SAaFileVolumeOperations aaFileSecureVolume;
const SAaFileVolumeOperations aaFileSecureVolume = {
    .mountPath = &noMountPath, .ceInit = notAvailable, .init = notAvailable};
WEAK void aaFileRamDiskListener(const char*, const void*, u32) {}
