/* The memory of the log domains, for programs that read it or write prints into it. */
#ifndef AA_SYSLOG_DOMAIN_BUFFER_H
#define AA_SYSLOG_DOMAIN_BUFFER_H

#include "AaSysLog.h"

typedef struct SAaSysLogBuffer SAaSysLogBuffer;

/* The mapping of a domain's runtime file, made on first use; NULL when the domain is not registered or the
   file can't be mapped. */
AA_API SAaSysLogBuffer* AaSysLogGetLogDomainBuffer(u32 domainId);
/* The version of the form in which prints are stored, 44; 0 if there is no domain yet. */
AA_API u32 AaSysLogGetStorageObjectSize(void);
/* Registers a domain with the sizes that two tags hold; both must be set. Returns false if the domain is not
   registered afterwards. */
AA_API bool AaSysLogRegisterDomainForLinuxLister(u32 domainId, const char* domainName,
                                                 const char* startupSizeTag, const char* runtimeSizeTag);
/* 1 from a domain's registration until its startup log is open. */
AA_API u32 AaSysLogGetIsDeviceWaitingForActivation(u32 domainId);
AA_API void AaSysLogSetIsDeviceWaitingForActivation(u32 domainId, u32 value);

#endif
