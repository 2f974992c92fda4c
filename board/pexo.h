/* The board's device library: watchdog, reset, frame clock, accounts, process dumps, kernel SysCom.

   Every call returns 0, a negative errno or one of the two values below. This implementation is for machines
   that are not base stations. All processes of a board share one state folder ($PEXO_STATE, default
   /tmp/pexo). The machine itself is never changed: a reboot is only recorded, and accounts and daemon
   settings are changed in /etc only if the node has its own /etc, otherwise in etc/ of the state folder. */
#ifndef PEXO_H
#define PEXO_H

#include "AaBase.h"
#include <time.h>
#ifndef __cplusplus
#include <stdbool.h>
#endif

struct timespec; /* strict C99 has none in <time.h> */

#define PEXO_EREFUSED (-1026) /* a password was refused */
#define PEXO_ENOUSER (-1027)

/* Watchdog (seconds) and reset. */
AA_API i32 pexo_watchdog_ping(void);
AA_API i32 pexo_watchdog_set_period(u32 seconds);
AA_API i32 pexo_watchdog_get_period(u32* seconds);
AA_API i32 pexo_reset_enable_auto_reset(void);
AA_API i32 pexo_reset_disable_auto_reset(void);
AA_API i32 pexo_reboot_sm_site_graceful(u32 reason);
AA_API i32 pexo_reboot_graceful(void);

/* Frame clock: a frame lasts 10 ms and 12288000 counts. */
typedef struct SPexoClkRequest {
    u32 kind; /* 0 read, 1 read at the next frame or set */
    u8 reserved[20];
} SPexoClkRequest;
typedef struct SPexoClkTime {
    u64 n1;    /* frames */
    u32 n2;    /* counts in the frame */
    u32 flags; /* 8 wait for the next frame, 2 set */
} SPexoClkTime;
typedef struct SPexoCpuMsBcn {
    u64 n1;
    u32 n2;
    u32 reserved;
    u64 cpuMs;
} SPexoCpuMsBcn;
AA_API void* pexo_clk_time_open(void);
AA_API i32 pexo_clk_time_close(void** clock);
AA_API i32 pexo_clk_time_get_times_at_moment(void* clock, const SPexoClkRequest* request, SPexoClkTime* time,
                                             u32, u32);
AA_API i32 pexo_clk_time_set_times_at_moment(void* clock, const SPexoClkRequest* request,
                                             const SPexoClkTime* time, u32, u32);
AA_API i32 pexo_sfn_get(u32* sfn, struct timespec* frameStart); /* the frame number is in the low 12 bits */
AA_API i32 pexo_sfn_wait_next(u32* sfn);
AA_API i32 pexo_sfn_wait_for(u32 sfn);
AA_API i32 pexo_sfn_wait_btsrtc_bcn_pair_at_frame(u64* rtcMicroseconds, u64* bcn);
/* These functions set the number of the next frame. */
AA_API i32 pexo_sfn_set(u32 sfn);
AA_API i32 pexo_sfn_set_bcn_at_frame(u64 n1);
AA_API i32 pexo_read_cpums_bcn(SPexoCpuMsBcn* record);

/* Events: type 14 is the pulse per second. */
typedef struct SPexoTimeout {
    u64 seconds;
    u64 microseconds;
} SPexoTimeout;
typedef struct SPexoEvent {
    u32 type;
    u32 count;
    u64 time; /* ns of CLOCK_MONOTONIC */
} SPexoEvent;
AA_API void* pexo_event_open(void);
AA_API i32 pexo_event_enable_set(void* channel, u32 type);
AA_API i32 pexo_event_fd_event_wait(void* channel, const SPexoTimeout* timeout);
AA_API i32 pexo_event_get_last(void* channel, SPexoEvent* event);
AA_API i32 pexo_event_close(void* channel);

/* The library's own log lines. Level 0 is the most severe, 4 the least. */
typedef struct SPexoLogRecord {
    u32 level;
    const char* text;
} SPexoLogRecord;
typedef void (*TPexoLogHandler)(const SPexoLogRecord* record);
AA_API i32 pexo_log_set_handler(TPexoLogHandler handler, u32 reserved);

/* (0, 4, 0, 0) reads the board's unit id. *size is the buffer's size, and on return the text's length. */
AA_API i32 pexo_sysinfo_get_string(u32, u32 item, u32, u32, char* buffer, size_t* size);
/* Records without gaps: u64 N1, u32 N2, 4 unused bytes, u64 CPU ms, u32 id, u32 attribute count, and the u32
   attributes. */
