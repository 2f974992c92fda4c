// Watchdog, automatic reset and reboot. They never reset or reboot the machine. "events.log" and "reboot.log"
// in the state folder say what a real board would have done, and the file "reboot" asks the program that runs
// the node to start it again.
#include "PexoProcdump.h"
#include "PexoState.h"
#include <cerrno>

using namespace pexo;

// May be called in signal handlers.
i32 pexo_watchdog_ping(void)
{
    Registers* r = writableRegisters();
    if (!r)
        return -EACCES;
    u64 now = monotonicNs();
    u64 last = r->lastPing.exchange(now);
    u64 allowed = u64(r->watchdogPeriod) * 1000000000;
    if (last != 0 && now > last + allowed) {
        std::string line = "watchdog overdue by " + std::to_string((now - last - allowed) / 1000000) + " ms";
        appendLine(stateFile("events.log"), line);
        log(1, line);
    }
    return 0;
}

i32 pexo_watchdog_set_period(u32 seconds)
{
    if (seconds == 0)
        return -EINVAL;
    Registers* r = writableRegisters();
    if (!r)
        return -EACCES;
    r->watchdogPeriod = seconds;
    return 0;
}

i32 pexo_watchdog_get_period(u32* seconds)
{
    if (!seconds)
        return -EINVAL;
    *seconds = registers().watchdogPeriod;
    return 0;
}

static i32 setAutoReset(u32 on)
{
    Registers* r = writableRegisters();
    if (!r)
        return -EACCES;
    r->autoReset = on;
    return appendLine(stateFile("events.log"), on ? "automatic reset on" : "automatic reset off");
}

i32 pexo_reset_enable_auto_reset(void)
{
    return setAutoReset(1);
}
i32 pexo_reset_disable_auto_reset(void)
{
    return setAutoReset(0);
}

static i32 reboot(const std::string& what)
{
    dumpBeforeReboot();
    Lock lock;
    log(0, what + " requested");
    appendLine(stateFile("reboot.log"), what); // ignores errors: the board must also reboot with a full disk
    return writeFile(stateFile("reboot"), what + "\n");
}

i32 pexo_reboot_sm_site_graceful(u32 reason)
{
    return reboot("site reboot, reason " + std::to_string(reason));
}
i32 pexo_reboot_graceful(void)
{
    return reboot("reboot");
}
