/* The messages of the large-message gateway (AASYSCOM_LMSGGW_CPID), which sends large messages between nodes.
   Applications don't need these messages: they send a large message like any other. */
#ifndef AA_SYS_COM_LARGE_MSG_GW_H
#define AA_SYS_COM_LARGE_MSG_GW_H

#include "AaSysComTypes.h"

/* Between two gateways. */
#define AASYSCOM_LMSGW_REQ_MSG 0x12ED
#define AASYSCOM_LMSGW_RESP_MSG 0x12EE
#define AASYSCOM_LMSGW_COMPACT_MSG 0x12EF

/* Rerouting: while the R&D parameter "AaSysComLargeMsgRerouteEnable" is set, large messages for an address of
   this node can go to another node. A request contains the address (u32), the other node's id (u16) and two
   spare bytes, in host order. The response repeats them and adds the status (u32). */
#define AASYSCOM_LMSGW_ADD_REROUTING_REQ_MSG 0x13F0
#define AASYSCOM_LMSGW_ADD_REROUTING_RESP_MSG 0x14F0
#define AASYSCOM_LMSGW_REMOVE_REROUTING_REQ_MSG 0x13F1
#define AASYSCOM_LMSGW_REMOVE_REROUTING_RESP_MSG 0x14F1

typedef enum EAaSysComLargeMsgReroutingStatus {
    EAaSysComLargeMsgReroutingStatus_Ok = 0,
    EAaSysComLargeMsgReroutingStatus_Failed = 1,
    EAaSysComLargeMsgReroutingStatus_NotFound = 2,
    EAaSysComLargeMsgReroutingStatus_Exists = 3,
    EAaSysComLargeMsgReroutingStatus_Invalid = 4,
    EAaSysComLargeMsgReroutingStatus_TableFull = 5
} EAaSysComLargeMsgReroutingStatus;

#endif
