/* Messages that read, set and delete the tags of another process. Send them to its tag thread; the tag thread
   of a node's CE has CPID 0x62B.

   A request is marked big-endian (PrepareSend_..., APF 2) or little-endian (APF 3). The answer is always
   big-endian; PrepareRead_... converts it to host order. A request with another format or a wrong size gets
   no answer. */
#ifndef AA_CONFIG_TAG_MESSAGES_H
#define AA_CONFIG_TAG_MESSAGES_H

#include "AaConfigTagData.h"

#define AACONFIG_TAG_CPID 0x62B

#define AACONFIG_TAG_GET_REQ_MSG 0x143C
#define AACONFIG_TAG_GET_RESP_MSG 0x143D
#define AACONFIG_TAG_SET_REQ_MSG 0x143E
#define AACONFIG_TAG_SET_RESP_MSG 0x143F
#define AACONFIG_TAG_DELETE_REQ_MSG 0x1440
#define AACONFIG_TAG_DELETE_RESP_MSG 0x1441

typedef enum EAaConfigTagMode {
    EAaConfigTagMode_Invalid = 0,
    EAaConfigTagMode_Private = 1,
    EAaConfigTagMode_Public = 2,
    EAaConfigTagMode_Persistent = 3
} EAaConfigTagMode;

typedef struct SAaConfigTagGetReqMsg {
    char name[AACONFIG_TAG_NAME_SIZE];
    u32 type;
} SAaConfigTagGetReqMsg;

typedef struct SAaConfigTagGetRespMsg {
    u32 status; /* EAaConfigRet */
    SAaConfigTagData tag;
} SAaConfigTagGetRespMsg;

/* The message may end after the last byte of the value, but not before its second byte. */
typedef struct SAaConfigTagSetReqMsg {
    u32 mode;
    SAaConfigTagData tag;
} SAaConfigTagSetReqMsg;

typedef struct SAaConfigTagSetRespMsg {
    u32 status;
    SAaConfigTagSetReqMsg request;
} SAaConfigTagSetRespMsg;

typedef struct SAaConfigTagDeleteReqMsg {
    u32 mode;
    char name[AACONFIG_TAG_NAME_SIZE];
} SAaConfigTagDeleteReqMsg;

typedef struct SAaConfigTagDeleteRespMsg {
    u32 status;
    SAaConfigTagDeleteReqMsg request;
} SAaConfigTagDeleteRespMsg;

/* PrepareSend converts the payload from host order to big-endian and marks the message. Calling it again
   changes nothing. PrepareRead converts the payload to host order; call it only once. */
AA_API void PrepareSend_SAaConfigTagGetReqMsg(void* message);
AA_API void PrepareSend_SAaConfigTagGetRespMsg(void* message);
AA_API void PrepareSend_SAaConfigTagSetReqMsg(void* message);
AA_API void PrepareSend_SAaConfigTagSetRespMsg(void* message);
AA_API void PrepareSend_SAaConfigTagDeleteReqMsg(void* message);
AA_API void PrepareSend_SAaConfigTagDeleteRespMsg(void* message);
AA_API void PrepareRead_SAaConfigTagGetReqMsg(void* message);
AA_API void PrepareRead_SAaConfigTagGetRespMsg(void* message);
AA_API void PrepareRead_SAaConfigTagSetReqMsg(void* message);
AA_API void PrepareRead_SAaConfigTagSetRespMsg(void* message);
AA_API void PrepareRead_SAaConfigTagDeleteReqMsg(void* message);
AA_API void PrepareRead_SAaConfigTagDeleteRespMsg(void* message);

#endif