AA_API i32 pexo_system_startup_time_get(void** records, size_t* count);
AA_API i32 pexo_system_startup_time_free(void* records, size_t count);

/* Log files of the board: at most 20 names, owned by the library. Store writes the file, and delete removes
   it. */
AA_API i32 pexo_trbl_get_file_names(const char** names);
AA_API i32 pexo_trbl_prepare(const char* path, const void* userData);
AA_API i32 pexo_trbl_store(const char* path, const void* userData);
AA_API i32 pexo_trbl_delete(const char* path, const void* userData);

/* Process dumps: archives of the kernel's information about each process. Settings take effect with
   pexo_procdump_conf_set_and_close. The budget (kB) limits the text of one dump, and the size of all kept
   dumps. The process that made the settings takes the first dump after the delay, and one every period
   (seconds; 0: none). The switches add a dump before a reboot and one for each snapshot; smaps adds the sizes
   of all mappings. */
AA_API i32 pexo_procdump_conf_open(u64* conf);
AA_API i32 pexo_procdump_conf_set_and_close(u64* conf);
AA_API i32 pexo_procdump_conf_set_mem_budget(u64 conf, u32 budget);
AA_API i32 pexo_procdump_conf_get_mem_budget(u64 conf, u64* budget);
AA_API i32 pexo_procdump_conf_set_first_dump_delay(u64 conf, u32 delay);
AA_API i32 pexo_procdump_conf_get_first_dump_delay(u64 conf, u32* delay);
AA_API i32 pexo_procdump_conf_set_dump_period(u64 conf, u32 period);
AA_API i32 pexo_procdump_conf_get_dump_period(u64 conf, u32* period);
AA_API i32 pexo_procdump_conf_set_shutdown_dump(u64 conf, bool on);
AA_API i32 pexo_procdump_conf_get_shutdown_dump(u64 conf, u32* on);
AA_API i32 pexo_procdump_conf_set_snapshot_dump(u64 conf, bool on);
AA_API i32 pexo_procdump_conf_get_snapshot_dump(u64 conf, u32* on);
AA_API i32 pexo_procdump_conf_set_smaps(u64 conf, bool on);
AA_API i32 pexo_procdump_conf_get_smaps(u64 conf, u32* on);
/* Takes a dump now. If path is NULL, the dump is kept with the others, and usedPath gets its path. */
AA_API i32 pexo_procdump_start(const char* path, char* usedPath, size_t size);

/* Accounts. With PEXO_EREFUSED, message gets the reason. */
AA_API i32 pexo_auth_set_user_password(const char* user, const char* password, char* message, u32 size, u32);
/* Restores the password that the user had before the first change. */
AA_API i32 pexo_auth_reset_user_password(const char* user);
/* Sets *changed to 0 if the user still has the first password. */
AA_API i32 pexo_auth_check_default_password(const char* user, i32* changed);
AA_API i32 pexo_auth_set_password_history_len(u32 length);
AA_API i32 pexo_auth_reset_user_ssh_keys(const char* user);
AA_API i32 pexo_auth_set_login_faildelay(u32 microseconds);
AA_API i32 pexo_auth_set_restricted_root_access_state(bool rootMayLogIn);
AA_API i32 pexo_auth_get_restricted_root_access_state(i32* rootMayLogIn);
AA_API i32 pexo_sshd_set_parameter(const char* name, const char* value, bool permanent);
AA_API i32 pexo_sshd_set_banner(const char* text, u32);
AA_API i32 pexo_sshd_restart(void);
AA_API i32 pexo_sshd_config_reload(void);
AA_API i32 pexo_security_has_cryptoagent(i32* available);
AA_API i32 pexo_security_is_secure_env(i32* secure);
AA_API i32 pexo_security_set_shell_timeout(u32 seconds);

/* Memory. */
AA_API i32 pexo_fs_mount_ramfs(const char* path, u32 size, const char* user, const char* group,
                               const u32* mode);
AA_API i32 pexo_mem_drop_all_caches(u32 what);

/* Kernel SysCom: routes to 16-byte addresses, and the packed requests {u16 type, u16 length, 12 bytes, ...}
   for gateways and their routes. */
AA_API i32 pexo_syscom_route_add_rio(const void* address, u32 length, const char* device, u32 destination);
AA_API i32 pexo_syscom_route_add_local2(const void* address, u32 length, u32 flags);
AA_API i32 pexo_syscom_route_delete(const void* address, u32 length, u32 flags);
AA_API i32 pexo_syscom_service_exchange_basic(const void* request);

#endif
