// The library's release, and the check that an application was built for it.
#include "AaConfigTag.h"
#include "AaError.h"
#include "AaMem.h"
#include "Startup.h"
#include <cstdio>
#include <cstring>
#include <string>

#ifndef AA_RELEASE
#define AA_RELEASE "QOX_1.0"
#endif
// With the default release this reads @(#)'QOX_1.0 so, followed by the build date, the time and a
// closing quote. Both functions below depend on this layout: the marker, a quote, the release and
// a space.
const char* QOX_LIB_VERSION_STRING = "@(#)'" AA_RELEASE " so " __DATE__ " " __TIME__ "'";

namespace {
constexpr char marker[] = "@(#)";
constexpr char versionTag[] = "sys.qox.version";
constexpr char source[] = "AaStartup/src/AaStartup";
} // namespace

void aaStartupReport(const char* description, const char* source, i32 line)
{
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeStartup, nullptr, 0, description, source, line);
}

// Publishes the release that AaStartupVerifyAppVersionString later reads back from the tag, so it
// has to run before that check.
void AaStartupCeStartupSetQoxVersion()
{
    const char* found = strstr(QOX_LIB_VERSION_STRING, marker);
    // Requires at least one character after the marker, so that stepping over the quote cannot
    // pass the end of the string.
    if (!found || strlen(found) <= strlen(marker))
        return;
    const char* text = found + strlen(marker) + 1; // after the quote
    text += strspn(text, " ");
    // The release ends at the next space. QOX_1.0 gives 7 characters and is stored with length 8,
    // which includes the final zero.
    const std::string version(text, strcspn(text, " "));
    if (version.empty()) {
        print.wrn("%s: QOX version string token not found in '%s'", __func__, QOX_LIB_VERSION_STRING);
        return;
    }
    print.inf("%s: Version string = %s", __func__, version.c_str());
    if (AaConfigTagPublicSetString(versionTag, version.c_str(), u32(version.size() + 1)))
        print.wrn("%s: Failed to set version config %s", __func__, versionTag);
}

// Both arguments may be null. A mismatch makes a non-fatal report and the caller gets no result.
void AaStartupVerifyAppVersionString(const char* appVersionString, const char* appName)
{
    if (!appName) {
        print.wrn("%s: Unknown application name", __func__);
        appName = "Unknown application";
    }
    if (!appVersionString)
        appVersionString = "";
    char description[512];
    char* version = nullptr;
    u32 length = 0;
    const EAaConfigRet result = AaConfigTagGetString(versionTag, &version, &length);
    if (result || !version || !length) {
        snprintf(description, sizeof description,
                 "Failed to get version string from configuration tag %s, reason %d", versionTag, result);
        aaStartupReport(description, source, __LINE__);
        return;
    }
    // Copies the text before the reference to it is given up, and reads no more than the given
    // length.
    const std::string own(version, strnlen(version, length));
    AaMemUnRef(&version);
    // The quote before and the space after the release make the match exact: QOX_1.0 does not
    // accept an application built for QOX_1.01. The text may stand anywhere in the application's
    // string.
    if (strstr(appVersionString, (std::string(marker) + "'" + own + " ").c_str()))
        return;
    if (strstr(appVersionString, marker))
        snprintf(description, sizeof description,
                 "%s version string (%s) does not match libQOX.so version string (%s)", appName,
                 appVersionString, own.c_str());
    else
        snprintf(description, sizeof description, "missing mandatory \"%s\" in version string %s", marker,
                 own.c_str());
    aaStartupReport(description, source, __LINE__);
}
