/* The only way to the board's device library: watchdog and reboot, frame clock, accounts, process dumps,
   kernel SysCom. After a failure, AaPEXOGetLastError returns the library's own status. */
#ifndef AA_PEXO_H
#define AA_PEXO_H

#include "AaBase.h"
#include "AaStartupTimeTimestamp.h"

typedef enum EAaPEXORet {
    EAaPEXORet_Ok = 0,
    EAaPEXORet_InvalidArgument = 1,
    EAaPEXORet_UserUnknown = 2,
    EAaPEXORet_PasswordRefused = 3, /* also if the password does not match */
    EAaPEXORet_PasswordRefusedWithMessage = 4,
    EAaPEXORet_Failure = 5,
    EAaPEXORet_NotSupported = 6,
    EAaPEXORet_OutOfRange = 7, /* also if a text was truncated */
    EAaPEXORet_TryAgain = 8,
    EAaPEXORet_TimedOut = 9,
    EAaPEXORet_InvalidValue = 10,
    EAaPEXORet_IoError = 11,
    EAaPEXORet_NoData = 12,
    EAaPEXORet_BadMessage = 13,
    EAaPEXORet_ClockNotOpened = 14,
    EAaPEXORet_PpsEvent = 17,
    EAaPEXORet_Exists = 18,
    EAaPEXORet_NoDevice = 19,
    EAaPEXORet_NotFound = 20,
    EAaPEXORet_NoMemory = 21,
    EAaPEXORet_Range = 22,
    EAaPEXORet_MessageSize = 23,
    EAaPEXORet_ConnectionRefused = 24,
    EAaPEXORet_AlreadyConnected = 25,
    EAaPEXORet_AddressInUse = 26,
    EAaPEXORet_AddressNotAvailable = 27,
    EAaPEXORet_InProgress = 28,
    EAaPEXORet_NotImplemented = 29
} EAaPEXORet;

/* The arguments of functions that this platform does not support. Such a function ignores them and returns
   EAaPEXORet_NotSupported. */
#ifdef __cplusplus
#define AAPEXO_ANY_ARGUMENTS ...
#else
#define AAPEXO_ANY_ARGUMENTS
#endif

AA_API EAaPEXORet AaPEXOCeStartup(void);
AA_API EAaPEXORet AaPEXOCeShutdown(void);
AA_API EAaPEXORet AaPEXOEeStartup(void);
AA_API EAaPEXORet AaPEXOEeShutdown(void);
/* Stores a raw status (0 or a negative errno) as the thread's last error and translates it. */
AA_API EAaPEXORet AaPEXOConvertStatus(i32 status);
AA_API i32 AaPEXOGetLastError(void);

/* Watchdog (period in seconds), reboot, automatic reset. */
AA_API EAaPEXORet AaPEXO_watchdog_isSupported(void);
AA_API EAaPEXORet AaPEXO_watchdog_reboot(void);
AA_API EAaPEXORet AaPEXO_watchdog_ping(void);
AA_API EAaPEXORet AaPEXO_watchdog_setPeriod(u32 period);
AA_API EAaPEXORet AaPEXO_watchdog_getPeriod(u32* period);
AA_API EAaPEXORet AaPEXO_reset_enableAutoReset(void);
AA_API EAaPEXORet AaPEXO_reset_disableAutoReset(void);

/* SSH daemon and login. */
/* parameter: 0 ClientAliveInterval, 1 ClientAliveCountMax, 2 MACs, 3 KexAlgorithms. */
AA_API EAaPEXORet AaPEXO_sshd_SetParam(u32 parameter, const char* value, u32 flag);
AA_API EAaPEXORet AaPEXOSshdRestart(void);
AA_API EAaPEXORet AaPEXO_sshd_configReload(void);
AA_API EAaPEXORet AaPEXOSshdSetDelayForLoginFail(u32 seconds);
AA_API EAaPEXORet AaPEXOSshdSetBannerText(const char* text);
AA_API EAaPEXORet AaPEXO_sshd_resetUserKeys(const char* user);

/* File system and memory. */
AA_API EAaPEXORet AaPEXO_fs_createAndMountInRam(const char* mountPoint, u32 size, const char* user,
                                                const char* group, const u32* mode);
AA_API EAaPEXORet AaPEXO_mem_dropAllCaches(u32 what);

/* Frame clock. A BCN is the frame count from bit 24 on and the position in the frame below; the frame number
   (SFN) is the low 12 bits of the frame count. */
