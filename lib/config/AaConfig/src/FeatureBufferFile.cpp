// The last prints of a feature, offered to troubleshooting snapshots as a file.
#include "AaConfig.h"
#include "AaConfigPrint.h"
#include "AaFile.h"
#include "AaTrbl.h"

static void AaShellErrorCb(void) {}

static int AaConfigLogPrepareCallback(const char*, const void*)
{
    return 0;
}

static int AaConfigLogStoreCallback(const char* fileName, const void* featureId)
{
    if (!featureId) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: Feature Id can not be null", __func__);
        return 1;
    }
    if (!fileName) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: File name can not be null", __func__);
        return 1;
    }
    if (AaSysLogDumpRingBufferToFile(*static_cast<const u32*>(featureId), fileName)) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: AaSysLogDumpRingBufferToFile failed", __func__);
        return 1;
    }
    return 0;
}

static int AaConfigLogDeleteCallback(const char* fileName, const void*)
{
    if (!fileName) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: File name can not be null", __func__);
        return 1;
    }
    if (AaFileExists(fileName))
        if (const int result = AaFileRemove(fileName))
            AaSysLogPrintE(ERR, aaFeatureConfig, "%s: AaFileRemove failed, result=%u", __func__, result);
    return 0;
}

u32 AaConfigFeatureBufferAndLogFileRegister(u32 logSize, const u32* featureId, const char* logicalName,
                                            const char* physicalPath)
{
    if (!featureId) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: Feature Id can not be null", __func__);
        return 0;
    }
    if (!logicalName || !physicalPath) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: Logical or physical file name can not be null", __func__);
        return 0;
    }
    if (const u32 result = AaSysLogRegisterRingBuffer(*featureId, logSize, 1, AaShellErrorCb)) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: Registering AaSysLogRegisterRingBuffer failed, result:%s",
                       __func__, result == 1 ? "Buffer exists" : "No Ok");
        return 0;
    }
    if (const EAaTrblRet result = AaTrblFileRegister(logicalName, physicalPath, EAaTrblPriority_Normal, 0,
                                                     AaConfigLogPrepareCallback, AaConfigLogStoreCallback,
                                                     AaConfigLogDeleteCallback, featureId)) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: AaTrblFileRegister failed, result=%u", __func__, result);
        AaSysLogUnRegisterRingBuffer(*featureId);
        return 0;
    }
    AaSysLogPrintE(INF, aaFeatureConfig, "%s: Logging changes for R&D paremeters initialized, logsize=%u",
                   __func__, logSize);
    return 1;
}

void AaConfigFeatureBufferAndLogFileDeRegister(u32 featureId, const char* logicalName)
{
    if (!logicalName) {
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: File name can not be null", __func__);
        return;
    }
    AaSysLogUnRegisterRingBuffer(featureId);
    if (const EAaTrblRet result = AaTrblFileUnregister(logicalName))
        AaSysLogPrintE(ERR, aaFeatureConfig, "%s: AaTrblFileUnregister failed, result=%u", __func__, result);
    else
        AaSysLogPrintE(INF, aaFeatureConfig, "%s: featureId: 0x%08x, file name:%s", __func__, featureId,
                       logicalName);
}
