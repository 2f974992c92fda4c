/*
 * Saves the thread's pending robust-list entry and restores it later, because locks taken in
 * between overwrite that field.
 */
#include "AaInterruptedLock.h"
#include <sys/syscall.h>
#include <unistd.h>

void AaInterruptedLock::note()
{
    size_t size;
    if (syscall(SYS_get_robust_list, 0, &thread_, &size) == 0 && thread_ != nullptr)
        mutex_ = thread_->list_op_pending;
}

void AaInterruptedLock::putBack() const
{
    if (mutex_ != nullptr)
        thread_->list_op_pending = mutex_;
}
