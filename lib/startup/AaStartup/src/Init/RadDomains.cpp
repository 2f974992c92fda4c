#include "AaConfigRad.h"
#include "AaRadParameters.h"
#include "Startup.h"

template <size_t N>
static void define(u32 domain, u32 size, const AaRadParameter (&parameters)[N])
{
    AaConfigRadSetMaxTagCount(domain, size);
    for (const AaRadParameter& parameter : parameters)
        AaConfigRadSetDefault(parameter.key, parameter.name.data(), parameter.defaultValue);
}

void aaStartupInitRadDomains()
{
    print.inf("%s: Initialize R&D domains", "initializeRadDomains");
    AaConfigRadRegisterDomain(1, "QOX", [] { define(1, 236, aaPlatformParameters); });
    AaConfigRadRegisterDomain(63, "QOX", [] { define(63, 100, aaMicroControllerParameters); });
    AaConfigRadRegisterDomain(35, "EXTLOG", [] { define(35, 13, aaExternalLogParameters); });
}
