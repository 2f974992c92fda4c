// Publishes core dumps on the message broker.
#include "AaNativePath.h"
#include "AaSysCom.h"
#include "AaSysMb.h"
#include "AaFileHelpers.h"
#include "CrashFiles.h"
#include "AaErrorPrint.h"

#include <cstdio>
#include <cstring>
#include <mutex>

// Copies info into a SysMb buffer and hands the buffer over. The caller must hold the lock and
// have aaErrorPublisherCpid registered, because the message goes out from that address.
static bool publish(u32 messageId, const SAaErrorCoreDumpInfo* info)
{
    void* publication = AaSysMbPrepare(sizeof *info, TAaSysComMsgId(messageId), aaErrorPublisher,
                                       EAaSysMbPublMode_KeptPerPublisher, EAaSysMbZone_Global);
    if (!publication) {
        print.wrn("%s: failed to prepare message(%x) in SysMb", "AaErrorPublishDumpMsg", messageId);
        return false;
    }
    std::memcpy(publication, info, sizeof *info);
    return AaSysMbPublish(&publication) == EAaSysMbRetVal_NoError;
}

// Returns 0 on success and 1 on failure. The publisher's CPID is registered only for one
// publication. Without the lock, one thread could deregister the address between another thread's
// registration and its publication.
u32 AaErrorPublishDumpMsg(u32 messageId, const SAaErrorCoreDumpInfo* info)
{
    static std::mutex onePublisher; // because all threads publish from the same address
    if (!info) {
        print.err("%s(): message output parameter is NULL", __func__);
        return 1;
    }
    bool published;
    {
        std::lock_guard lock(onePublisher);
        AaSysComEuUserRegister(aaErrorPublisherCpid);
        published = publish(messageId, info);
        // A failed deregistration is only logged. The result depends on the publication alone.
        if (!AaSysComUserDeregister(aaErrorPublisherCpid))
            print.wrn("%s():AaSysComUserDeregister failed for %d", __func__, aaErrorPublisherCpid);
    }
    if (published)
        print.inf("%s(): message(%x) successfully published to SysMb", __func__, messageId);
    else
        print.err("%s(): failed to publish message(%x) with SysMb", __func__, messageId);
    return !published;
}

// Publishes a message that carries only a node id; all its other fields, valid included, stay 0.
// Mind the result: it is 1 on success and 0 on failure, the reverse of AaErrorPublishDumpMsg.
u32 AaErrorPublishEmptyDumpMsg(u32 nid, u32 messageId)
{
    SAaErrorCoreDumpInfo info{};
    info.nid = nid;
    if (AaErrorPublishDumpMsg(messageId, &info) == 0)
        return 1;
    print.wrn("%s(): failed to publish message AAERROR_DIAGN_LOG_DETECTED_IND_MSG with SysMb", __func__);
    return 0;
}

// Splits the native path at its last slash into the folder and the fields of the file name. For
// example, "/ram/cores/100A_abc_1234_11_5000.core.xz" gives nid 0x100A, name "abc", pid 1234,
// signal 11, time 5000 and path "/ram/cores". After a failed scan, info still holds the fields
// that matched and has valid set, so callers must go by the return value.
u32 AaErrorBuildCoreDumpMsg(const SAaFileDirNode* entry, SAaErrorCoreDumpInfo* info)
{
    const std::string native = aaNativePath(entry->path);
    const size_t slash = native.rfind('/');
    if (slash == native.npos) {
        print.err("%s(): AaFileGetAbsPath failed for %s", __func__, entry->path);
        return 1;
    }
    *info = {};
    // The scan begins at the slash itself, which the format expects. A name part of more than 16
    // characters stops it after two fields, because no underscore follows the 16th. Text after the
    // fifth field is not checked.
    int fields = std::sscanf(native.c_str() + slash, "/%x_%16[^_]_%u_%u_%u", &info->nid, info->name,
                             &info->pid, &info->signal, &info->time);
    std::snprintf(info->path, sizeof info->path, "%.*s", int(slash), native.c_str());
    info->valid = 1;
    if (fields == 5)
        print.dbg("%s(): sscanf success, filePath=%s, ret = %d, msg->path=%s, msg->nid=0x%X, msg->name=%s, "
                  "msg->pid=%d, "
                  "msg->signal=%d, msg->time=%d",
                  __func__, native.c_str(), fields, info->path, info->nid, info->name, info->pid,
                  info->signal, info->time);
    else
        print.wrn(
            "%s(): sscanf failed for filePath=%s, ret = %d, path=%s, nid=0x%X, name=%s, pid=%d, signal=%d, "
            "time=%d",
            __func__, native.c_str(), fields, info->path, info->nid, info->name, info->pid, info->signal,
            info->time);
    return fields != 5;
}

