// History, log files and network extras of the logging service until they are there.
#include "AaSysCom.h"
#include "Service/Service.h"
#include "Collection/SyslogFiles.h"
#include "History/History.h"
#include "Devices/SyslogNetwork.h"
#include "Storage/RuntimeFile.h"
#include <filesystem>

// A strong definition elsewhere in the program replaces the weak one here without a duplicate
// symbol error. For functions with C++ linkage the parameter types must match exactly; otherwise
// the names differ and callers keep reaching the weak one.
#define WEAK __attribute__((weak))

// With false, CSyslogFilter::properOutputLevel() returns the requested output level unchanged.
WEAK bool CSysLogCompression_IsCompressionEnabled()
{
    return false;
}
WEAK void CSysLogCompression_CreateBuffer(const CSyslogStorage*) {}
WEAK bool CSysLogCompression_IsComperessionContainerRegister(u32)
{
    return false;
}
WEAK void CSysLogCompression_AddLog(u32, const void*, u32) {}
WEAK bool CSysLogCompression_Open(const CSyslogStorage*, const char*)
{
    return false;
}
WEAK const void* CSysLogCompression_GetLog(u32, u32* size)
{
    // The comma operator stores the size first, so the caller gets length 0 together with the null
    // pointer. The size pointer itself must not be null.
    return *size = 0, nullptr;
}
WEAK u32 CSysLogCompression_GetCompressQuota(u32)
{
    return 0;
}
WEAK void CSysLogCompression_DeleteBuffer(u32) {}
WEAK void CSysLogCompression_DeleteBufferAndFiles(u32) {}

// Answers a request with a failure instead of leaving the sender without a reply. The payload of 4
// bytes is one u32 status. If no reply can be created, the request stays unanswered.
WEAK void aaSyslogRuntimeLogRequest(CSyslogService* service, void* message)
{
    void* answer = AaSysComMsgCreateReply(AASYSLOG_RUNTIME_LOG_RESP_MSG, 4, message);
    if (!answer)
        return;
    *static_cast<u32*>(AaSysComMsgGetPayload(answer)) = EAaSysLogConfigureRetVal_Failed;
    AaSysComMsgSendS(&answer, service->ownAddress);
}
WEAK bool aaSyslogRuntimeLogActive()
{
    return false;
}

WEAK i32 aaSyslogSystemActivate()
{
    return 0;
}
WEAK u32 aaSyslogSystemActivateFeature(u32, u32, u32, const char*)
{
    return 2;
}
WEAK void aaSyslogSystemWrite(u32, const char*, u32) {}
WEAK void aaSyslogSystemTimeout(u32) {}
WEAK void aaSyslogSystemPrintDevices() {}
WEAK void aaSyslogSystemShutdown() {}

// The files of the last run make room for those of this one.
static std::string& lastFolder = *new std::string;
WEAK i32 handlePostmortemsInit(const SAaSysLogConfigParameters*, const char* logFolder)
{
    // Kept for handlePostmortemsProcess(), which takes no folder, so this function has to run
    // first.
    lastFolder = aaSyslogNativePath(logFolder);
    return -1;
}
// Renames runtime_abc.bin to last_runtime_abc.bin, which replaces a file of that name from an
// earlier run. Names beginning with last_ don't match the prefix and stay as they are. If the
// folder can't be opened, the iterator starts at its end and nothing is renamed.
WEAK void handlePostmortemsProcess()
{
    std::error_code error;
    for (auto& entry : std::filesystem::directory_iterator(lastFolder, error))
        if (std::string name = entry.path().filename(); name.starts_with("runtime_"))
            std::filesystem::rename(entry.path(), entry.path().parent_path() / ("last_" + name), error);
}
WEAK void handleSystemPostmortemsProcess() {}
WEAK void handlePostmortemBackupFiles(const char*) {}
WEAK void handlePostmortemsCleanup() {}
WEAK i32 CSyslogCompress_CompressFile(const char*, const char*, u32)
{
    return -1;
}
WEAK void AaSysLogTroubleRegisterRuntimeLog(CSyslogService*) {}
WEAK void AaSysLogTroubleRegisterStartupLog(CSyslogService*) {}

WEAK std::string_view aaSyslogUnpack(const void*, u32)
{
    return {};
}
WEAK void aaSyslogForwardCompressed(aaSysLog::devices::Device&, const void*, u32) {}

namespace aaSysLog::devices {
WEAK std::unique_ptr<Device> makeCompressedUdp(const IpAddr&, u32, const IpAddr&,
                                               const SPacketsConfiguration&)
{
    return nullptr;
}
WEAK std::unique_ptr<Device> makeCompressedSic(u32, const SPacketsConfiguration&)
{
    return nullptr;
}
WEAK std::unique_ptr<Device> makeRemoteUdp(const AaSysLogRemoteSyslogStartReq&)
{
    return nullptr;
}
} // namespace aaSysLog::devices

WEAK void aaSyslogSearchRegister(void*) {}
WEAK void aaSyslogSearchUnregister(void*) {}
WEAK void aaSyslogSearchRadChanged(u32, u32) {}
WEAK void aaSyslogDirectOutputInit(bool) {}
WEAK void aaSyslogDirectOutputIndication(void*) {}
WEAK void aaSyslogDirectOutputTimer() {}
WEAK void aaSyslogDirectOutputStop() {}
