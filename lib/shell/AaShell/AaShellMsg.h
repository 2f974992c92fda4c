/* The messages that carry command lines between nodes. They are big-endian, and marked as such. */
#ifndef AA_SHELL_MSG_H
#define AA_SHELL_MSG_H

#include "AaBase.h"

#define AASHELL_SIC_CPID 0x645

#define AASHELL_CMD_EXEC_REQ_MSG 0x12DD  /* SAaShellCmdExecReq, sent or published */
#define AASHELL_CMD_EXEC_IND_MSG 0x12DE  /* SAaShellCmdExecChunk: a part of the output */
#define AASHELL_CMD_EXEC_RESP_MSG 0x12DF /* SAaShellCmdExecChunk: the last part */

typedef struct SAaShellCmdExecReq {
    char command[120];
    u32 compression; /* 1: the output may be compressed */
} SAaShellCmdExecReq;

/* Text with a NUL, or one LZ4 frame, follows this header. A chunk without either means that the command still
   runs. The requester sends it back, with a status other than 0 if it has stopped waiting. */
typedef struct SAaShellCmdExecChunk {
    i32 status;           /* not 0: an error; no data follows */
    u32 compressedSize;   /* size of the LZ4 frame; 0 for text */
    u32 uncompressedSize; /* size of the text with its NUL, before compression */
} SAaShellCmdExecChunk;

#endif
