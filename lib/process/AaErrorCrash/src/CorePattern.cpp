// Sets the kernel's core pattern, so that the kernel pipes cores to the platform's crash handler script.
#include "AaDescriptor.h"
#include "AaErrorPrint.h"
#include "Configuration.h"

#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

static constexpr char patternFile[] = "/proc/sys/kernel/core_pattern";

static u32 AaErrorGetCoreSizeFromParameters(const SAaErrorParameters& p)
{
    u32 size = p.coreDumpRad                                        ? p.coreDumpRad
               : p.coreEnabledTag == 1 || p.coreDumpOamEnabled == 1 ? p.coreSizeTag
                                                                    : 0;
    return u32((u64(size) + 1023) / 1024);
}

u32 AaErrorIsCorePatternConfigurationDisabled(const SAaErrorParameters* parameters)
{
    print.inf("%s(), ratModeTag= %d", __func__, parameters->ratModeTag);
    return parameters->ratModeTag == 1;
}

static u32 buildPattern(SAaErrorParameters& p)
{
    if (!p.crashHandlerPath) {
        print.inf("%s(): path to crash handler script parameter is NULL", __func__);
        return EAaErrorInternalRet_CrashHandlerNotInstalled;
    }
    constexpr int maximum = sizeof p.corePattern - 1;
    const char* format = p.crashHandlerType == EAaErrorCrashHandler::OptQoxCoreDispatcher
                             ? "|%s 0x%04x %%E %%P %%s %%t %%c %%h %u %s %u %u"
                             : "|%s 0x%04x %%E %%p %%s %%t %%c %u %s %u %u";
    int length = std::snprintf(p.corePattern, sizeof p.corePattern, format, p.crashHandlerPath, p.ownNid,
                               AaErrorGetCoreSizeFromParameters(p), p.nativeCorePath, p.multiCoreEnabled,
                               p.multiCoreTimeout);
    if (length <= maximum)
        return EAaErrorInternalRet_Ok;
    print.inf("%s(): core pattern %s too long (length = %d) - the maximum allowed is %d", __func__,
              p.corePattern, length, maximum);
    return EAaErrorInternalRet_TooLong;
}

static u32 writePattern(const char* pattern)
{
    print.inf("%s(): writing to %s the pattern: %s", __func__, patternFile, pattern);
    AaDescriptor file(open(patternFile, O_WRONLY | O_CLOEXEC));
    if (!file) {
        print.err("%s(): failed to open file: %s", __func__, patternFile);
        return EAaErrorInternalRet_OpenFailed;
    }
    size_t length = std::strlen(pattern);
    ssize_t written = write(file.get(), pattern, length);
    bool closed = file.close();
    if (written != ssize_t(length)) {
        print.wrn("%s(): failed to [completely] write to %s. %d of %zu bytes got written", __func__,
                  patternFile, int(written), length);
        return EAaErrorInternalRet_WriteFailed;
    }
    if (!closed)
        print.wrn("%s(): failed to close file: %s", __func__, patternFile);
    return closed ? EAaErrorInternalRet_Ok : EAaErrorInternalRet_CloseFailed;
}

u32 AaErrorConfigureCorePattern(SAaErrorParameters* parameters)
{
    if (AaErrorIsCorePatternConfigurationDisabled(parameters))
        return EAaErrorInternalRet_RatMode;
    if (parameters->ownNid == 0)
        print.inf("%s: Own ID is not set yet", __func__);
    u32 result = buildPattern(*parameters);
    if (result != EAaErrorInternalRet_Ok) {
        print.err("%s(): failed to build core pattern, ret = %d", __func__, result);
        return result;
    }
    return writePattern(parameters->corePattern);
}
