/* TFTP (RFC 1350, with the block size option of RFC 2348): the client calls, and the start of the node's
   server.

   A call blocks its thread for the whole transfer. The server is an IPv4 address in dotted form; the local
   file is a volume path, and the name on the server has to fit into a request of 516 bytes. A download
   leaves its local file alone until there is data, and removes it when it fails after that. While another
   transfer writes there, it fails.

   A node's server serves only itself and clients in 192.168.0.0/16. It takes files from those that the
   daemon's tag "qox.service.aafile.tftp.server.putwhitelist" names ("any": all).

   What a call has no parameter for comes from the tags "qox.service.aafile.tftp.client.port" (69),
   ".blocksize" (1428) and ".timeout" (30 seconds in all). The parameter timeout is the seconds of one wait,
   retries the number of times that a packet is sent again, blksize is 8 to 65464. rfc1350ErrorCode and
   errorMessage (of 1 to 512 bytes) get the error that ended the transfer. */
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
/* Without the timeout tag this one waits for 1 second. */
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

/* Names of TFTP error codes, of the calls' results and of the results of single steps. The last entry of each
   stands for all other values. */
AA_API const char* const tftpRCTable[10];
AA_API const char* const aaFileTftpRCTable[6];
AA_API const char* const aaFileTftpInternalRCTable[7];

/* Called by the start-up service only. */
AA_API i32 AaFileTftpInit(void);

#endif
