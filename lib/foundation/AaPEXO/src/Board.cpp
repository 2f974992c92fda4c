// Watchdog, reboot, identity, memory, process dumps, log lines.
#include "AaFeaturePrint.h"
#include "AaOwnName.h"
#include "Status.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <sys/stat.h>

EAaPEXORet AaPEXO_watchdog_ping()
{
    return converted(pexo_watchdog_ping());
}
EAaPEXORet AaPEXO_watchdog_setPeriod(u32 period)
{
    return converted(pexo_watchdog_set_period(period));
}
EAaPEXORet AaPEXO_watchdog_getPeriod(u32* period)
{
    return converted(pexo_watchdog_get_period(period));
}
EAaPEXORet AaPEXO_reset_enableAutoReset()
{
    return converted(pexo_reset_enable_auto_reset());
}
EAaPEXORet AaPEXO_reset_disableAutoReset()
{
    return converted(pexo_reset_disable_auto_reset());
}

EAaPEXORet AaPEXO_watchdog_reboot()
{
    struct stat marker;
    if (lstat("/tmp/enable-kw803", &marker) != 0 || !aaIsOwnFile(marker)) {
        i32 status = pexo_reboot_sm_site_graceful(1);
        if (status != -EOPNOTSUPP)
            return converted(status);
    }
    return converted(pexo_reboot_graceful());
}

EAaPEXORet AaPEXO_fs_createAndMountInRam(const char* mountPoint, u32 size, const char* user,
                                         const char* group, const u32* mode)
{
    if (!mountPoint || !user || !group || !mode)
        return EAaPEXORet_InvalidArgument;
    return converted(pexo_fs_mount_ramfs(mountPoint, size, user, group, mode));
}

EAaPEXORet AaPEXO_mem_dropAllCaches(u32 what)
{
    return converted(pexo_mem_drop_all_caches(what));
}

EAaPEXORet AaPEXO_board_getBoardUnitId(char* buffer, size_t* size)
{
    if (!buffer || !size)
        return EAaPEXORet_InvalidArgument;
    return converted(pexo_sysinfo_get_string(0, 4, 0, 0, buffer, size));
}

EAaPEXORet AaPEXO_board_getCeName(u16 nodeId, char* buffer, size_t size)
{
    if (!buffer || size == 0 || nodeId == 0)
        return EAaPEXORet_InvalidArgument;
    size_t length = size;
    EAaPEXORet result = AaPEXO_board_getBoardUnitId(buffer, &length);
    if (result != EAaPEXORet_Ok)
        return result;
    size_t kept = strnlen(buffer, size < 3 ? size : 3);
    if (kept == size)
        buffer[--kept] = 0;
    size_t room = size - kept;
    return size_t(std::snprintf(buffer + kept, room, "-%X", nodeId)) < room ? EAaPEXORet_Ok
                                                                            : EAaPEXORet_OutOfRange;
}

EAaPEXORet AaPEXO_procdump_conf_open(u64* conf)
{
    return converted(pexo_procdump_conf_open(conf));
}
EAaPEXORet AaPEXO_procdump_conf_setAndClose(u64* conf)
{
    return converted(pexo_procdump_conf_set_and_close(conf));
}
EAaPEXORet AaPEXO_procdump_conf_setMemBudget(u64 conf, u32 budget)
{
    return converted(pexo_procdump_conf_set_mem_budget(conf, budget));
}
EAaPEXORet AaPEXO_procdump_conf_setFirstDumpDelay(u64 conf, u32 delay)
{
    return converted(pexo_procdump_conf_set_first_dump_delay(conf, delay));
}
EAaPEXORet AaPEXO_procdump_conf_setDumpPeriod(u64 conf, u32 period)
{
    return converted(pexo_procdump_conf_set_dump_period(conf, period));
}
EAaPEXORet AaPEXO_procdump_conf_getFirstDumpDelay(u64 conf, u32* delay)
{
    return converted(pexo_procdump_conf_get_first_dump_delay(conf, delay));
}
EAaPEXORet AaPEXO_procdump_conf_getDumpPeriod(u64 conf, u32* period)
{
    return converted(pexo_procdump_conf_get_dump_period(conf, period));
}

static EAaPEXORet setSwitch(i32 (*set)(u64, bool), u64 conf, u32 on)
{
    return on >= 2 ? EAaPEXORet_OutOfRange : converted(set(conf, on == 1));
}

static EAaPEXORet getSwitch(i32 (*get)(u64, u32*), u64 conf, u32* on)
{
    u32 value = 0;
    i32 status = get(conf, &value);
    if (!on)
        return EAaPEXORet_InvalidValue;
    if (status == 0)
        *on = value;
    return converted(status);
}

EAaPEXORet AaPEXO_procdump_conf_setShutdownDumpStatus(u64 conf, u32 on)
{
    return setSwitch(pexo_procdump_conf_set_shutdown_dump, conf, on);
}
EAaPEXORet AaPEXO_procdump_conf_setSnapshotDumpStatus(u64 conf, u32 on)
{
    return setSwitch(pexo_procdump_conf_set_snapshot_dump, conf, on);
}
EAaPEXORet AaPEXO_procdump_conf_setSmapsStatus(u64 conf, u32 on)
{
    return setSwitch(pexo_procdump_conf_set_smaps, conf, on);
}
EAaPEXORet AaPEXO_procdump_conf_getShutdownDumpStatus(u64 conf, u32* on)
{
    return getSwitch(pexo_procdump_conf_get_shutdown_dump, conf, on);
}
EAaPEXORet AaPEXO_procdump_conf_getSnapshotDumpStatus(u64 conf, u32* on)
{
    return getSwitch(pexo_procdump_conf_get_snapshot_dump, conf, on);
}
EAaPEXORet AaPEXO_procdump_conf_getSmapsStatus(u64 conf, u32* on)
{
    return getSwitch(pexo_procdump_conf_get_smaps, conf, on);
}

EAaPEXORet AaPEXO_procdump_conf_getMemBudget(u64 conf, u32* budget)
{
    u64 value = 0;
    i32 status = pexo_procdump_conf_get_mem_budget(conf, &value);
    if (!budget)
        return EAaPEXORet_InvalidValue;
    if (status == 0 && value > UINT32_MAX)
        return EAaPEXORet_OutOfRange;
    if (status == 0)
        *budget = u32(value);
    return converted(status);
}

EAaPEXORet AaPEXO_procdump_startDumping(const char* path, char* usedPath, size_t size)
{
    return converted(pexo_procdump_start(path, usedPath, size));
}

static void AaPexo_log_printCallback(const SPexoLogRecord* record)
{
    static constexpr EAaSysLogSeverityLevel severities[] = {Vip, Err, Wrn, Inf, Dbg};
    if (record)
        AaFeaturePrint{aaRadKey("PEXO")}(record->level < 5 ? severities[record->level] : 0, "%s",
                                         record->text);
}

EAaPEXORet AaPEXO_log_set_handler()
{
    return converted(pexo_log_set_handler(AaPexo_log_printCallback, 0));
}
EAaPEXORet AaPEXO_log_clear_handler()
{
    return converted(pexo_log_set_handler(nullptr, 0));
}
