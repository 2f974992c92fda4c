/* Settings of the process dumps. */
#ifndef AA_PROC_DUMP_H
#define AA_PROC_DUMP_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaProcDumpInitCe(void);

#endif
