/* Files to and from FTP servers: open a session, put and get, close it. A process has up to 100 sessions.
   Each is used by one thread at a time, which every call blocks until it is done.

   The server is an IPv4 or IPv6 address, not a name. Local files are volume paths; in the server's paths
   "%20" is an escape, as in a URL. A get fails while another transfer writes to its local file. A session
   that is opened for another node lives in that node's proxy and moves that node's files; the proxy runs
   while the tag "qox.service.aafile.ftp.client.proxy.enable" of its daemon is not 0. A proxy with 100
   sessions closes, for one more, the one that has been silent the longest, if that is ten minutes or more
   (five time-outs).

   Tags: "qox.service.aafile.ftpclient.server.port" (21) and "qox.service.aafile.ftpclient.timeout" (120
   seconds for a whole transfer). */
#ifndef AA_FILE_FTP_CLIENT_H
#define AA_FILE_FTP_CLIENT_H

#include "AaSysComTypes.h"

#define AAFILE_FTP_CLIENT_PROXY_CPID 0x64A
/* The request that opens a session in a proxy. It carries the password: keep it out of traces. */
#define AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ 0x134D

typedef enum EAaFileFtpClientRet {
    EAaFileFtpClientRet_Ok = 0,
    EAaFileFtpClientRet_InitError = -1,
    EAaFileFtpClientRet_AlreadyOpen = -2,
    EAaFileFtpClientRet_CurlInitError = -3,
    EAaFileFtpClientRet_CurlPerformError = -4,
    EAaFileFtpClientRet_ServerNotGiven = -5,
    EAaFileFtpClientRet_NoAnonymousAccess = -6,
    EAaFileFtpClientRet_Timeout = -7,
    EAaFileFtpClientRet_FileAlreadyExists = -8,
    EAaFileFtpClientRet_FileNotFound = -9,
    EAaFileFtpClientRet_AddressTooLong = -10,
    EAaFileFtpClientRet_CurlError = -11,
    EAaFileFtpClientRet_FileOpenError = -12,
    EAaFileFtpClientRet_MaxNumOfFtpSessions = -13,
    EAaFileFtpClientRet_InvalidSession = -14,
    EAaFileFtpClientRet_UserPwdLenTooLong = -15,
    EAaFileFtpClientRet_InvalidPath = -16,
    EAaFileFtpClientRet_PathTooLong = -17,
    EAaFileFtpClientRet_InvalidPointer = -18,
    EAaFileFtpClientRet_InvalidTransferMode = -19,
    EAaFileFtpClientRet_InvalidNodeId = -20,
    EAaFileFtpClientRet_UnsupportedOption = -22, /* of a remote session */
    EAaFileFtpClientRet_UndefinedError = -99
} EAaFileFtpClientRet;

typedef enum EAaFileFtpClientTransferMode {
    EAaFileFtpClientTransferMode_Passive = 0,
    EAaFileFtpClientTransferMode_Active = 1
} EAaFileFtpClientTransferMode;

typedef enum EAaFileFtpClientTransferType {
    EAaFileFtpClientTransferType_Binary = 0,
    EAaFileFtpClientTransferType_Ascii = 1
} EAaFileFtpClientTransferType;

typedef enum EAaFileFtpClientSessionType {
    EAaFileFtpClientSessionType_Local = 0,
    EAaFileFtpClientSessionType_Remote = 1
} EAaFileFtpClientSessionType;

typedef enum EAaFileFtpClientOption { EAaFileFtpClientOption_SourceIP = 1 } EAaFileFtpClientOption;
typedef struct SAaFileFtpClientOptValues {
    char sourceIP[48]; /* the local address of control and data connections */
} SAaFileFtpClientOptValues;

/* Opening logs in and lists the start directory once. Port 0 is the tag's. The password may be NULL, except
   for another node. */
AA_API EAaFileFtpClientRet AaFileFtpClientOpen(u32* sessionId, const char* server, const char* user,
                                               const char* password, u32 transferMode);
AA_API EAaFileFtpClientRet AaFileFtpClientOpenWithPort(u32* sessionId, const char* server, u32 port,
                                                       const char* user, const char* password,
                                                       u32 transferMode);
AA_API EAaFileFtpClientRet AaFileFtpRemoteClientOpenWithPort(u32* sessionId, const char* server, u32 port,
                                                             const char* user, const char* password,
                                                             u32 transferMode, TAaSysComNid nodeId);
/* The session is gone afterwards, whatever the result. */
AA_API EAaFileFtpClientRet AaFileFtpClientClose(u32 sessionId);

/* Begins with "/", and is put before later server paths that don't. The server is not asked. */
AA_API EAaFileFtpClientRet AaFileFtpClientSetCurrentDirectory(u32 sessionId, const char* directory);
AA_API EAaFileFtpClientRet AaFileFtpClientSetOpts(u32 sessionId, u32 option,
                                                  const SAaFileFtpClientOptValues* optValues);

/* After CurlPerformError the session stays usable, and what a get has written stays. attributes has no
 * effect. */
AA_API EAaFileFtpClientRet AaFileFtpClientPut(u32 sessionId, const char* srcFilePath, const char* dstFilePath,
                                              u32 transferType);
AA_API EAaFileFtpClientRet AaFileFtpClientGet(u32 sessionId, const char* srcFilePath, const char* dstFilePath,
                                              u32 failIfExists, u32 attributes, u32 transferType);

/* The CURLcode of the session's last failed transfer, or 0. */
AA_API EAaFileFtpClientRet AaFileFtpClientGetLastFtpError(u32 sessionId, i32* lastError);
AA_API EAaFileFtpClientRet AaFileFtpClientGetSessionType(u32 sessionId, u32* sessionType);

/* The start-up service has made these calls; a second initialisation changes nothing. */
AA_API u32 AaFileFtpClientInit(void);
AA_API u32 AaFileFtpClientEeInit(void);
AA_API u32 AaFileFtpClientProxyCeInit(void);

#endif
