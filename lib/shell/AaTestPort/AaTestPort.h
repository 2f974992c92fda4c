/* Lets a test host take part in the messages of a node. */
#ifndef AA_TEST_PORT_H
#define AA_TEST_PORT_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API u64 AaTestPortInitCe(void);
AA_API void AaTestPortClientAddShellCommands(void);
AA_API void AaTestPortServerAddShellCommands(void);

#endif
