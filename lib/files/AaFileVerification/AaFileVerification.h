/* Signs and verifies files. */
#ifndef AA_FILE_VERIFICATION_H
#define AA_FILE_VERIFICATION_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API i32 AaFileVerificationInit(void);

#endif
