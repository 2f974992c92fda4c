#include "EuExitHandlers.h"
#include "AaError.h"
#include "AaPro.h"
#include <new>

namespace {
constexpr u32 codeBadUse = 0x1000D;

struct ExitHandler {
    TAaProExitHandler call;
    void* argument;
    ExitHandler* below;
};
constinit thread_local ExitHandler* top = nullptr;

void report(const char* text, i32 line)
{
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, codeBadUse, nullptr, 0, text, __FILE_NAME__, line);
}
} // namespace

u32 AaProEuInstallExitHandler(TAaProExitHandler handler, void* argument)
{
    if (!handler) {
        report("AaProEuInstallExitHandler: received null pointer for exit handler.", __LINE__);
        return 2;
    }
    auto* record = new (std::nothrow) ExitHandler{handler, argument, top};
    if (!record) {
        report("AaProEuInstallExitHandler: Failed to allocate memory for EU exit handler data", __LINE__);
        return 1;
    }
    top = record;
    return 0;
}

u32 AaProEuRemoveExitHandler(TAaProExitHandler handler)
{
    if (!handler) {
        report("AaProEuRemoveExitHandler: received null pointer for exit handler.", __LINE__);
        return 2;
    }
    for (ExitHandler** link = &top; *link; link = &(*link)->below)
        if ((*link)->call == handler) {
            ExitHandler* record = *link;
            *link = record->below;
            delete record;
            return 0;
        }
    return 1;
}

void runExitHandlers()
{
    while (ExitHandler* record = top) {
        top = record->below;
        record->call(record->argument);
        delete record;
    }
}