// Returns 0 only if the name could be parsed and the message was published.
static u32 reportDump(const SAaFileDirNode* entry)
{
    SAaErrorCoreDumpInfo info;
    if (AaErrorBuildCoreDumpMsg(entry, &info) != 0) {
        print.err("%s(): failed to parse crash info file", __func__);
        return 1;
    }
    u32 result = AaErrorPublishDumpMsg(AAERROR_DIAGN_LOG_DETECTED_IND_MSG, &info);
    if (result != 0)
        print.err("%s(): failed to publish AAERROR_DIAGN_LOG_DETECTED_IND_MSG message - EAaErrorRet = %d",
                  __func__, result);
    return result;
}

// Reports the core files below baseCorePathTag if which is 1, otherwise those below corePath. The
// listing is recursive, so cores in subfolders are found too. A missing folder is no error.
void AaErrorCoreDumpsReportDetection(SAaErrorParameters* parameters, u32 which)
{
    const char* directory = which == 1 ? parameters->baseCorePathTag : parameters->corePath;
    if (!AaFileDirExists(directory)) {
        print.inf("%s(): Base core path \"%s\" don't exist", __func__, directory);
        return;
    }
    AaFileEntries list;
    if (const EAaFileRet result = AaFileListDir(&list.array, &list.count, directory, true))
        print.wrn("%s(): failed to list directory=%s contents - EAaFileRet = %d", __func__, directory,
                  result);
    for (const SAaFileDirNode* entry : list.all()) {
        // The text may stand anywhere in the name, not just at its end.
        if (!std::strstr(entry->name, "core.xz"))
            continue;
        // A file that cannot be reported is logged, and the loop goes on with the next one.
        if (u32 result = reportDump(entry))
            print.wrn("%s(): reportDump failed - reportDumpRet = %d", __func__, result);
        print.inf("%s: Found core=%s", __func__, entry->name);
    }
}

// An unknown node id does not stop the report: the cores in the present corePath are published at
// once.
void AaErrorReportDumps(SAaErrorParameters* parameters)
{
    // If the node id is still unknown, the message EU calls this function again later.
    if (parameters->ownNid == 0)
        print.inf("%s: Own ID is not set yet", __func__);
    AaErrorCoreDumpsReportDetection(parameters, 0);
}

// Looks only at the folder itself, not below it. Each file whose name gives a node id leads to one
// message with just that id.
void AaErrorUpCeCrashDumpsReportDetection(const char* directory)
{
    AaFileEntries list;
    if (const EAaFileRet result = AaFileListDir(&list.array, &list.count, directory, false))
        print.err("%s(): failed to list directory = %s contents - EAaFileRet = %d", __func__, directory,
                  result);
    for (const SAaFileDirNode* entry : list.all()) {
        u32 nid = 0;
        // Each %*c skips one character and is not counted, so the result is 1 as soon as the
        // hexadecimal id was read. "K2_crashdumps_A_B_100a.tar" gives 0x100A. The ".tar" is not
        // enforced, because a mismatch after the last conversion does not change the count.
        if (std::sscanf(entry->name, "K2_crashdumps_%*c_%*c_%x.tar", &nid) == 1)
            AaErrorPublishEmptyDumpMsg(nid, AAERROR_DIAGN_LOG_DETECTED_IND_MSG);
    }
}
