// The EU "kernel_gw": serves the route requests at AASYSCOM_KERNELGW_CPID and starts the event thread.
#pragma once
#include "AaBase.h"

namespace AaSysComKernelGw {

struct ControlThreadInParams {
    u32 stackSize;
    u32 priority;
    u32 policy;
};

u32 kernel_gw(void* parameters);

// Any process can send the exit message, so it is ignored before this call.
void allowExit();

} // namespace AaSysComKernelGw
