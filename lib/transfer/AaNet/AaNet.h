/* User accounts of the node: temporary FTP accounts, the passwords of the built-in accounts "rcfo0gca" and
   "serviceuser", ssh keys, and the settings of sshd.

   Any thread of any process may call these functions. A call checks its arguments, sends a request to the
   account service of the daemon and waits for its answer, for at most 30 s. A user name has 4 to 32
   characters. */
#ifndef AA_NET_H
#define AA_NET_H

#include "AaBase.h"

typedef enum EAaNetStatus {
    EAaNetStatus_Ok = 0,
    EAaNetStatus_InvalidParameter = 1,
    EAaNetStatus_Error = 8,
    EAaNetStatus_InvalidUser = 9,       /* unknown, already exists, or not allowed for this call */
    EAaNetStatus_PasswordMismatch = 13, /* or the new password was refused without an explanation */
    EAaNetStatus_PasswordRejected = 14
} EAaNetStatus;

/* The newer calls return these values. They have the same meanings. */
typedef enum EAaNetRet {
    EAaNetRet_Ok = 0,
    EAaNetRet_InvalidParameter = 1,
    EAaNetRet_Error = 2,
    EAaNetRet_InvalidUser = 3,
    EAaNetRet_PasswordMismatch = 4,
    EAaNetRet_PasswordRejected = 5
} EAaNetRet;

/* Settings of vsftpd for one account. */
#define AANET_FTP_OPTION_UNSET 0xFFFFFFFFu
typedef struct SAaNetFTPVsftpdOptions {
    u32 connectFromPort20; /* 1: on */
    u32 ftpDataPort;
    u32 localMaxRate;
    u32 transChunkSize;
    u32 pasvMinPort;
    u32 pasvMaxPort;
} SAaNetFTPVsftpdOptions;
AA_API u32 AaNetFTPVsftpdOptionsInit(SAaNetFTPVsftpdOptions* options); /* to values that set no option */

/* An FTP account can access only its working directory, a native path of at most 388 characters without ":".
   It may only read there. The two "InRaml" calls create an account that may also write, in "/raml";
   "anonymous" may write there too. The name consists of letters and digits. The password has 1 to 128
   characters; "anonymous" needs none. */
AA_API EAaNetStatus AaNetFTPConfigureAddUser(const char* username, const char* password,
                                             const char* workingDirectory);
AA_API EAaNetStatus AaNetFTPConfigureAddUserInRaml(const char* username, const char* password);
AA_API EAaNetRet AaNetFTPConfigureAddUserExt(const char* username, const char* password,
                                             const char* workingDirectory,
                                             const SAaNetFTPVsftpdOptions* options);
AA_API EAaNetRet AaNetFTPConfigureAddUserInRamlExt(const char* username, const char* password,
                                                   const SAaNetFTPVsftpdOptions* options);
AA_API EAaNetStatus AaNetFTPConfigureDeleteUser(const char* username); /* only accounts of these calls */

/* On this platform, these two calls do nothing and return 0. */
#ifdef __cplusplus
AA_API EAaNetStatus AaNetSftpAddUser(...);
AA_API EAaNetStatus AaNetSftpDeleteUser(...);
#else
AA_API EAaNetStatus AaNetSftpAddUser();
AA_API EAaNetStatus AaNetSftpDeleteUser();
#endif

/* The built-in accounts. A new password has 8 to 128 characters. The old one is not checked if it is NULL or
   empty. If the new password is refused, the "Verbose" call may set *msgError to an explanation, which you
   release with AaMemUnRef. Otherwise, it leaves *msgError unchanged, so set it to NULL before. */
AA_API EAaNetStatus AaNetUserChangePassword(const char* username, const char* oldPassword,
                                            const char* newPassword);
AA_API EAaNetStatus AaNetUserChangePasswordVerbose(const char* username, const char* oldPassword,
                                                   const char* newPassword, char** msgError);
AA_API EAaNetRet AaNetUserResetPassword(const char* username);
AA_API EAaNetRet AaNetUserCheckDefaultPassword(const char* username, u32* isPasswordDefault);
/* Sets how many earlier passwords can't be used again, at most 400. */
AA_API EAaNetStatus AaNetUserChangePasswordHistory(u32 historyLen);
#define AANET_PASSWORD_HASH_SIZE 128
AA_API EAaNetRet AaNetUserGetPasswordHash(const char* username, char* hash); /* only for "serviceuser" */

typedef struct SAaNetSshKey {
    const char* key;         /* the public key, one line */
    const char* description; /* empty, or a comment; each line begins with '#' */
} SAaNetSshKey;
/* Replaces all keys of the user; NULL means "rcfo0gca". Without new keys, it only removes the old ones. */
AA_API EAaNetStatus AaNetUserStoreSshKeys(const char* username, u32 numberOfKeys, const SAaNetSshKey* keys);
AA_API EAaNetRet AaNetUserResetSshKeys(const char* username); /* built-in accounts: to the board's keys */

AA_API EAaNetStatus AaNetSshConfigureClientAliveTime(u32 clientAliveTime); /* minutes */
AA_API EAaNetStatus AaNetSshConfigureDelayTime(u32 sshSessionDelayTime);   /* seconds, after a failed login */
#define AANET_MAX_SSH_BANNER_TEXT_LENGTH 1025                              /* with the NUL */
AA_API EAaNetStatus AaNetSshSetBanner(const char* text);
AA_API EAaNetRet AaNetRestrictedRootAccessEnable(void); /* sshd then refuses root */
AA_API EAaNetRet AaNetRestrictedRootAccessDisable(void);
AA_API EAaNetRet AaNetShellSetTimeout(u32 timeoutSeconds); /* for idle login shells, at most 86400 */

struct group;
/* Returns the group of the node's processes and of FTP accounts: the one that the tag
   "qox.service.aanet.group" names, or "root" if that tag is unset or names no existing group. Returns NULL if
   "root" does not exist either. */
AA_API const struct group* AaNetGetGroupId(void);

/* Only the start-up service calls this. */
AA_API u32 AaNetServiceCeInit(void);

#endif
