/* User accounts and groups of the node. */
#ifndef AA_NET_H
#define AA_NET_H

#include "AaBase.h"

struct group;
/* The group that the processes of the node run under, NULL when there is none. */
AA_API const struct group* AaNetGetGroupId(void);

/* Start and stop, called by the start-up service only. */
AA_API u32 AaNetServiceCeInit(void);

#endif