AA_API void* AaPEXO_clk_open(void);
AA_API EAaPEXORet AaPEXO_clk_close(void** clock);
AA_API EAaPEXORet AaPEXO_bcn_clk_get(u64* bcnN1, u32* bcnN2);
AA_API EAaPEXORet AaPEXO_bcn_get(u64* bcn);
AA_API EAaPEXORet AaPEXO_bcn_getFromClk(void* clock, u64* bcn);
AA_API EAaPEXORet AaPEXO_sfn_getWithTimestamp(u32* sfn);
AA_API EAaPEXORet AaPEXO_sfn_waitNext(void* clock, u32* sfn);
AA_API EAaPEXORet AaPEXO_sfn_waitForNext(u32* sfn);
AA_API EAaPEXORet AaPEXO_bcn_clk_sfn_set(u64 bcnN1);
AA_API EAaPEXORet AaPEXO_sfn_set(u32 sfn);
AA_API EAaPEXORet AaPEXO_sfn_waitForRequested(u32 sfn);
AA_API EAaPEXORet AaPEXO_sfn_waitForNextBtsRTC(u64* rtcMicroseconds, u64* bcn);
AA_API EAaPEXORet AaPEXO_bcn_setBcnN1counterAtNextFrame(u64 bcnN1);

/* Events of the pulse per second. AaPEXO_event_last_PPS_get returns EAaPEXORet_PpsEvent if the last event was
   a pulse. */
typedef struct SAaPEXOTimeout {
    u64 seconds;
    u64 microseconds;
} SAaPEXOTimeout;
AA_API EAaPEXORet AaPEXO_event_start_receive_PPS(void** channel);
AA_API EAaPEXORet AaPEXO_event_stop_receive_PPS(void* channel);
AA_API EAaPEXORet AaPEXO_event_wait(void* channel, const SAaPEXOTimeout* timeout);
AA_API EAaPEXORet AaPEXO_event_last_PPS_get(void* channel);

/* Adds the board's Linux log files to troubleshooting snapshots. */
AA_API EAaPEXORet AaPEXO_trbl_registerLinuxLogsToSnapshot(void);

/* Contiguous memory for the message pool; this platform has none (state 0). */
AA_API u32 AaPEXO_cma_getState(void);
AA_API EAaPEXORet AaPEXO_cma_processInit(void);
AA_API EAaPEXORet AaPEXO_cma_alloc(u32 size, u64* virtualAddress, u64* physicalAddress);
AA_API EAaPEXORet AaPEXO_cma_getVirtAddress(u64 physicalAddress, u64* virtualAddress);

/* Passwords, login and security. */
AA_API u32 AaPEXO_password_checkIfUserExists(const char* user);
AA_API u32 AaPEXO_password_checkIfPermissionsSet(void);
AA_API EAaPEXORet AaPEXO_password_validateNewPassword(const char* user, ...); /* checks only the user */
AA_API EAaPEXORet AaPEXO_password_checkForPasswordMatch(const char* user, const char* password);
AA_API EAaPEXORet AaPEXO_password_change(const char* user, const char* oldPassword, const char* newPassword,
                                         u32 messageSize, char* message);
AA_API EAaPEXORet AaPEXO_password_changeHistoryLen(u32 length);
AA_API EAaPEXORet AaPEXO_password_reset(const char* user);
AA_API EAaPEXORet AaPEXO_password_checkDefaultPassword(const char* user, u32* isDefault);
AA_API EAaPEXORet AaPEXO_auth_setRestrictedRootAccessState(u32 state);
AA_API EAaPEXORet AaPEXO_auth_getRestrictedRootAccessState(u32* state);
AA_API EAaPEXORet AaPEXO_security_isCryptoAgentAvailable(u32* available);
AA_API EAaPEXORet AaPEXO_security_getStatus(u32* secure);
AA_API EAaPEXORet AaPEXO_security_setShellTimeout(u32 timeout);

/* The device library's own log lines, printed under feature id 0x23000C. */
AA_API EAaPEXORet AaPEXO_log_set_handler(void);
AA_API EAaPEXORet AaPEXO_log_clear_handler(void);

/* Board identity. */
AA_API EAaPEXORet AaPEXO_board_getBoardUnitId(char* buffer, size_t* size);
AA_API EAaPEXORet AaPEXO_board_getCeName(u16 nodeId, char* buffer, size_t size);

