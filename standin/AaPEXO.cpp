// The device-library adapter's working calls until they are there: nothing is supported.
#include "AaPEXO.h"

#define WEAK(name, ...) __attribute__((weak)) EAaPEXORet name(__VA_ARGS__) { return EAaPEXORet_NotSupported; }

__attribute__((weak)) i32 AaPEXOGetLastError() { return 0; }
__attribute__((weak)) void* AaPEXO_clk_open() { return nullptr; }
__attribute__((weak)) u32 AaPEXO_password_checkIfUserExists(const char*) { return 0; }
WEAK(AaPEXO_watchdog_reboot)
WEAK(AaPEXO_watchdog_ping)
WEAK(AaPEXO_watchdog_setPeriod, u32)
WEAK(AaPEXO_watchdog_getPeriod, u32*)
WEAK(AaPEXO_reset_enableAutoReset)
WEAK(AaPEXO_reset_disableAutoReset)
WEAK(AaPEXO_fs_createAndMountInRam, const char*, u32, const char*, const char*, const u32*)
WEAK(AaPEXO_mem_dropAllCaches, u32)
WEAK(AaPEXO_clk_close, void**)
WEAK(AaPEXO_bcn_get, u64*)
WEAK(AaPEXO_sfn_waitNext, void*, u32*)
WEAK(AaPEXO_sfn_waitForNext, u32*)
WEAK(AaPEXO_log_set_handler)
WEAK(AaPEXO_log_clear_handler)
WEAK(AaPEXO_board_getCeName, u16, char*, size_t)
WEAK(AaPEXO_trbl_registerLinuxLogsToSnapshot)
WEAK(AaPEXO_system_checkpoints_time_get, std::vector<SAaPEXOCheckpoint>&, SAaPEXOSystemInfo&)
WEAK(AaPEXO_get_cpums_bcn, SAaStartupTimeTimestamp&)
