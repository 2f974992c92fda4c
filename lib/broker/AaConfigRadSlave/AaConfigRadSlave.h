/* The R&D slave: an EU in every process. It registers the domains of the process with the R&D master, takes
   over the master's values and answers the requests of AaConfigRadMessages.h. If a function has a variable,
   the library calls it through this variable. */
#ifndef AA_CONFIG_RAD_SLAVE_H
#define AA_CONFIG_RAD_SLAVE_H

#include "AaConfigRad.h"

AA_API u16 AaConfigRadSlaveGetCpid(void);        /* 0 until the slave runs */
AA_API u32 AaConfigRadSlaveGetMasterSicad(void); /* 0 while no master is known */

/* If no master is known, the domain is registered as soon as there is one. */
AA_API void AaConfigRadRegisterDomainToMaster(u32 domain);
AA_API void AaConfigRadUnRegisterDomainFromMaster(u32 domain);

AA_API EAaConfigRet (*aaConfigRadGetGlobalNonDefaults)(u32 domain, u32* count,
                                                       SAaConfigRadParamData** params);
AA_API EAaConfigRet (*aaConfigRadGetLocalNonDefaults)(u32 domain, u32 node, u32* count,
                                                      SAaConfigRadParamData** params);

/* The shell command "rad". */
AA_API i32 AaConfigRadShellCommand(i32 argc, char** argv);

/* Start and stop, called by the configuration service only. */
AA_API void AaConfigRadSlaveEeStartup(void);
AA_API void AaConfigRadSlaveEeShutdown(void);
AA_API void AaConfigRadSlavePrepareShutdown(void);
AA_API void AaConfigRadShellCeStartup(void);
AA_API void (*aaConfigRadSlaveEeStartup)(void);
AA_API void (*aaConfigRadSlaveEeShutdown)(void);
AA_API void (*aaConfigRadSlavePrepareShutdown)(void);
AA_API void (*aaConfigRadShellCeStartup)(void);

#endif
