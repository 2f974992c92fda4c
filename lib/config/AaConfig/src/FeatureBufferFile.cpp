// Offers the last prints of a feature as a file for troubleshooting snapshots.
#include "AaConfig.h"
#include "AaFile.h"
#include "AaTrbl.h"
#include "Print.h"

static void AaShellErrorCb(void) {}

static int AaConfigLogPrepareCallback(const char*, const void*)
{
    return 0;
}

static int AaConfigLogStoreCallback(const char* fileName, const void* featureId)
{
    if (!featureId) {
        print.err("%s: Feature Id can not be null", __func__);
        return 1;
    }
    if (!fileName) {
        print.err("%s: File name can not be null", __func__);
        return 1;
    }
    if (AaSysLogDumpRingBufferToFile(*static_cast<const u32*>(featureId), fileName)) {
        print.err("%s: AaSysLogDumpRingBufferToFile failed", __func__);
        return 1;
    }
    return 0;
}

static int AaConfigLogDeleteCallback(const char* fileName, const void*)
{
    if (!fileName) {
        print.err("%s: File name can not be null", __func__);
        return 1;
    }
    if (AaFileExists(fileName))
        if (const int result = AaFileRemove(fileName))
            print.err("%s: AaFileRemove failed, result=%u", __func__, result);
    return 0;
}

u32 AaConfigFeatureBufferAndLogFileRegister(u32 logSize, const u32* featureId, const char* logicalName,
                                            const char* physicalPath)
{
    if (!featureId) {
        print.err("%s: Feature Id can not be null", __func__);
        return 0;
    }
    if (!logicalName || !physicalPath) {
        print.err("%s: Logical or physical file name can not be null", __func__);
        return 0;
    }
    if (const u32 result = AaSysLogRegisterRingBuffer(*featureId, logSize, 1, AaShellErrorCb)) {
        print.err("%s: Registering AaSysLogRegisterRingBuffer failed, result:%s", __func__,
                  result == 1 ? "Buffer exists" : "No Ok");
        return 0;
    }
    if (const EAaTrblRet result = AaTrblFileRegister(logicalName, physicalPath, EAaTrblPriority_Normal, 0,
                                                     AaConfigLogPrepareCallback, AaConfigLogStoreCallback,
                                                     AaConfigLogDeleteCallback, featureId)) {
        print.err("%s: AaTrblFileRegister failed, result=%u", __func__, result);
        AaSysLogUnRegisterRingBuffer(*featureId);
        return 0;
    }
    print.inf("%s: Logging changes for R&D paremeters initialized, logsize=%u", __func__, logSize);
    return 1;
}

void AaConfigFeatureBufferAndLogFileDeRegister(u32 featureId, const char* logicalName)
{
    if (!logicalName) {
        print.err("%s: File name can not be null", __func__);
        return;
    }
    AaSysLogUnRegisterRingBuffer(featureId);
    if (const EAaTrblRet result = AaTrblFileUnregister(logicalName))
        print.err("%s: AaTrblFileUnregister failed, result=%u", __func__, result);
    else
        print.inf("%s: featureId: 0x%08x, file name:%s", __func__, featureId, logicalName);
}
