#include "ExecutionLog.h"
#include <cstdio>
#include <cstdlib>

static constinit thread_local SAaShellOutput* aaShellOutput = nullptr;

SAaShellOutput* AaShellOutputGet()
{
    return aaShellOutput;
}

void AaShellOutputSet(SAaShellOutput* output)
{
    aaShellOutput = output;
}

void AaShellOutputClear()
{
    aaShellOutput = nullptr;
}

void AaShellOutputVPrint(SAaShellOutput* output, const char* format, va_list arguments)
{
    if (!output || !output->dprint || !format) {
        print.wrn("%s: Invalid argument, output %p, dprint: %p, format %p", __func__,
                  static_cast<void*>(output), output ? reinterpret_cast<void*>(output->dprint) : nullptr,
                  static_cast<const void*>(format));
        return;
    }
    char line[512]; // enough for nearly every print
    va_list again;
    va_copy(again, arguments);
    const int length = vsnprintf(line, sizeof line, format, arguments);
    char* text = line;
    if (length >= int(sizeof line) && vasprintf(&text, format, again) < 0)
        text = nullptr;
    va_end(again);
    if (length > 0 && text)
        output->dprint(output, text, u32(length));
    else
        print.wrn("%s: vasprintf failed, data = %p, stored = %d", __func__, static_cast<void*>(text), length);
    if (text != line)
        free(text);
}

void AaShellPrint(const char* format, ...)
{
    SAaShellOutput* output = aaShellOutputGet();
    if (!output || !output->vprint)
        return;
    va_list arguments;
    va_start(arguments, format);
    if (ExecutionLog* log = ExecutionLog::current(); log && format) {
        va_list copy;
        va_copy(copy, arguments);
        log->write(format, copy);
        va_end(copy);
    }
    output->vprint(output, format, arguments);
    va_end(arguments);
}

void AaShellPrintData(const char* data, u32 length)
{
    SAaShellOutput* output = aaShellOutputGet();
    if (!data || !length || !output || !output->dprint)
        return;
    output->dprint(output, data, length);
    if (ExecutionLog* log = ExecutionLog::current())
        log->write({data, length});
}
