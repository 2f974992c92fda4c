#include "AaGpuHelpers.h"
#include "AaLinuxSysLog.h"
#include "AaSeverity.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <dlfcn.h>
#include <execinfo.h>
#include <sys/random.h>
#include <ucontext.h>
#include <unistd.h>

static constexpr char alphabet[] = "abcdefghijklmnopqrestuvwxyz1234567890ABCDEFGHIJKLMNOPQRSTUVWXYZ";
static_assert(sizeof alphabet - 1 == 63);

void AaGpuHelpersRandomStringBuild(char* buffer, u32 length)
{
    if (buffer == nullptr || length == 0)
        return;
    u32 random[64];
    for (u32 done = 0; done < length - 1;) {
        const u32 count = std::min<u32>(length - 1 - done, 64);
        if (getrandom(random, count * sizeof *random, 0) != ssize_t(count * sizeof *random))
            continue;
        for (u32 i = 0; i < count; ++i)
            buffer[done++] = alphabet[random[i] % (sizeof alphabet - 1)];
    }
    buffer[length - 1] = '\0';
}

void AaGpuHelpersHexdumpBuild(u8** cursor, u32* remaining, char* line, u32 lineSize, u32 groupSize,
                              u32 withAscii, u32 withAddress)
{
    if (cursor == nullptr || *cursor == nullptr || remaining == nullptr || line == nullptr || lineSize == 0 ||
        groupSize == 0)
        return;
    line[0] = '\0';
    i32 length = withAddress ? snprintf(line, lineSize, "%p:", static_cast<void*>(*cursor)) : 0;
    i32 room = i32(lineSize) - 1 - length;
    if (room < 0)
        return;
    const i32 separator = withAscii ? std::min(3, room) : 0;
    room -= separator;
    const u8* shown = *cursor;
    u32 count = 0;
    for (; *remaining > 0; ++count) {
        const bool groupBegins = count % groupSize == 0;
        const i32 piece = groupBegins ? 3 : 2;
        if (piece + (withAscii ? 1 : 0) > room)
            break;
        length += snprintf(line + length, size_t(piece) + 1, groupBegins ? " %02X" : "%02X", **cursor);
        room -= piece + (withAscii ? 1 : 0);
        ++*cursor;
        --*remaining;
    }
    if (!withAscii)
        return;
    length += snprintf(line + length, size_t(separator) + 1, " | ");
    length = std::min(length, i32(lineSize) - 1);
    for (u32 i = 0; i < count; ++i)
        line[length++] = isgraph(shown[i]) ? char(shown[i]) : '.';
    line[length] = '\0';
}

// syslog() could deadlock here: the crashed thread may hold its lock.
static void systemLog(const char* prefix, const char* text)
{
    char line[544];
    const int length = snprintf(line, sizeof line, "%s:%s", prefix, text);
    aaLinuxSysLogWrite(LOG_ERR, "ERR", true, line, std::min(size_t(length), sizeof line - 1));
}

void AaGpuHelpersBacktraceLogPrint(u32 outputs, const char* prefix, const char* format, ...)
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (length < 0) {
        AaSysLogPrint(Err, "%s,failed, len <0", __func__);
        return;
    }
    if (outputs & AAGPUHELPERS_OUTPUT_SYSTEM_LOG)
        systemLog(prefix, text);
    if (outputs & AAGPUHELPERS_OUTPUT_LOG)
        AaSysLogPrint(Err, "%s:%s", prefix, text);
}

void AaGpuHelpersBacktrace_DumpIps(u32 outputs, u32 fatality, const void* context, const char* prefix)
{
    void* addresses[100];
    const int count = backtrace(addresses, 100);
    AaGpuHelpersBacktrace_DumpIpsBT(outputs, fatality, context, addresses, u32(count), prefix);
}

static void* interruptedAt(const void* context)
{
    [[maybe_unused]] auto& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
#if defined(__x86_64__)
    return reinterpret_cast<void*>(machine.gregs[REG_RIP]);
#elif defined(__aarch64__) || defined(__mips__)
    return reinterpret_cast<void*>(machine.pc);
#else
    return nullptr;
#endif
}

// A return address may belong to the next function, because a call that never returns can be the last
// instruction of its function. The call itself is before the address.
static void dumpFrame(u32 outputs, const char* prefix, u32 number, const void* address, bool isReturn)
{
    const u32 pid = u32(getpid());
    const auto value = reinterpret_cast<unsigned long>(address);
    Dl_info info;
    if (dladdr(reinterpret_cast<void*>(value - isReturn), &info) == 0) {
        AaGpuHelpersBacktraceLogPrint(outputs, prefix, "(pid:%u) #%u 0x%08lx", pid, number, value);
        return;
    }
    const unsigned long inObject = value - reinterpret_cast<unsigned long>(info.dli_fbase);
    if (info.dli_sname == nullptr)
        AaGpuHelpersBacktraceLogPrint(outputs, prefix, "(pid:%u) #%u 0x%08lx from %s+%#lx", pid, number,
                                      value, info.dli_fname, inObject);
    else
        AaGpuHelpersBacktraceLogPrint(outputs, prefix, "(pid:%u) #%u 0x%08lx in %s+%#lx from %s+%#lx", pid,
                                      number, value, info.dli_sname,
                                      value - reinterpret_cast<unsigned long>(info.dli_saddr), info.dli_fname,
                                      inObject);
}

void AaGpuHelpersBacktrace_DumpIpsBT(u32 outputs, u32, const void* context, void* const* addresses, u32 count,
                                     const char* prefix)
{
    AaGpuHelpersBacktraceLogPrint(outputs, prefix, "(pid:%u) calltrace size is: %u entries", u32(getpid()),
                                  count);
    const void* const interrupted = context != nullptr ? interruptedAt(context) : nullptr;
    if (context != nullptr)
        dumpFrame(outputs, prefix, 0, interrupted, false);
    for (u32 i = 0; i < count; ++i) // the list contains the interrupted instruction, too
        dumpFrame(outputs, prefix, i + 1, addresses[i], addresses[i] != interrupted);
}
