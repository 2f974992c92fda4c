#include "AaConfigRad.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaStartupMode.h"
#include "AaSysCom.h"
#include "AaTagValues.h"
#include "AaErrorPrint.h"
#include "Configuration.h"

#include <cstdio>
#include <cstring>
#include <sys/stat.h>

i32 AaErrorReadU32Tag(const char* name, u32* value)
{
    EAaConfigRet result = AaConfigTagGetU32(name, value);
    if (result == EAaConfigRet_Ok)
        print.inf("%s(), tag=%s: %u", __func__, name, *value);
    else
        print.inf("%s(), Tag %s wasn't set up, configRet=%d", __func__, name, result);
    return result;
}

void AaErrorReadBaseCorePath(char* buffer, u32 size)
{
    EAaConfigRet result;
    const std::string path = aaTagText(aaErrorTagCorePath, &result).value_or("/rpram");
    if (result != EAaConfigRet_Ok)
        print.inf("%s(): failed to get config tag %s - EAaConfigRet = %d, setting default path=%s", __func__,
                  aaErrorTagCorePath, result, "/rpram");
    if (u32(std::snprintf(buffer, size, "%s", path.c_str())) >= size)
        print.wrn("%s(): too long path =%s", __func__, buffer);
    print.inf("%s(): tag=%s, dst=%s", __func__, aaErrorTagCorePath, buffer);
}

u32 AaErrorFileExists(const char* nativePath)
{
    struct stat info;
    return stat(nativePath, &info) == 0;
}

const char* AErrorGetCrashHandlerPath(EAaErrorCrashHandler type)
{
    switch (type) {
    case EAaErrorCrashHandler::OptQoxCrashHandler:
        return "/opt/QOX/crashHandler.sh";
    case EAaErrorCrashHandler::UsrBinCrashHandler:
        return "/usr/bin/qoxCrashHndl.sh";
    case EAaErrorCrashHandler::OptQoxCoreDispatcher:
        return "/opt/QOX/coreDispatcher.sh";
    case EAaErrorCrashHandler::None:
        break;
    }
    print.inf("%s: crash handler type not supported: EAaErrorCrashHandler = %d", __func__, int(type));
    return nullptr;
}

EAaErrorCrashHandler AaErrorDefineCrashHandler()
{
    using enum EAaErrorCrashHandler;
    if (AaErrorFileExists("/opt/QOX/crashHandler.sh"))
        return AaErrorFileExists("/opt/QOX/coreDispatcher.sh") ? OptQoxCoreDispatcher : OptQoxCrashHandler;
    if (AaErrorFileExists("/usr/bin/qoxCrashHndl.sh"))
        return UsrBinCrashHandler;
    print.inf("%s: crash handler type not supported: EAaErrorCrashHandler = %d", __func__, int(None));
    return None;
}

static u32 AaErrorConstructCorePath(SAaErrorParameters& p)
{
    constexpr int maximum = sizeof p.corePath - 1;
    int length = std::snprintf(p.corePath, sizeof p.corePath, "%s/node_0x%x", p.baseCorePathTag, p.ownNid);
    if (length > maximum) {
        print.inf("%s(): corePath  too long (length = %d) - the maximum allowed is %d", __func__, length,
                  maximum);
        return EAaErrorInternalRet_TooLong;
    }
    const std::string native = aaNativePath(p.corePath);
    if (native.empty()) {
        print.err("%s(): AaFileGetAbsPath for %s returned GLO_NULL", __func__, p.corePath);
        return EAaErrorInternalRet_NoNativePath;
    }
    length = std::snprintf(p.nativeCorePath, sizeof p.nativeCorePath, "%s", native.c_str());
    if (length > maximum)
        print.wrn("%s(): path=%s, pathLen=%d, exceeded = %d", __func__, native.c_str(), length, maximum);
    else
        print.dbg("%s(): successfully created %s", __func__, p.nativeCorePath);
    return length > maximum ? EAaErrorInternalRet_TooLong : EAaErrorInternalRet_Ok;
}

static void updateParamtersStructure(SAaErrorParameters& p)
{
    p.ownNid = AaSysComGetOwnNid();
    AaErrorReadBaseCorePath(p.baseCorePathTag, sizeof p.baseCorePathTag);
    AaErrorReadU32Tag(aaErrorTagMultiCoreEnabled, &p.multiCoreEnabled);
    AaErrorReadU32Tag(aaErrorTagMultiCoreTimeout, &p.multiCoreTimeout);
    AaErrorReadU32Tag(aaErrorTagCoreSize, &p.coreSizeTag);
    p.coreEnabledTagSet = AaErrorReadU32Tag(aaErrorTagCoreEnabled, &p.coreEnabledTag) == EAaConfigRet_Ok;
    p.ratModeTag = i32(AaStartupRatModeEnabled());
    p.coreDumpRad = AaConfigRadGetValue(aaErrorRadCoreDump);
    p.coreDumpOamEnabled = AaConfigRadGetValue(aaErrorRadCoreDumpOamEnabled);
    p.crashHandlerType = AaErrorDefineCrashHandler();
    p.crashHandlerPath = AErrorGetCrashHandlerPath(p.crashHandlerType);
    p.coreDumpTimer = AaConfigRadGetValue(aaErrorRadCoreDumpTimer);
    AaProEeGetName(AaProEuCurrent(), p.eeName, sizeof p.eeName - 1);
    print.inf("%s(), context = %d, this_->ownNid=0x%X, this_->baseCorePathTag=%s", __func__, p.context.load(),
              p.ownNid, p.baseCorePathTag);
    u32 result = AaErrorConstructCorePath(p);
    if (result != EAaErrorInternalRet_Ok) {
        print.inf("%s():AaErrorConstructCorePath failed, ret = %d", __func__, result);
        std::strcpy(p.baseCorePathTag, "/rpram");
        print.inf("%s(): to %s", __func__, p.baseCorePathTag);
    }
}

void AaError_Construct(SAaErrorParameters* parameters, i32 context)
{
    parameters->context = context;
    updateParamtersStructure(*parameters);
}

void AaErrorUpdateParamtersStructure(SAaErrorParameters* parameters)
{
    updateParamtersStructure(*parameters);
}
