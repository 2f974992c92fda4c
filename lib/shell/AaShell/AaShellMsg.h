/* Command lines between nodes. The numbers in the payloads are big-endian, and the messages are marked so. */
#ifndef AA_SHELL_MSG_H
#define AA_SHELL_MSG_H

#include "AaBase.h"

#define AASHELL_SIC_CPID 0x645

#define AASHELL_CMD_EXEC_REQ_MSG 0x12DD  /* SAaShellCmdExecReq, sent or published */
#define AASHELL_CMD_EXEC_IND_MSG 0x12DE  /* SAaShellCmdExecChunk: a piece of the output */
#define AASHELL_CMD_EXEC_RESP_MSG 0x12DF /* SAaShellCmdExecChunk: its last piece */

typedef struct SAaShellCmdExecReq {
    char command[120];
    u32 compression; /* 1: the answer may be compressed */
} SAaShellCmdExecReq;

/* Followed by text and a NUL, or by one LZ4 frame. A piece without either comes while the command still runs:
   a requester that waits on sends it back, and one that gives up does so with a status. */
typedef struct SAaShellCmdExecChunk {
    i32 status;           /* not 0: told in place of the data */
    u32 compressedSize;   /* of the frame; 0 for text */
    u32 uncompressedSize; /* of the text with its NUL, or of what the frame holds */
} SAaShellCmdExecChunk;

#endif
