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

// Anybody can send the exit message: it counts only after this call.
void allowExit();

} // namespace AaSysComKernelGw
