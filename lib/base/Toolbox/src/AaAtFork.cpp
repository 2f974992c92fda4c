/*
 * Registers fork handlers with a null library handle, so glibc keeps them when libraries are
 * unloaded.
 */
#include "AaAtFork.h"

extern "C" int __register_atfork(void (*before)(), void (*inParent)(), void (*inChild)(),
                                 void* library) noexcept;

int aaAtFork(void (*before)(), void (*inParent)(), void (*inChild)())
{
    return __register_atfork(before, inParent, inChild, nullptr);
}
