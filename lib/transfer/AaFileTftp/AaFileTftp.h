/* TFTP server of the node. */
#ifndef AA_FILE_TFTP_H
#define AA_FILE_TFTP_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API i32 AaFileTftpInit(void);

#endif
