/*
 * Keeps the list of running applications up to date from the events that they send, and ends or
 * awaits them at shutdown. The monitor's thread receives events and changes the list, while the
 * shutdown code reads it from another thread, so lock_ guards the list and the ending_ flag. Since
 * a killed application sends no event, entries are also checked against the running processes.
 */
#include "EEMonitor.h"
#include "AaGuards.h"
#include "EventServer.h"
#include <chrono>
#include <csignal>
#include <cstring>
#include <unistd.h>

bool EEMonitor::monitor(const char* path)
{
    EventServer server;
    if (!server.open(path))
        return false;
    // A false result from handle() ends the serving.
    server.serve([this](const EE_InfoEvent& event) { return handle(event); });
    return true;
}

bool EEMonitor::handle(const EE_InfoEvent& event)
{
    // The name may fill all 16 bytes without a terminator, so its length is limited.
    const std::string name(event.eeName, strnlen(event.eeName, sizeof event.eeName));
    switch (event.type) {
    case EE_MonitorEventType::Add:
        add(event.pid, name);
        return true;
    case EE_MonitorEventType::Remove:
        remove(event.pid, name);
        return true;
    case EE_MonitorEventType::Stop:
        // A stop from another process ends in the warning below, and serving goes on.
        if (event.pid != getpid()) // only the daemon itself may stop the monitor
            break;
        print.inf("CE_Monitoring: %s: Stopping EE monitor", "handleData");
        return false;
    }
    print.wrn("CE_Monitoring: %s: Unexpected event type = %u", "handleData", u32(event.type));
    return true;
}

void EEMonitor::add(int pid, const std::string& name)
{
    const u64 startTime = aaThreadStartTime(u32(pid));
    if (!startTime) // the application has already ended
        return;
    // Remove the entries of killed applications, which could not notify the daemon. Wait until there are
    // many, because the event of an application that has just ended may still arrive.
    if (const Ees known = getAllEEs(); known.size() >= many)
        for (const auto& [other, ee] : known)
            isEETerminated(other, ee);
    std::lock_guard<std::mutex> held(lock_);
    const auto [entry, isNew] = ees_.try_emplace(pid, Ee{name, startTime});
    // The same pid with the same start time is a repeated event. With another start time the pid
    // has been reused, and the old entry is overwritten.
    if (!isNew && entry->second.startTime == startTime) {
        print.wrn("CE_Monitoring: %s: EE ( pid = %d, name = %s ) already inserted", "addEE", pid,
                  entry->second.name.c_str());
        return;
    }
    entry->second = {name, startTime};
    print.inf("CE_Monitoring: %s: Added EE ( pid = %d, name = %s )", "addEE", pid, name.c_str());
    // endOthers sets the flag and signals the list under the same lock. An application is
    // therefore either in the list by then or is signalled here.
    if (ending_)
        kill(pid, SIGTERM);
}

void EEMonitor::remove(int pid, const std::string& name)
{
    std::lock_guard<std::mutex> held(lock_);
    if (ees_.erase(pid))
        print.inf("CE_Monitoring: %s: Removed EE ( pid = %d, name = %s )", "removeEE", pid, name.c_str());
    else
        print.wrn("CE_Monitoring: %s: EE ( pid = %d, name = %s  ) not found", "removeEE", pid, name.c_str());
    if (ees_.empty()) {
        print.inf("CE_Monitoring: %s: Storage empty, notify !", "removeEE");
        empty_.notify_all();
    }
}

bool EEMonitor::isEETerminated(int pid, const Ee& ee)
{
    if (aaThreadAlive(u32(pid), 0, ee.startTime))
        return false;
    print.dbg("CE_Monitoring: %s: Application '%s' ( pid = %d, pgid = %d ) already terminated",
              "isEETerminated", ee.name.c_str(), pid, getpid());
    std::lock_guard<std::mutex> held(lock_);
    const auto entry = ees_.find(pid);
    // The pid may have been registered again for a new process since the caller copied the list.
    // That entry must stay.
    if (entry != ees_.end() && entry->second.startTime == ee.startTime)
        ees_.erase(entry);
    return true;
}

void EEMonitor::endOthers()
{
    std::lock_guard<std::mutex> held(lock_);
    ending_ = true;
    // Members of the daemon's own group are left to the signal that goes to the whole group.
    for (const auto& [pid, ee] : ees_)
        if (getpgid(pid) != getpgrp() && aaThreadAlive(u32(pid), 0, ee.startTime))
            kill(pid, SIGTERM);
}

EEMonitor::Ees EEMonitor::getAllEEs()
{
    std::lock_guard<std::mutex> held(lock_);
    return ees_;
}

bool EEMonitor::waitTillAllEEsAreTerminated(u32 timeoutMs)
{
    using namespace std::chrono;
    constexpr auto lookAfter = 50ms; // looks this often for applications that ended without an event
    const auto deadline = steady_clock::now() + milliseconds(timeoutMs);
    for (;;) {
        // Loops over a copy with the lock free, because isEETerminated locks and erases.
        for (const auto& [pid, ee] : getAllEEs())
            isEETerminated(pid, ee);
        std::unique_lock<std::mutex> held(lock_);
        if (ees_.empty())
            return true;
        const auto now = steady_clock::now();
        if (now >= deadline)
            return false;
        // Releases the lock while waiting, so that events can be handled. With 20 ms left it waits
        // 20 ms, otherwise at most 50 ms.
        empty_.wait_until(held, std::min(deadline, now + lookAfter), [this] { return ees_.empty(); });
    }
}
