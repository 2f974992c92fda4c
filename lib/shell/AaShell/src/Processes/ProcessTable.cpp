// The shared object "AASHELL_PROC_TABLE" lists the processes that have a shell, oldest first. The lock is
// held only to copy or change rows, never while waiting for a process. A killed process leaves its row and
// its socket file; the next reader removes both. The row exists longer than the file, so that no file is
// forgotten. The file of a process that found no free row is removed when the node starts.
#include "ProcessTable.h"
#include "AaAssert.h"
#include "AaFormerProgram.h"
#include "AaPro.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <unistd.h>

namespace {
constexpr char objectName[] = "AASHELL_PROC_TABLE";
constexpr char lockName[] = "qox.service.aashell.proc.table.sem";
constexpr char socketFolder[] = "/dev/shm/";
constexpr char socketName[] = "QOX-AASHELL-SOCKET";
constexpr char routingToken = '@';

struct Table {
    SAaShellProcess rows[100];
    AaNodeLockHolder holder;
};
static_assert(offsetof(Table, holder) == 2400, "shared by all processes of the node");

Table* table = nullptr;
SAaSem* semaphore = nullptr;

template <class Condition>
void removeRows(Condition condition)
{
    const auto end = std::remove_if(std::begin(table->rows), std::end(table->rows), condition);
    std::fill(end, std::end(table->rows), SAaShellProcess{});
}

// Removes duplicate rows, which a process leaves if it dies while moving rows.
void repair()
{
    for (SAaShellProcess& row : table->rows) {
        row.eeName[sizeof row.eeName - 1] = 0;
        if (std::any_of(table->rows, &row, [&row](auto& earlier) { return earlier.euId == row.euId; }))
            row.euId = 0;
    }
    removeRows([](auto& row) { return row.euId == 0; });
}

// Calls change with the node-wide lock held. Does nothing without a table.
template <class Change>
void withRows(Change change)
{
    if (!table)
        return;
    AaNodeLock held(semaphore, &table->holder);
    if (held.holderDied())
        repair();
    change();
}

void removeSocket(u32 euId)
{
    char path[108];
    if (AaShellProcessGetUdsName(euId, path, sizeof path) == 0)
        unlink(path);
}

void removeOldSockets()
{
    DIR* folder = opendir(socketFolder);
    if (!folder)
        return;
    while (const dirent* entry = readdir(folder)) {
        const std::string_view name = entry->d_name, start = socketName;
        if (!name.starts_with(start) || name.size() == start.size() || name[start.size()] != '-')
            continue;
        char* rest;
        const u32 euId = u32(strtoul(name.data() + start.size() + 1, &rest, 10));
        if (*rest == '-' && !strcmp(rest + 1, AaGpuHelpersSharedObjectGetCeName()) && !aaThreadAlive(euId))
            removeSocket(euId);
    }
    closedir(folder);
}
} // namespace

void AaShellProcessInitCe()
{
    AaSemUnlink(lockName);
    if (!aaCreateSharedObject(objectName, sizeof(Table)))
        aaFail(0, "Unable to create shared mem object");
    removeOldSockets();
}

void AaShellProcessInitEe()
{
    AaSemCreateNamedC(&semaphore, lockName, 1);
    table = static_cast<Table*>(aaMapWholeShmObj(objectName, sizeof(Table)));
    AA_ASSERT(table != nullptr);
    aaDisownNodeLock(table->holder);
    AaShellAddCommand("proc", "Print list of running processes", AaShellProc);
    aaShellRouterSet(routingToken, aaShellProcessRouteCmd);
}

void AaShellProcessUninitEe()
{
    aaShellRouterClear(routingToken);
    AaShellDeleteCommand("proc");
    AaShellProcessDataClear();
}

i32 AaShellProcessGetUdsName(u32 euId, char* buffer, u64 size)
{
    if (!buffer || !size || !euId)
        return -1;
    const int length = snprintf(buffer, size, "%s%s-%d-%s", socketFolder, socketName, i32(euId),
                                AaGpuHelpersSharedObjectGetCeName());
    return length > 0 && u64(length) < size ? 0 : -4;
}

void AaShellProcessDataStore(u32 euId)
{
    SAaShellProcess own{euId, AaProEeCurrent(), {}};
    if (!AaProEeGetName(euId, own.eeName, sizeof own.eeName) || !*own.eeName) {
        print.err("%s: Failed to get eeName for euId 0x%X, eeId 0x%X", __func__, euId, own.eeId);
        return;
    }
    aaShellProcesses(); // removes the rows of dead processes
    i32 slot = -1;
    withRows([&] {
        const auto free = std::find_if(std::begin(table->rows), std::end(table->rows),
                                       [](auto& row) { return row.euId == 0; });
        if (free == std::end(table->rows))
            return;
        *free = own;
        slot = i32(free - table->rows);
    });
    if (slot >= 0)
        print.dbg("%s: euId 0x%X, eeId 0x%X, name %s to slot %d", __func__, euId, own.eeId, own.eeName, slot);
}

void AaShellProcessDataClear()
{
    const u32 eeId = AaProEeCurrent();
    u32 euId = 0;
    withRows([&] {
        for (const SAaShellProcess& row : table->rows)
            if (row.eeId == eeId)
                euId = row.euId;
    });
    if (!euId)
        return;
    removeSocket(euId);
    withRows([&] { removeRows([&](auto& row) { return row.eeId == eeId; }); });
    print.dbg("%s: Deregistered process for eeId 0x%X, euId 0x%X", __func__, eeId, euId);
}

std::vector<SAaShellProcess> aaShellProcesses()
{
    std::vector<SAaShellProcess> living;
    living.reserve(sizeof Table::rows / sizeof *Table::rows);
    withRows([&] {
        for (const SAaShellProcess& row : table->rows)
            if (row.euId)
                living.push_back(row);
    });
    std::vector<SAaShellProcess> dead;
    std::erase_if(living, [&](auto& row) {
        if (aaThreadAlive(row.eeId, row.euId))
            return false;
        dead.push_back(row);
        return true;
    });
    for (const SAaShellProcess& row : dead)
        if (!aaThreadAlive(row.euId)) // otherwise a new process has this number and owns the socket
            removeSocket(row.euId);
    if (!dead.empty())
        withRows([&] {
            removeRows([&](auto& row) {
                return std::any_of(dead.begin(), dead.end(), [&](auto& gone) {
                    return gone.eeId == row.eeId && gone.euId == row.euId;
                });
            });
        });
    return living;
}
