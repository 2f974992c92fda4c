/* The node's status, which supervision and the end of commands change. Every process may read and change it
   after its start. The calls with which an EU registers for supervision are in "AaPro.h". */
#ifndef AA_PRO_SUPERVISION_H
#define AA_PRO_SUPERVISION_H

#include "AaPro.h"

/* Returns 0 if the node is healthy, 1 if a critical process has ended, otherwise 2. */
AA_API u32 AaProEuSupervisionNodePollStatus(void);
/* Marks the node as unhealthy. critical: 1 if a critical process has ended, otherwise 0. */
AA_API void AaProEuSupervisionSetNodeStatus(u32 critical);
AA_API void AaProEuSupervisionStatusReset(void); /* marks the node as healthy */

/* The state of the last core dump, which the error service has published. */
typedef enum EAaProCoreDumpStatus {
    EAaProCoreDumpStatus_None = 0,
    EAaProCoreDumpStatus_Started = 1,
    EAaProCoreDumpStatus_Completed = 2
} EAaProCoreDumpStatus;
AA_API void AaProEuSupervisionCoreDumpStartSet(void);
AA_API void AaProEuSupervisionCoreDumpStopSet(void);
AA_API u32 AaProEuSupervisionCoreDumpStatusGet(void);
AA_API void AaProEuSupervisionCoreDumpTimeStampSet(u64 time);
AA_API u64 AaProEuSupervisionCoreDumpTimeStampGet(void);

/* Messages to the supervision service, CPID 0x615 of each node. Payload words are u32 in host order. */
#define AAPRO_SUPERVISION_CPID 0x615
#define AAPRO_SUPERVISION_REG_REQ_MSG 0x0A8B
#define AAPRO_SUPERVISION_REG_RESP_MSG 0x0A8C
#define AAPRO_SUPERVISION_UNREG_REQ_MSG 0x0A8D
#define AAPRO_SUPERVISION_PING_MSG 0x0A8E
#define AAPRO_SUPERVISION_TIMER_MSG 0x0AEF
#define AAPRO_SUPERVISION_NODE_POLL_REQ_MSG 0x111C  /* any word */
#define AAPRO_SUPERVISION_NODE_POLL_RESP_MSG 0x111D /* u32: node status as above; the word of the request */

#endif
