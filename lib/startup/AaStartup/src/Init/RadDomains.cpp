#include "AaConfigRad.h"
#include "AaRadParameters.h"
#include "Startup.h"
#include <algorithm>

template <u32 domain, u32 size, const auto& parameters>
static void define()
{
    constexpr auto fits = [](const AaRadParameter& p) { return p.key - (domain << 16) < size; };
    static_assert(std::ranges::all_of(parameters, fits), "raise the domain's size for this parameter");
    AaConfigRadSetMaxTagCount(domain, size);
    for (const AaRadParameter& parameter : parameters)
        AaConfigRadSetDefault(parameter.key, parameter.name.data(), parameter.defaultValue);
}

void aaStartupInitRadDomains()
{
    print.inf("%s: Initialize R&D domains", "initializeRadDomains");
    AaConfigRadRegisterDomain(1, "QOX", define<1, 236, aaPlatformParameters>);
    AaConfigRadRegisterDomain(63, "QOX", define<63, 100, aaMicroControllerParameters>);
    AaConfigRadRegisterDomain(35, "EXTLOG", define<35, 13, aaExternalLogParameters>);
}
