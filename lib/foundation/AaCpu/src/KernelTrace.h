// The process's access to the kernel's trace buffer.
#pragma once
#include "AaCpu.h"

struct AaCpuKernelTrace {
    i32 marker; // descriptor, -1 until opened
    i32 (*copyFile)(const char* source, const char* target);
    i32 (*copyData)(FILE* source, FILE* target);
};
extern AaCpuKernelTrace aaCpuKernelTrace;
