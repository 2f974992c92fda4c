/* TFTP (RFC 1350, with the block size option of RFC 2348): the client's calls, and the start of the node's
   server.

   A call blocks its thread for the whole transfer. The server is an IPv4 address in dotted form. The local
   file is a volume path. The name on the server must fit into a request of 516 bytes. A download opens its
   local file only when there is data, and removes it if it fails after that. It also fails if another
   transfer is writing the local file.

   A node's server serves only its own node and clients in 192.168.0.0/16. It accepts files from the clients
   in the daemon's tag "qox.service.aafile.tftp.server.putwhitelist" ("any": all).

   A function without a parameter for the port, the block size or the time-out takes the value from the tag
   "qox.service.aafile.tftp.client.port" (69), ".blocksize" (1428) or ".timeout" (30 seconds in all). timeout
   is the length of one wait in seconds, retries is how often a packet is sent again, and blksize is 8 to
   65464. If an error ends the transfer, rfc1350ErrorCode and errorMessage (of 1 to 512 bytes) receive it. */
#ifndef AA_FILE_TFTP_H
#define AA_FILE_TFTP_H

#include "AaBase.h"

typedef enum EAaFileTftpRet {
    EAaFileTftpRet_NoError = 0,
    EAaFileTftpRet_ReadError = 1,
    EAaFileTftpRet_WriteError = 2,
    EAaFileTftpRet_Timeout = 3,
    EAaFileTftpRet_UndefinedError = 4
} EAaFileTftpRet;

AA_API EAaFileTftpRet AaFileTftpGet(const char* ipAddress, const char* srcFileName, const char* dstFileName);
AA_API EAaFileTftpRet AaFileTftpGet2(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                     u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize);
AA_API EAaFileTftpRet AaFileTftpGetExt(const char* ipAddress, const char* srcFileName,
                                       const char* dstFileName, u32 timeout, u32 retries);
AA_API EAaFileTftpRet AaFileTftpGetExt2(const char* ipAddress, const char* srcFileName,
                                        const char* dstFileName, u32 timeout, u32 retries,
                                        u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize);
AA_API EAaFileTftpRet AaFileTftpGetExt3(const char* ipAddress, const char* srcFileName,
                                        const char* dstFileName, u32 blksize, u32 timeout, u32 retries,
                                        u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize);
/* If the timeout tag is not set, this call waits for only 1 second. */
AA_API EAaFileTftpRet AaFileTftpGetWithPort(const char* ipAddress, u32 serverPort, const char* srcFileName,
                                            const char* dstFileName);
AA_API EAaFileTftpRet AaFileTftpGetWithPortExt(const char* ipAddress, u32 serverPort, const char* srcFileName,
                                               const char* dstFileName, u32 timeout, u32 retries);

AA_API EAaFileTftpRet AaFileTftpPut(const char* ipAddress, const char* srcFileName, const char* dstFileName);
AA_API EAaFileTftpRet AaFileTftpPut2(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                     u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize);
AA_API EAaFileTftpRet AaFileTftpPutExt(const char* ipAddress, const char* srcFileName,
                                       const char* dstFileName, u32 timeout, u32 retries);
AA_API EAaFileTftpRet AaFileTftpPutExt2(const char* ipAddress, const char* srcFileName,
                                        const char* dstFileName, u32 timeout, u32 retries,
                                        u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize);
AA_API EAaFileTftpRet AaFileTftpPutExt3(const char* ipAddress, const char* srcFileName,
                                        const char* dstFileName, u32 blksize, u32 timeout, u32 retries,
                                        u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize);

/* Names of TFTP error codes, of the results of calls, and of the results of single steps. The last entry of
   each table is the name of all other values. */
AA_API const char* const tftpRCTable[10];
AA_API const char* const aaFileTftpRCTable[6];
AA_API const char* const aaFileTftpInternalRCTable[7];

/* Only the start-up service calls this. */
AA_API i32 AaFileTftpInit(void);

#endif
