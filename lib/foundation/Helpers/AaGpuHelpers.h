/* Hexadecimal dump lines, random names and call traces. These functions allocate no memory. */
#ifndef AA_GPU_HELPERS_H
#define AA_GPU_HELPERS_H

#include "AaBase.h"

/* Builds one line from the bytes at *cursor, then advances *cursor and reduces *remaining. */
AA_API void AaGpuHelpersHexdumpBuild(u8** cursor, u32* remaining, char* line, u32 lineSize, u32 groupSize,
                                     u32 withAscii, u32 withAddress);
/* Fills the buffer with length - 1 random letters and digits and a NUL. */
AA_API void AaGpuHelpersRandomStringBuild(char* buffer, u32 length);

#define AAGPUHELPERS_OUTPUT_SYSTEM_LOG 1u
#define AAGPUHELPERS_OUTPUT_LOG 2u
AA_API void AaGpuHelpersBacktraceLogPrint(u32 outputs, const char* prefix, const char* format, ...)
    AA_PRINTF(3, 4);
/* Write the current call stack. If a signal's context (ucontext_t) is given, the interrupted place comes
   first. */
AA_API void AaGpuHelpersBacktrace_DumpIps(u32 outputs, u32 fatality, const void* context, const char* prefix);
AA_API void AaGpuHelpersBacktrace_DumpIpsBT(u32 outputs, u32 fatality, const void* context,
                                            void* const* addresses, u32 count, const char* prefix);

#endif
