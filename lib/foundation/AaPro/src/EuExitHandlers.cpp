#include "EuExitHandlers.h"
#include "AaPro.h"
#include "AaReport.h"
#include <new>

namespace {

struct ExitHandler {
    TAaProExitHandler call;
    void* argument;
    ExitHandler* below;
};
constinit thread_local ExitHandler* top = nullptr;

} // namespace

u32 AaProEuInstallExitHandler(TAaProExitHandler handler, void* argument)
{
    if (!handler) {
        aaReport(aaCodeProBadUse, "AaProEuInstallExitHandler: received null pointer for exit handler.");
        return 2;
    }
    auto* record = new (std::nothrow) ExitHandler{handler, argument, top};
    if (!record) {
        aaReport(aaCodeProBadUse,
                 "AaProEuInstallExitHandler: Failed to allocate memory for EU exit handler data");
        return 1;
    }
    top = record;
    return 0;
}

u32 AaProEuRemoveExitHandler(TAaProExitHandler handler)
{
    if (!handler) {
        aaReport(aaCodeProBadUse, "AaProEuRemoveExitHandler: received null pointer for exit handler.");
        return 2;
    }
    if (!top) {
        aaReport(aaCodeProBadUse, "AaProEuRemoveExitHandler: Failed to get exit handler LIFO from the TLS");
        return 1;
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
