#include "EuExitHandlers.h"
#include "AaPro.h"
#include "AaReport.h"
#include <new>
#include <pthread.h>
#include <utility>

namespace {

struct ExitHandler {
    TAaProExitHandler call;
    void* argument;
    ExitHandler* below;
};
constinit thread_local ExitHandler* top = nullptr;

// Frees the handlers of a thread that is no EU, because it does not run them. Its thread_local objects, whose
// destructors may still remove a handler, are destroyed before.
void freeHandlers(void*)
{
    while (top)
        delete std::exchange(top, top->below);
}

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
    static pthread_key_t atEnd;
    static const int error = pthread_key_create(&atEnd, freeHandlers);
    if (!error)
        pthread_setspecific(atEnd, record);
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
            delete std::exchange(*link, (*link)->below);
            return 0;
        }
    return 1;
}

void runExitHandlers()
{
    while (top) {
        const ExitHandler last = *top;
        delete std::exchange(top, last.below);
        last.call(last.argument);
    }
}
