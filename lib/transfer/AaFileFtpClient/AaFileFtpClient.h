/* Transfers files to and from FTP servers: open a session, put and get files, close it. A process can have
   100 sessions. Only one thread at a time may use a session, and every call blocks until it is done.

   The server is an IPv4 or IPv6 address, not a name. Local files are volume paths. In the server's paths,
   "%20" is an escape, as in a URL. A get fails while another transfer writes to its local file.

   A session can also be opened on another node. It then transfers that node's files, through the proxy in
   that node's daemon. The proxy runs while the daemon's tag "qox.service.aafile.ftp.client.proxy.enable" is
   not 0. If it already has 100 sessions, a new one replaces the session that has been silent longest, but
   only after at least ten minutes (five time-outs) of silence.

   Tags: "qox.service.aafile.ftpclient.server.port" (21) and "qox.service.aafile.ftpclient.timeout" (120
   seconds for a whole transfer). */
#ifndef AA_FILE_FTP_CLIENT_H
#define AA_FILE_FTP_CLIENT_H

#include "AaSysComTypes.h"

#define AAFILE_FTP_CLIENT_PROXY_CPID 0x64A
/* The request that opens a session in a proxy. Traces must not contain it, because it holds the password. */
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
    EAaFileFtpClientRet_UnsupportedOption = -22, /* in a remote session */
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

/* Opening logs in and lists the start directory once. For port 0, the port is that of the tag. The password
   may be NULL, except for a session on another node. */
AA_API EAaFileFtpClientRet AaFileFtpClientOpen(u32* sessionId, const char* server, const char* user,
                                               const char* password, u32 transferMode);
AA_API EAaFileFtpClientRet AaFileFtpClientOpenWithPort(u32* sessionId, const char* server, u32 port,
                                                       const char* user, const char* password,
                                                       u32 transferMode);
AA_API EAaFileFtpClientRet AaFileFtpRemoteClientOpenWithPort(u32* sessionId, const char* server, u32 port,
                                                             const char* user, const char* password,
                                                             u32 transferMode, TAaSysComNid nodeId);
/* Ends the session, even if it returns an error. */
AA_API EAaFileFtpClientRet AaFileFtpClientClose(u32 sessionId);

/* Sets the directory for later server paths that don't begin with "/". It must begin with "/" itself. The
   server is not contacted. */
AA_API EAaFileFtpClientRet AaFileFtpClientSetCurrentDirectory(u32 sessionId, const char* directory);
AA_API EAaFileFtpClientRet AaFileFtpClientSetOpts(u32 sessionId, u32 option,
                                                  const SAaFileFtpClientOptValues* optValues);

/* After CurlPerformError, the session stays usable, and a partial download stays. attributes is ignored. */
AA_API EAaFileFtpClientRet AaFileFtpClientPut(u32 sessionId, const char* srcFilePath, const char* dstFilePath,
                                              u32 transferType);
AA_API EAaFileFtpClientRet AaFileFtpClientGet(u32 sessionId, const char* srcFilePath, const char* dstFilePath,
                                              u32 failIfExists, u32 attributes, u32 transferType);

/* Sets *lastError to the CURLcode of the session's last failed transfer, or to 0. */
AA_API EAaFileFtpClientRet AaFileFtpClientGetLastFtpError(u32 sessionId, i32* lastError);
AA_API EAaFileFtpClientRet AaFileFtpClientGetSessionType(u32 sessionId, u32* sessionType);

/* The start-up service calls these. Another call changes nothing. */
AA_API u32 AaFileFtpClientInit(void);
AA_API u32 AaFileFtpClientEeInit(void);
AA_API u32 AaFileFtpClientProxyCeInit(void);

#endif
