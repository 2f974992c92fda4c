/* What the file service does with messages and timers: the EU that switches stream traces, and the list of
   the process's libraries. Called by the start-up service only. */
#ifndef AA_FILE_LISTENER_H
#define AA_FILE_LISTENER_H

#include "AaBase.h"

AA_API int AaFileListenerEeInit(void);
AA_API int AaFileListenerEeUninit(void);
AA_API void AaFileFinalizeEeStartup(void);

#endif
