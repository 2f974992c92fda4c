#include "EuExitHandlers.h"
#include "AaPro.h"
#include "AaReport.h"
#include <memory>
#include <new>

namespace {

struct ExitHandler {
    TAaProExitHandler call;
    void* argument;
    std::unique_ptr<ExitHandler> below;
};
constinit thread_local std::unique_ptr<ExitHandler> top; // a thread that is no EU only frees them

} // namespace

u32 AaProEuInstallExitHandler(TAaProExitHandler handler, void* argument)
{
    if (!handler) {
        aaReport(aaCodeProBadUse, "AaProEuInstallExitHandler: received null pointer for exit handler.");
        return 2;
    }
    std::unique_ptr<ExitHandler> record(new (std::nothrow) ExitHandler{handler, argument, nullptr});
    if (!record) {
        aaReport(aaCodeProBadUse,
                 "AaProEuInstallExitHandler: Failed to allocate memory for EU exit handler data");
        return 1;
    }
    record->below = std::move(top);
    top = std::move(record);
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
    for (std::unique_ptr<ExitHandler>* link = &top; *link; link = &(*link)->below)
        if ((*link)->call == handler) {
            *link = std::move((*link)->below);
            return 0;
        }
    return 1;
}

void runExitHandlers()
{
    while (const std::unique_ptr<ExitHandler> record = std::move(top)) {
        top = std::move(record->below);
        record->call(record->argument);
    }
}
