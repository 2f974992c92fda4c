/* The memory of the log domains, for programs that read it or feed it from outside. */
#ifndef AA_SYSLOG_DOMAIN_BUFFER_H
#define AA_SYSLOG_DOMAIN_BUFFER_H

#include "AaSysLog.h"

typedef struct SAaSysLogBuffer SAaSysLogBuffer;

/* The mapping of a domain's runtime file, made on first use; NULL when the domain is not registered. */
AA_API SAaSysLogBuffer* AaSysLogGetLogDomainBuffer(u32 domainId);
/* Tells the version of the prints in the current domain; 0 before there is one. */
AA_API u32 AaSysLogGetStorageObjectSize(void);
/* Registers a domain with the sizes of two tags, both of which must be set; false when it is not there
 * afterwards. */
AA_API bool AaSysLogRegisterDomainForLinuxLister(u32 domainId, const char* domainName,
                                                 const char* startupSizeTag, const char* runtimeSizeTag);
/* 1 from a domain's registration until its startup log is open. */
AA_API u32 AaSysLogGetIsDeviceWaitingForActivation(u32 domainId);
AA_API void AaSysLogSetIsDeviceWaitingForActivation(u32 domainId, u32 value);

#endif
