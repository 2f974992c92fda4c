/* The EU that switches stream traces, and the list of the libraries in the process. Both are parts of the
   file service, but need messages and timers. Only the start-up service calls these functions. */
#ifndef AA_FILE_LISTENER_H
#define AA_FILE_LISTENER_H

#include "AaBase.h"

AA_API int AaFileListenerEeInit(void);
AA_API int AaFileListenerEeUninit(void);
AA_API void AaFileFinalizeEeStartup(void);

#endif
