/* Applies tags and R&D parameters to the board's settings for process dumps. Shell command: "procdump". */
#ifndef AA_PROC_DUMP_H
#define AA_PROC_DUMP_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaProcDumpInitCe(void);
AA_API void AaProcDumpUninitCe(void);

#endif
