/* The messages of the account service, which serves only its own node. Numbers are in host order, and texts
   are padded with NULs. The answer to a request that is too short is a failure. */
#ifndef AA_NET_MSG_H
#define AA_NET_MSG_H

#include "AaNet.h"

#define AANET_SERVICE_CPID 0x63E

#define AANET_FTP_CFG_ADDUSER_REQ_MSG 0x1087
#define AANET_FTP_CFG_ADDUSER_RESP_MSG 0x1088
#define AANET_FTP_CFG_DELETEUSER_REQ_MSG 0x1089
#define AANET_FTP_CFG_DELETEUSER_RESP_MSG 0x108A
#define AANET_USER_CHANGE_PASSWD_REQ_MSG 0x10E4
#define AANET_USER_CHANGE_PASSWD_RESP_MSG 0x10EA /* not the next id */
#define AANET_USER_STORE_SSH_KEYS_REQ_MSG 0x1104
#define AANET_USER_STORE_SSH_KEYS_RESP_MSG 0x1105
#define AANET_CHANGE_SSH_CLIENT_ALIVE_TIMER_REQ_MSG 0x110C
#define AANET_CHANGE_SSH_CLIENT_ALIVE_TIMER_RESP_MSG 0x110D
#define AANET_CHANGE_SSH_SESSION_DELAY_TIMER_REQ_MSG 0x110E
#define AANET_CHANGE_SSH_SESSION_DELAY_TIMER_RESP_MSG 0x110F
#define AANET_SSH_SET_BANNER_REQ_MSG 0x1269
#define AANET_SSH_SET_BANNER_RESP_MSG 0x126A
#define AANET_USER_CHANGE_PASSWD_HISTORY_REQ_MSG 0x1286
#define AANET_USER_CHANGE_PASSWD_HISTORY_RESP_MSG 0x1287
#define AANET_CHANGE_RESTRICTED_ROOT_STATE_REQ_MSG 0x14AB
#define AANET_CHANGE_RESTRICTED_ROOT_STATE_RESP_MSG 0x14AC
#define AANET_USER_CHECK_DEFAULT_PASSWORD_REQ_MSG 0x158D
#define AANET_USER_CHECK_DEFAULT_PASSWORD_RESP_MSG 0x158E
#define AANET_SET_SHELL_TIMEOUT_REQ_MSG 0x1660
#define AANET_SET_SHELL_TIMEOUT_RESP_MSG 0x1661
#define AANET_USER_GET_PASSWORD_HASH_REQ_MSG 0x1667
#define AANET_USER_GET_PASSWORD_HASH_RESP_MSG 0x1668

#define AANET_USERNAME_SIZE 33
#define AANET_PASSWORD_SIZE 129

/* The response to all requests without a special one below. status is an EAaNetStatus, for restricted root
   access an EAaNetRet. The requests for the two times, the password history and root access also consist of
   one u32. */
typedef struct SAaNetStatusRespMsg {
    u32 status;
} SAaNetStatusRespMsg;

typedef struct SAaNetFtpCfgAddUserReqMsg {
    char username[AANET_USERNAME_SIZE];
    char password[AANET_PASSWORD_SIZE];
    char working_directory[400];
    u32 writeAccess;
    u32 sftpuser;
    u32 extendedOptions; /* 1: options is valid */
    SAaNetFTPVsftpdOptions options;
} SAaNetFtpCfgAddUserReqMsg;

typedef struct SAaNetFtpCfgDeleteUserReqMsg {
    char username[AANET_USERNAME_SIZE];
    u32 sftpuser;
} SAaNetFtpCfgDeleteUserReqMsg;

enum { EAaNetPasswdType_Change = 0, EAaNetPasswdType_Reset = 1 };
typedef struct SAaNetUserChangePasswdReqMsg {
    u32 type;
    u32 verbose; /* 1: the response explains a refusal */
    char username[AANET_USERNAME_SIZE];
    char oldPassword[AANET_PASSWORD_SIZE];
    char newPassword[AANET_PASSWORD_SIZE];
} SAaNetUserChangePasswdReqMsg;
typedef struct SAaNetUserChangePasswdRespMsg {
    u32 status;
    char verbose_error[1024];
} SAaNetUserChangePasswdRespMsg;

#define AANET_SSH_KEYS_REMOVE 0u
#define AANET_SSH_KEYS_RESET 0xFFFFFFFFu
/* If there are keys, the size of their text is added to the payload. */
typedef struct SAaNetUserStoreSshKeysReqMsg {
    char username[AANET_USERNAME_SIZE];
    u32 numberOfKeys;
    char keys[4];
} SAaNetUserStoreSshKeysReqMsg;

typedef struct SAaNetSshSetBannerReqMsg {
    char text[AANET_MAX_SSH_BANNER_TEXT_LENGTH];
} SAaNetSshSetBannerReqMsg;

enum { EAaNetRestrictedRoot_Disable = 0, EAaNetRestrictedRoot_Enable = 1 };

/* In the following responses, status is an EAaNetRet. */
typedef struct SAaNetCheckDefaultPasswordReqMsg {
    char username[AANET_USERNAME_SIZE];
} SAaNetCheckDefaultPasswordReqMsg;
typedef struct SAaNetCheckDefaultPasswordRespMsg {
    u32 status;
    u32 isPasswordDefault;
} SAaNetCheckDefaultPasswordRespMsg;

typedef struct SAaNetSetShellTimeoutReqMsg {
    u32 timeout;
} SAaNetSetShellTimeoutReqMsg;
typedef struct SAaNetSetShellTimeoutRespMsg {
    u32 status;
} SAaNetSetShellTimeoutRespMsg;

typedef struct SAaNetUserGetPasswordHashReqMsg {
    char username[AANET_USERNAME_SIZE];
} SAaNetUserGetPasswordHashReqMsg;
typedef struct SAaNetUserGetPasswordHashRespMsg {
    u32 status;
    char hash[AANET_PASSWORD_HASH_SIZE];
} SAaNetUserGetPasswordHashRespMsg;

#ifdef __cplusplus
#include <cstddef>
static_assert(sizeof(SAaNetFtpCfgAddUserReqMsg) == 600 &&
              offsetof(SAaNetFtpCfgAddUserReqMsg, writeAccess) == 564);
static_assert(sizeof(SAaNetFtpCfgDeleteUserReqMsg) == 40);
static_assert(sizeof(SAaNetUserChangePasswdReqMsg) == 300 &&
              offsetof(SAaNetUserChangePasswdReqMsg, newPassword) == 170);
static_assert(sizeof(SAaNetUserChangePasswdRespMsg) == 1028);
static_assert(sizeof(SAaNetUserStoreSshKeysReqMsg) == 44 &&
              offsetof(SAaNetUserStoreSshKeysReqMsg, keys) == 40);
static_assert(sizeof(SAaNetCheckDefaultPasswordReqMsg) == 33 &&
              sizeof(SAaNetUserGetPasswordHashRespMsg) == 132);
#endif

#endif
