/* Files to and from FTP servers. */
#ifndef AA_FILE_FTP_CLIENT_H
#define AA_FILE_FTP_CLIENT_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u32 AaFileFtpClientEeInit(void);
AA_API u32 AaFileFtpClientProxyCeInit(void);

#endif
