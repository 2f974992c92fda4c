/* Serves and copies files between nodes over SysCom. */
#ifndef AA_FILE_SIC_FTP_H
#define AA_FILE_SIC_FTP_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API i32 AaFileSicFtpInit(void);

#endif