/* Process dumps: memory budget in kB, delay and period in seconds, the others 0 or 1. */
AA_API EAaPEXORet AaPEXO_procdump_conf_open(u64* conf);
AA_API EAaPEXORet AaPEXO_procdump_conf_setAndClose(u64* conf);
AA_API EAaPEXORet AaPEXO_procdump_conf_setMemBudget(u64 conf, u32 budget);
AA_API EAaPEXORet AaPEXO_procdump_conf_setFirstDumpDelay(u64 conf, u32 delay);
AA_API EAaPEXORet AaPEXO_procdump_conf_setDumpPeriod(u64 conf, u32 period);
AA_API EAaPEXORet AaPEXO_procdump_conf_setShutdownDumpStatus(u64 conf, u32 on);
AA_API EAaPEXORet AaPEXO_procdump_conf_setSnapshotDumpStatus(u64 conf, u32 on);
AA_API EAaPEXORet AaPEXO_procdump_conf_setSmapsStatus(u64 conf, u32 on);
AA_API EAaPEXORet AaPEXO_procdump_conf_getMemBudget(u64 conf, u32* budget);
AA_API EAaPEXORet AaPEXO_procdump_conf_getFirstDumpDelay(u64 conf, u32* delay);
AA_API EAaPEXORet AaPEXO_procdump_conf_getDumpPeriod(u64 conf, u32* period);
AA_API EAaPEXORet AaPEXO_procdump_conf_getShutdownDumpStatus(u64 conf, u32* on);
AA_API EAaPEXORet AaPEXO_procdump_conf_getSnapshotDumpStatus(u64 conf, u32* on);
AA_API EAaPEXORet AaPEXO_procdump_conf_getSmapsStatus(u64 conf, u32* on);
/* If path is NULL, the board chooses the folder and stores it in usedPath. */
AA_API EAaPEXORet AaPEXO_procdump_startDumping(const char* path, char* usedPath, size_t size);

/* Kernel SysCom: socket constants, gateways and routes. */
AA_API i32 AaPEXO_syscom_af(void);
AA_API u32 AaPEXO_syscom_addr_any(void);
AA_API u32 AaPEXO_syscom_addr_orphans(void);
AA_API i32 AaPEXO_syscom_so_stats(void);
AA_API i32 AaPEXO_syscom_so_recv_fullhdr(void);
AA_API i32 AaPEXO_syscom_so_send_fullhdr(void);
struct sockaddr;
AA_API EAaPEXORet AaPEXO_syscom_route_add_srio(const void* address, const char* device, u32 destination);
AA_API EAaPEXORet AaPEXO_syscom_route_add_local(const void* address, u32 ignored, u32 flags);
AA_API EAaPEXORet AaPEXO_syscom_route_del(const void* address, u32 ignored, u32 flags);
AA_API EAaPEXORet AaPEXO_syscom_gw_add(u32 socketType, u32 socketProtocol, u32 noSysComHeader,
                                       const char* name, const struct sockaddr* localAddress,
                                       i32 addressLength);
AA_API EAaPEXORet AaPEXO_syscom_gw_del(const char* name, u32 first, u32 second);
AA_API EAaPEXORet AaPEXO_syscom_route_add_gw(u16 remoteNid, u8 validBits, u16 localNid, u16 value16,
                                             const char* gatewayName, u32 value32);
AA_API EAaPEXORet AaPEXO_syscom_route_del_with_mask(u16 remoteNid, u8 validBits);
AA_API EAaPEXORet AaPEXO_syscom_gw_listen(const char* name, u32 maxPendingConnections);
AA_API EAaPEXORet AaPEXO_syscom_gw_connect(const char* name, const char* childName,
                                           const struct sockaddr* peerAddress, i32 addressLength,
                                           u32 nonBlocking);
AA_API EAaPEXORet AaPEXO_syscom_gw_rename(const char* oldName, const char* newName);
AA_API EAaPEXORet AaPEXO_syscom_gw_set_header(const char* name, u32 localSicad, u32 remoteSicad,
                                              u16 messageId);

AA_API EAaPEXORet AaPEXO_system_notifyReady(void);

/* Not supported on this platform. */
AA_API EAaPEXORet AaPEXO_cpu_getCounter(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_cpu_getFrequency(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_start(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_getStatistics(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_resetStatistics(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_sync(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_create(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_initialize(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_udpcp_initializeHeader(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_rtc_set_date(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_rtc_set_time(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_rtc_get(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_boot_get_current_hugepage_count(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_boot_set_current_hugepage_count(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_id_getSlotId(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_id_getSocketName(AAPEXO_ANY_ARGUMENTS);
AA_API EAaPEXORet AaPEXO_ethernet_mac_get(const char* interfaceName, u8* mac);
AA_API EAaPEXORet AaPEXO_ethernet_ipv4_get(const char* interfaceName, void* addresses, size_t* count);
AA_API EAaPEXORet AaPEXO_ethernet_ipv6_get(const char* interfaceName, void* addresses, size_t* count);

#ifdef __cplusplus
#include <string>
#include <vector>

/* Start-up checkpoints recorded by the platform itself. */
struct SAaPEXOCheckpoint {
    u32 id;
    SAaStartupTimeTimestamp timestamp;
    std::vector<u32> attributes; /* at most 10 */
};
struct SAaPEXOSystemInfo {
    std::string text; /* the reason of a failure */
    std::vector<std::string> lines;
};
AA_CLASS EAaPEXORet AaPEXO_system_checkpoints_time_get(std::vector<SAaPEXOCheckpoint>& checkpoints,
                                                       SAaPEXOSystemInfo& info);
AA_CLASS EAaPEXORet AaPEXO_get_cpums_bcn(SAaStartupTimeTimestamp& stamp);
#endif

#endif
